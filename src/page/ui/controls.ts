/** The controls of `controls.css` that need more than a line of markup. */
import { fmtCount } from './format.ts';
import { type Html, html } from './html.ts';
import { icon } from './icons.ts';

/** What is typed there searches the list below it. */
export const searchWell = (id: string, hint: string, { value = '', look = '' } = {}): Html => html`
  <label class="search-well ${look}">
    ${icon('search', 16)}
    <input id="${id}" type="search" value="${value}" placeholder="${hint}" aria-label="${hint}" spellcheck="false" autocomplete="off">
  </label>`;

/** One of a few values. Whoever listens for a press finds the value under the given name in the button's `dataset`. */
export const segments = <V extends string>(
  name: string,
  values: readonly V[],
  now: string,
  contentOf: (value: V) => Html | string,
  label = '',
): Html => html`
  <div class="segments" role="group" aria-label="${label}">${values.map(
    value =>
      html`<button data-${name}="${value}" aria-pressed="${String(value === now)}">${contentOf(value)}</button>`,
  )}</div>`;

/** A number with what it counts, as one stub of a `.figures` slip. */
export const figure = (count: number, text: string, look = ''): Html =>
  html`<div class="${look}"><dt>${text}</dt><dd>${fmtCount(count)}</dd></div>`;
