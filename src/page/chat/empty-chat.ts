/** The main area while no conversation is open. */
import { hasColleagues } from '../people.ts';
import { drawWithState, state } from '../state.ts';
import { emptyState } from '../ui/empty.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';

export function setUpEmptyChat() {
  drawWithState(draw);
  on(document.getElementById('emptyState')!, 'click', { '.invite': invite });
}

function draw() {
  if (!state.isListed) return;
  const isAlone = !state.chats.some(hasColleagues);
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
