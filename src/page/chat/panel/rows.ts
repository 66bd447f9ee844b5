/** What the lines of the panel look like. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { fmtShort, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { previewText } from '../preview.ts';

/** One thing to know: an icon, the value, and what it is in a small line below. */
export const factRow = (sign: IconName, value: unknown, label: string, after?: Html | false): Html => html`
  <div class="fact">${icon(sign, 18)}<div class="fact-text"><span class="selectable">${value}</span><small class="meta">${label}</small></div>${after}</div>`;

/** A message in one line; a press goes to it. */
export function messageLine(message: StoredMessage, sign: IconName): Html {
  const text = previewText(message);
  return html`<button class="row panel-line" data-goto="${message.id}">${icon(sign, 16)}<span class="ellipsis" title="${text}">${text}</span><time class="meta" title="${stampOf(placeTs(message))}">${fmtShort(placeTs(message))}</time></button>`;
}

/** An icon, a line and a smaller one below it; the attributes say where a press leads. */
export const panelRow = (press: Html, sign: IconName, first: Html, facts: unknown): Html => html`
  <button class="row panel-row" ${press}>
    ${icon(sign, 18)}<span class="fact-text">${first}<small class="meta ellipsis">${facts}</small></span>
  </button>`;
export const line = (text: string): Html => html`<span class="ellipsis" title="${text}">${text}</span>`;
