/** Choosing chats, and sending copies of a message to them. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { avatar, codesOfNamesakes, takesFiles } from '../people.ts';
import { API, type ChatRecord, quietly } from '../state.ts';
import { askDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { sortedChats } from './list/order.ts';
import { pushSentMessages } from './sent.ts';
import { standingOf } from './standing.ts';
import './forward.css';

export async function openForwardModal(message: StoredMessage) {
  const chatIds = await pickChats({
    title: t('forward.modalTitle'),
    hint: t('forward.selectChats'),
    action: t('forward.send'),
    chats: sortedChats().filter(takesFiles),
  });
  if (!chatIds?.length) return;
  const copies = await quietly(API.forwardMessage(message.id, chatIds));
  pushSentMessages(copies ?? []);
  if ((copies?.length ?? 0) < chatIds.length) appToast(t('forward.failed'));
}

/** Lets the user choose chats: answers the chosen ids, or null when cancelled. */
export function pickChats(options: {
  title: string;
  hint: string;
  action: string;
  chats: readonly ChatRecord[];
}): Promise<string[] | null> {
  const codes = codesOfNamesakes();
  return askDialog(
    {
      title: options.title,
      body: options.chats.length
        ? html`<p class="dialog-text">${options.hint}</p><div>${options.chats.map((chat, i) => chatRow(chat, i, codes.get(chat.id)))}</div>`
        : html`<p class="dialog-text">${t('forward.noChats')}</p>`,
    },
    [
      { text: t('forward.cancel') },
      {
        text: options.action,
        look: 'solid',
        answer: body => [...body.querySelectorAll<HTMLInputElement>('input:checked')].map(box => box.value),
      },
    ],
  );
}

const chatRow = (chat: ChatRecord, i: number, code?: string) => html`
  <label class="row chat-choice">
    <input type="checkbox" class="check" value="${chat.id}" ${!i && html`autofocus`}>${avatar(chat)}
    <span class="row-text">
      <span class="ellipsis" title="${chat.name}">${chat.name}</span>
      ${code !== undefined && html`<span class="meta ellipsis">${[code, standingOf(chat).text].filter(Boolean).join(' · ')}</span>`}
    </span>
  </label>`;
