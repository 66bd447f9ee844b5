/** The main area while no conversation is open. */
import { state } from '../state.ts';
import { emptyState } from '../ui/empty.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';

export function setUpEmptyChat() {
  drawEmptyChat();
  on(document.getElementById('emptyState')!, 'click', { '.invite': invite });
}

/** The bulletin is always there, so a single record means that nobody has been found yet. */
export function drawEmptyChat() {
  const isAlone = state.chats.length <= 1;
  render(
    document.getElementById('emptyState')!,
    isAlone
      ? emptyState({
          icon: 'users',
          title: t('empty.searchingLan'),
          text: t('empty.searchingHint'),
          button: html`<button class="button invite">${icon('copy', 16)}${t('today.invite')}</button>`,
        })
      : emptyState({ icon: 'message-square-text', title: t('empty.selectChat') }),
  );
}

/** Copies an invitation that can be sent to a colleague in any other way. */
async function invite() {
  const copied = await navigator.clipboard.writeText(t('today.inviteText')).then(
    () => true,
    () => false,
  );
  appToast(t(copied ? 'today.inviteCopied' : 'today.inviteFailed'));
}
