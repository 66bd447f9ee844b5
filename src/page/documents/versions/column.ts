/** The column beside the open document that lists its versions, and the one that is chosen in it. */
import type { FmVersion } from '../../../shared/bridge/library.ts';
import { API } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { segments } from '../../ui/controls.ts';
import { fmtBytes, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { noteOpened } from '../../ui/newest.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { walkRows } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import type { ViewerApi } from '../../viewer/contract.ts';
import { refusalText } from '../../viewer/refusals.ts';
import { drawWith } from '../draw.ts';
import { ageOf } from '../facts.ts';
import { opened, openedEdited } from '../opened.ts';
import { mountView, vacate } from '../pane/pane.ts';
import { type DiffOp, diffOps, linesToShow } from './diff.ts';
import { closeHistory, history, historyChanged, restoreVersion } from './history.ts';
import './versions.css';

export function setUpVersions() {
  const body = document.getElementById('filesBody')!;
  walkRows(body, '.version');
  on(body, 'click', {
    '[data-version]': row => pick(history.versions!.find(({ id }) => id === row.dataset.version)!),
    '[data-version-mode]': button => {
      history.mode = button.dataset.versionMode as typeof history.mode;
      return show(history.picked!);
    },
    '[data-restore]': async () => {
      // The comparison tells of a text that is no more.
      if ((await restoreVersion()) === 'outdated') await show(history.picked!);
    },
    '[data-back], .version': closeHistory,
  });
  drawWith(draw, historyChanged, openedEdited);
}

function draw() {
  const column = document.getElementById('filesHistory')!;
  const { file, versions, error, picked } = history;
  const isNew = column.hidden;
  column.hidden = !file;
  if (!file || !opened.file) return;
  const { size, mtimeMs } = opened.file;
  const row = (title: string, facts: string[], isCurrent: boolean, more?: Html) => html`
    <button class="row version" role="option" aria-selected="${String(isCurrent)}" ${more}>
      <span>${title}</span><span class="meta">${facts.join(' · ')}</span></button>`;
  render(
    column,
    html`
      <header>
        ${icon('history', 18)}<h3>${t('fm.hist.title')}</h3>
        ${iconButton('x', t('fm.action.close'), html`data-back`, { size: 18 })}
      </header>
      <p class="meta">${t('fm.hist.note')}</p>
      <div role="listbox" aria-label="${t('fm.hist.title')}">
        ${row(t('fm.hist.current'), [fmtBytes(size), stampOf(mtimeMs)], !picked)}
        ${versions?.map(version => row(t('fm.hist.until', { time: stampOf(version.ts) }), factsOf(version), version === picked, html`data-version="${version.id}"`))}
      </div>
      ${!versions && html`<p class="meta"><span class="spinner"></span> ${t('fm.viewer.loading')}</p>`}
      ${error ? html`<p class="error">${error}</p>` : versions?.length === 0 && html`<p class="meta">${t('fm.hist.empty')}</p>`}`,
  );
  if (!isNew) return;
  noteOpened(column, closeHistory);
  column.querySelector<HTMLElement>('.version')!.focus();
}

const factsOf = ({ size, ts, legacy }: FmVersion) => [
  fmtBytes(size),
  ageOf(ts),
  ...(legacy ? [t('fm.hist.legacy')] : []),
];

function pick(version: FmVersion) {
  history.picked = version;
  historyChanged();
  return show(version);
}

/** Shows a version in the document's place, as often as it's asked for. */
async function show(version: FmVersion) {
  const { path } = history.file!;
  const host = vacate();
  render(host, html`<p class="version-wait"><span class="spinner"></span> ${t('fm.viewer.loading')}</p>`);
  const content = await answered(API.fm.readVersion(path, version.id));
  if (!host.isConnected) return; // something else is shown by now
  if (!content.ok) return render(host, html`<p class="version-wait error">${refusalText(content)}</p>`);
  const isText = content.kind === 'text';
  render(host, html`${bar(version, isText)}<div class="version-content" tabindex="0"></div>`);
  const area = host.querySelector<HTMLElement>('.version-content')!;
  if (!isText) {
    const { size, ts } = version;
    const file = { ...history.file!, path: `version:${version.id}`, size, mtimeMs: ts };
    return mountView(area, { file, api: storedVersion(content.data, version) });
  }
  if (history.mode === 'text') return render(area, html`<pre class="version-text">${content.text}</pre>`);
  const now = await answered(API.fm.readText(path));
  if (area.isConnected)
    render(
      area,
      now.ok ? comparison(content.text, now.text) : html`<p class="version-wait">${t('fm.hist.noDiff')}</p>`,
    );
}

const MODE_TEXTS = { diff: 'fm.hist.modeDiff', text: 'fm.hist.modeText' } as const;

function bar({ ts }: FmVersion, isText: boolean): Html {
  return html`
    <div class="fv-banner version-bar">
      ${icon('history', 16)}<span class="fv-banner-text">${t('fm.hist.viewing', { time: stampOf(ts) })}</span>
      ${isText && segments('version-mode', ['diff', 'text'], history.mode, mode => t(MODE_TEXTS[mode]))}
      <div>
        <button class="button small" data-back>${t('fm.hist.back')}</button>
        <button class="button small solid" data-restore>${t('fm.hist.restore')}</button>
      </div>
    </div>`;
}

/** Without functions to write, the viewer changes nothing. */
const storedVersion = (data: Uint8Array, { ts, size }: FmVersion): ViewerApi => ({
  readText: async () => ({ ok: false, error: 'denied' }),
  readBinary: async () => ({ ok: true, data, mtimeMs: ts }),
  stat: async () => ({ ok: true, size, mtimeMs: ts }),
});

function comparison(before: string, now: string): Html {
  const ops = diffOps(before.split('\n'), now.split('\n'));
  const count = (wanted: string) => ops.filter(([sign]) => sign === wanted).length;
  const [add, del] = [count('+'), count('-')];
  if (!add && !del) return html`<p class="version-wait">${t('fm.hist.diffSame')}</p>`;
  const { lines, isCut } = linesToShow(ops);
  return html`
    <p class="version-summary">${t('fm.hist.diffSummary', { add, del })}</p>
    <p class="meta">${t('fm.hist.diffLegend')}</p>
    <div class="diff">
      ${lines.map(diffLine)}
      ${isCut && html`<div class="diff-gap">${t('fm.hist.diffTooLong')}</div>`}
    </div>`;
}

const SIGNS = { '+': '+', '-': '−', ' ': '' };
const diffLine = (line: DiffOp | number): Html =>
  typeof line === 'number'
    ? html`<div class="diff-gap">${t('fm.hist.diffGap', { n: line })}</div>`
    : html`<div class="diff-line" data-sign="${line[0]}"><span>${SIGNS[line[0]]}</span><span>${line[1]}</span></div>`;
