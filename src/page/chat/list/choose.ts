/** Conversations to tick in a dialog. */
import { avatar, codesOfNamesakes } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { askDialog } from '../../ui/dialogs.ts';
import { type Html, html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import { standingOf } from '../standing.ts';
import { sortedChats } from './order.ts';
import './choose.css';

/** Lets the user choose chats: answers the chosen ids, or null when cancelled. */
export function pickChats(options: {
  title: string;
  hint: string;
  action: string;
  /** Who can be chosen. */
  takes: (chat: ChatRecord) => boolean;
}): Promise<string[] | null> {
  const chats = sortedChats().filter(options.takes);
  const codes = codesOfNamesakes();
  /** A note may be called like the customer that it's about. */
  const tellApart = (chat: ChatRecord) => {
    if (chat.kind === 'note') return t('header.savedNote');
    return codes.has(chat.id) && [codes.get(chat.id), standingOf(chat).text].filter(Boolean).join(' · ');
  };
  return askDialog(
    {
      title: options.title,
      body: chats.length
        ? choices(
            options.hint,
            chats.map(chat => chatChoice(chat, tellApart(chat))),
          )
        : html`<p class="dialog-text">${t('forward.noChats')}</p>`,
    },
    [
      { text: t('forward.cancel') },
      { text: options.action, look: 'solid', answer: body => (chats.length ? chosenIn(body) : null) },
    ],
  );
}

export const choices = (hint: string, rows: Html[]): Html =>
  html`<fieldset class="chat-choices"><legend class="dialog-text">${hint}</legend>${rows}</fieldset>`;

/**
 * The ids of what is ticked there. Without any the hint stands out. No row gets the focus by itself: whoever types a name
 * there would tick it with the next blank, perhaps out of sight.
 */
export function chosenIn(dialog: Element): string[] | undefined {
  const ids = [...dialog.querySelectorAll<HTMLInputElement>(':checked')].map(box => box.value);
  if (ids.length) return ids;
  dialog.querySelector('.chat-choices')?.setAttribute('aria-invalid', 'true');
  return undefined;
}

/** `about` tells the chat from its namesakes, and at the end stands what else counts. */
export const chatChoice = (chat: ChatRecord, about?: string | false, end?: Html): Html => html`
  <label class="row chat-choice">
    <input type="checkbox" class="check" value="${chat.id}">${avatar(chat)}
    <span class="row-text">
      <span class="ellipsis" title="${chat.name}">${chat.name}</span>
      ${about && html`<span class="meta ellipsis">${about}</span>`}
    </span>${end}
  </label>`;
