import { type Html, html } from './html.ts';
import { type IconName, icon } from './icons.ts';

/** What a screen shows while it has nothing: two slips with its icon, a title, and at most a sentence and a button. */
export const emptyState = (about: {
  icon: IconName;
  title: string;
  text?: string;
  button?: Html;
}): Html => html`
  <div class="empty">
    <div class="empty-slips" aria-hidden="true">${icon(about.icon)}</div>
    <div class="empty-title">${about.title}</div>
    ${about.text && html`<p class="empty-text">${about.text}</p>`}
    ${about.button}
  </div>`;
