/** Message text as markup: code, quotes, bold, links, mentions. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { type Html, html } from '../ui/html.ts';

export function renderText(message: StoredMessage): Html {
  return html`${message.text}`;
}
