import { rowOf } from '../chat/blocks.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import './below-message.css';

/** What the assistant has made of a message, inside its bubble: a line that says what it is, with its buttons, and below it. */
export const belowMessage = (sign: IconName, label: string, buttons: Html, content: Html): Html => html`
  <section class="below">
    <header class="below-head">${icon(sign, 14)}<b>${label}</b>${buttons}</header>
    ${content}
  </section>`;

/** For a block that the user has just asked for: a long message may end below the window. */
export const showBelow = (messageId: string) =>
  rowOf(messageId)?.querySelector('.below')?.scrollIntoView({ block: 'nearest' });
