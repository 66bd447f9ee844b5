import './tabs.css';
import { type Html, html } from '../ui/html.ts';
import { asTab } from '../ui/tabs.ts';

/** A tab for each sheet, under its number in the workbook. */
export const sheetTabs = (
  sheets: { name: string; index: number; isHidden?: boolean }[],
  current: number,
): Html =>
  html`${sheets.map(
    ({ name, index, isHidden }) =>
      html`<button class="sheet-tab" ${asTab(index === current)} data-sheet="${index}" title="${name}" ${isHidden && html`data-hidden`}>${name}</button>`,
  )}`;
