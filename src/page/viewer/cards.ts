import { fmtDate, fmtTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import type { ViewerFile } from './contract.ts';
import { extOf } from './formats.ts';
import { refusalText } from './refusals.ts';

const UNITS = ['KB', 'MB', 'GB', 'TB'];

/** A size with three digits: 1.50 KB, 10.0 KB, 118 MB. */
export function fmtSize(bytes: number | undefined): string {
  let value = Number(bytes) || 0;
  if (value < 1024) return `${value} B`;
  let unit = -1;
  do {
    value /= 1024;
    unit++;
  } while (value >= 1024 && unit < UNITS.length - 1);
  return `${value.toFixed(value >= 100 ? 0 : value >= 10 ? 1 : 2)} ${UNITS[unit]}`;
}

const tooBig = (file: ViewerFile) => t('fm.viewer.tooBig', { size: fmtSize(file.size) });

/** What went wrong, as a sentence: a failed answer of an adapter, or an error. `fvMessage` is one already. */
export function failureText(failure: any, file: ViewerFile): string {
  if (failure?.fvMessage) return failure.fvMessage;
  return failure?.error === 'tooBig' ? tooBig(file) : refusalText(failure ?? {});
}

export type CardKind = 'tooBig' | 'legacy' | 'legacyFail' | 'convertible' | 'unsupported';

/** Stands where a file can't be shown, and says why; its button opens the file with an application. */
export function fileCard(file: ViewerFile, kind: CardKind): Html {
  const facts: [string, string][] = [
    [t('fm.meta.type'), extOf(file) && `.${extOf(file)}`],
    [t('fm.meta.size'), fmtSize(file.size)],
  ];
  // The text stands before a date elsewhere; alone it's a label.
  const modified = t('fm.meta.modified', { date: '' }).replace(/[\s:]+$/, '');
  if (file.mtimeMs) facts.push([modified, `${fmtDate(file.mtimeMs)} ${fmtTime(file.mtimeMs)}`]);
  // A preview or a message has a name that tells nobody anything.
  if (/[\\/]/.test(file.path)) facts.push([t('fm.meta.path'), file.path]);
  const isConvertible = kind === 'convertible'; // there is a better button above
  return card(
    html`${icon('file-type')}<h2>${file.name}</h2>`,
    html`
      <dl class="fv-facts">${facts.map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)}</dl>
      <p>${kind === 'tooBig' ? tooBig(file) : t(`fm.viewer.${kind}`, { ext: extOf(file), button: t('fm.convert.fullView') })}</p>
      ${!isConvertible && html`<p class="meta" data-advice>${t('fm.viewer.noApp')}</p>`}`,
    isConvertible ? '' : 'solid',
  );
}

export const errorCard = (file: ViewerFile, failure: unknown): Html =>
  card(
    html`${icon('circle-x')}<h2>${file.name}</h2>`,
    html`<p role="alert">${failureText(failure, file)}</p>`,
  );

const card = (head: Html, content: Html, look = 'solid'): Html => html`
  <div class="fv-card">
    <div class="fv-card-head">${head}</div>
    ${content}
    <button class="button ${look}" data-open-external>${icon('external-link', 16)}${t('fm.action.open')}</button>
  </div>`;
