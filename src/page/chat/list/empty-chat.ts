/** The main area while no conversation is open. */
import { hasColleagues } from '../../people.ts';
import { drawWithState, state } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { invite, inviteButton } from './invite.ts';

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
          button: inviteButton(),
        })
      : emptyState({ icon: 'message-square-text', title: t('empty.selectChat') }),
  );
}
