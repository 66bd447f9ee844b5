import { MAX_OPTIONS } from '../../../shared/messages/kinds.ts';
import { API, activeChat } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { showSent } from '../sent.ts';
import { destination, missing } from './fields.ts';

/** A poll for the open chat: one option on each line, empty and repeated lines don't count. */
export function openPollModal() {
  const chat = activeChat();
  if (!chat) return;
  const hint = t('poll.questionPlaceholder');
  const { body } = openDialog({
    title: t('poll.createLabel'),
    body: html`
      <input class="input" id="pollQuestion" placeholder="${hint}" aria-label="${hint}">
      <label class="field">${t('poll.optionsLabel')}<textarea class="input" id="pollOptions" rows="5"></textarea></label>
      ${destination(chat)}
    `,
    actions: [
      { text: t('poll.cancel') },
      {
        text: t('poll.create'),
        look: 'solid',
        press: () => {
          const question = body.querySelector('input')!;
          const list = body.querySelector('textarea')!;
          const lines = typed(list)
            .split('\n')
            .map(line => line.trim())
            .filter(line => line !== '');
          const options = [...new Set(lines)]; // else the votes for one would be parted
          const asked = typed(question).trim();
          if (!asked) return missing(question);
          if (options.length < 2 || options.length > MAX_OPTIONS) return missing(list);
          return showSent(API.createPoll(chat.id, asked, options));
        },
      },
    ],
  });
}
