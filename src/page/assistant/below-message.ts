import { keep } from '../../shared/maps.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { addBlock, textGone } from '../chat/assistance.ts';
import { messageById } from '../chat/log.ts';
import { rowOf } from '../chat/timeline/blocks.ts';
import { refreshBubble } from '../chat/timeline/timeline.ts';
import { activeChat } from '../state.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import type { Written } from './written.ts';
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

/** A text that the user has asked for. */
export interface Asked {
  text: Written;
  /** The user has closed it, and may ask for it again. */
  isHidden?: boolean;
}

/** Shows the text once more, or begins with it. Answers what is still to be written; `most` of all texts are kept. */
export function showAsked<T extends Asked>(
  texts: Map<string, T>,
  most: number,
  { peerId, id }: StoredMessage,
  begin: () => T,
): T | undefined {
  const known = texts.get(id);
  if (known?.text.isWriting) return;
  const asked = known && !known.text.error ? known : begin();
  asked.isHidden = false;
  keep(texts, id, asked, most);
  refreshBubble(peerId, id);
  // A long message may end below the window.
  rowOf(id)?.querySelector('.below')?.scrollIntoView({ block: 'nearest' });
  return asked.text.isWriting ? asked : undefined;
}
