import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { render } from '../ui/render.ts';

/** Something about a view that stays above it. */
export const noteLine = (text: string): Html =>
  html`<div class="fv-banner" role="note">${icon('info', 16)}<div class="fv-banner-text">${text}</div></div>`;

/** Fills the body with a view below such a line. */
export function showWithNote(body: HTMLElement, text: string, view: HTMLElement) {
  render(body, noteLine(text));
  body.append(view);
}
