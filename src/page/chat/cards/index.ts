/** One row of the timeline. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { type Html, html } from '../../ui/html.ts';

/** The row of a message; nothing for a hidden kind. `isTail` marks the last of a run by one sender. */
export function bubbleHtml(_message: StoredMessage, _isTail: boolean): Html {
  return html``;
}
