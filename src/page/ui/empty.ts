import { type Html, html } from './html.ts';
import { type IconName, icon } from './icons.ts';

/** Two stacked paper slips; the screen's icon lies on the front one. */
const slips = html`
  <svg width="112" height="96" viewBox="-12 -9 112 96" aria-hidden="true">
    <rect class="slip-behind" width="88" height="74" rx="9" transform="translate(3 -2) rotate(7 44 39)"/>
    <path class="slip-front" d="M9 0h70a9 9 0 0 1 9 9v37a5 5 0 0 0 0 10v13a9 9 0 0 1-9 9H9a9 9 0 0 1-9-9V56a5 5 0 0 0 0-10V9a9 9 0 0 1 9-9z"/>
    <path class="slip-tear" d="M10 51h68"/>
    <path class="slip-lines" d="M12 65h22m6 0h12"/>
  </svg>`;

/** What a screen shows while it has nothing: its icon, a title or a sentence or both, and at most a few buttons. */
export const emptyState = (about: {
  icon: IconName;
  title?: string;
  text?: string;
  button?: Html;
}): Html => html`
  <div class="empty">
    <div class="empty-slips">${slips}${icon(about.icon)}</div>
    ${about.title && html`<div class="empty-title">${about.title}</div>`}
    ${about.text && html`<p class="empty-text">${about.text}</p>`}
    ${about.button}
  </div>`;
