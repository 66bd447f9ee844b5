import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { addBlock, textGone } from '../chat/assistance.ts';
import { messageById } from '../chat/log.ts';
import { rowOf } from '../chat/timeline/blocks.ts';
import { activeChat } from '../state.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import './below-message.css';

/** What the assistant has made of a message, inside its bubble: a line that says what it is, with its buttons, and below it. */
export const belowMessage = (sign: IconName, label: string, buttons: Html, content: Html): Html => html`
  <section class="below">
    <header class="below-head">${icon(sign, 14)}<b>${label}</b>${buttons}</header>
    ${content}
  </section>`;

/** Shows what was made of messages, by their ids, until their texts change. */
export function keepBelow<T>(
  block: Parameters<typeof addBlock>[0],
  made: Map<string, T>,
  draw: (one: NonNullable<T>) => Html | false,
) {
  addBlock(block, ({ id }) => {
    const one = made.get(id);
    return one && draw(one);
  });
  textGone.on(id => void made.delete(id));
}

/** The message in whose bubble a control stands. */
export const messageAt = (control: HTMLElement): StoredMessage | undefined =>
  messageById(activeChat(), control.closest<HTMLElement>('.msg-row')?.dataset.id);

/** For a block that the user has just asked for: a long message may end below the window. */
export const showBelow = (messageId: string) =>
  rowOf(messageId)?.querySelector('.below')?.scrollIntoView({ block: 'nearest' });
