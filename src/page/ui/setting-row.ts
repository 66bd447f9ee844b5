import { type Html, html } from './html.ts';
import { type IconName, icon } from './icons.ts';
import './setting-row.css';

interface Line {
  icon: IconName;
  title: string;
  /** A small line below the title. */
  note?: string | false;
}

const inner = (line: Line, after: unknown): Html =>
  html`${icon(line.icon, 18)}<span class="setting-text">${line.title}${line.note && html`<small class="meta">${line.note}</small>`}</span>${after}`;

/** One line of the settings, with what can be done about it at its end. */
export const settingRow = (line: Line, after?: unknown): Html =>
  html`<div class="setting">${inner(line, after)}</div>`;

/** The whole line is the button; what is set now stands at its end. */
export const buttonRow = (id: string, line: Line, value?: unknown): Html => html`
  <button class="setting row" id="${id}">${inner(line, html`<span class="setting-value">${value}</span>${icon('chevron-right', 16)}`)}</button>`;

export const switchRow = (id: string, line: Line, state: { on: boolean; disabled?: boolean }): Html => html`
  <label class="setting row">${inner(
    line,
    html`<input type="checkbox" role="switch" class="switch" id="${id}" ${state.on && 'checked'} ${state.disabled && 'disabled'}>`,
  )}</label>`;

/** A change that was refused didn't happen: every field shows again what was drawn. */
export function undoFields(root: ParentNode) {
  for (const field of root.querySelectorAll('input'))
    if (field.type === 'checkbox') field.checked = field.defaultChecked;
    else field.value = field.defaultValue;
}
