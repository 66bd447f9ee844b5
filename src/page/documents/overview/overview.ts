/** What the right pane shows while no document is open: the library at a glance. */
import { FILE_CATEGORIES } from '../../../shared/file-formats.ts';
import { API } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { done } from '../answers.ts';
import { cleaning, cleaningChanged } from '../cleanup/cleaning.ts';
import { openCleanup } from '../cleanup/screen.ts';
import { drawWith } from '../draw.ts';
import { ageOf, placeText, shortFolder } from '../facts.ts';
import { library, libraryChanged } from '../library.ts';
import { opened, openedChanged } from '../opened.ts';
import { openFile } from '../pane/pane.ts';
import { type RecentFile, recentFiles } from '../recent-files.ts';
import { scan } from '../scanning.ts';
import { openTemplates } from '../templates/templates.ts';
import { arcsOf, type FolderShare, type OverviewStats, RADIUS } from './stats.ts';
import { summary, summaryChanged } from './summary.ts';
import './overview.css';

const MOST_RECENT = 6;

export function setUpOverview() {
  on(document.getElementById('filesOverview')!, 'click', {
    '[data-do="template"]': () => openTemplates(),
    '[data-do="rescan"]': () => scan({ force: true }),
    '[data-do="clean"]': () => openCleanup(),
    '[data-folder]': button => done(API.fm.reveal(button.dataset.folder!)),
    '[data-file]': button => openFile(library.files.get(button.dataset.file!)!),
  });
  drawWith(draw, libraryChanged, summaryChanged, openedChanged, cleaningChanged);
}

function draw() {
  const element = document.getElementById('filesOverview')!;
  element.hidden = !!opened.file || !!cleaning.tab;
  if (element.hidden) return;
  const isComing = library.files.size ? !summary.stats : !library.from && library.found !== null;
  if (isComing) return;
  render(
    element,
    library.files.size
      ? overview(summary.stats!)
      : html`<div class="overview-none">${emptyState({ icon: 'folder-open', title: t('fm.viewer.empty') })}${keyHints()}</div>`,
  );
}

function overview(stats: OverviewStats): Html {
  const recent = [...recentFiles().values()].slice(0, MOST_RECENT);
  const n = summary.tabs.length;
  const count = fmtCount(library.files.size);
  return html`
    <header class="overview-head">
      <span class="slip-icon">${icon('chart-pie')}</span>
      <div><h2>${t('fm.ov.title')}</h2><p class="meta">${t('fm.ov.summary', { count, size: fmtBytes(stats.total) })}</p></div>
      <button class="button solid" data-do="template">${icon('file-plus', 16)}${t('fm.tpl.button')}</button>
      <button class="button" data-do="rescan">${icon('refresh-cw', 16)}${t('fm.rescan')}</button>
      <button class="button" data-do="clean" ${!n && html`disabled`}>
        ${icon('sparkles', 16)}${n ? t('fm.ov.clean', { n }) : t('fm.ov.cleanNone')}</button>
    </header>
    <div class="overview-cards">
      <section class="card"><h3>${t('fm.ov.byType')}</h3><div class="overview-types">${ring(stats, count)}${legend(stats)}</div></section>
      <section class="card"><h3>${t('fm.ov.topFolders')}</h3>${stats.folders.map(folder => folderRow(folder, stats.folders[0]!.size))}</section>
      <section class="card wide">
        <h3>${t('fm.ov.recent')}</h3>
        ${recent.length ? html`<div class="overview-recent">${recent.map(recentRow)}</div>` : html`<p class="meta">${t('fm.ov.noRecent')}</p>`}
      </section>
    </div>
    ${keyHints()}`;
}

const ring = (stats: OverviewStats, count: string): Html => html`
  <svg viewBox="0 0 140 140" role="img" aria-label="${t('fm.ov.byType')}">
    <circle class="ring" cx="70" cy="70" r="${RADIUS}"/>
    ${arcsOf(stats).map(
      ({ category, size, start, length }) => html`
        <circle class="ring" data-category="${category}" cx="70" cy="70" r="${RADIUS}"
          stroke-dasharray="${length} 999" stroke-dashoffset="${-start}"><title>${t(`fm.cat.${category}`)}: ${fmtBytes(size)}</title></circle>`,
    )}
    <text class="ring-count" x="70" y="72">${count}</text>
    <text class="ring-unit" x="70" y="88">${t(count === '1' ? 'fm.ov.file' : 'fm.ov.files')}</text>
  </svg>`;

function legend({ total, categories }: OverviewStats): Html {
  const shown = FILE_CATEGORIES.filter(category => categories[category].count).sort(
    (a, b) => categories[b].size - categories[a].size,
  );
  return html`
    <ul class="overview-legend">${shown.map(category => {
      const { count, size } = categories[category];
      const share = total ? Math.round((size / total) * 100) : 0;
      return html`
        <li data-category="${category}"><span class="legend-name">${t(`fm.cat.${category}`)}</span>
          <span>${fmtCount(count)}</span><span>${fmtBytes(size)}</span><span>${share}%</span></li>`;
    })}</ul>`;
}

const folderRow = ({ dir, size, count, first }: FolderShare, largest: number): Html => html`
  <button class="row overview-folder" data-folder="${first.path}" title="${dir}">
    <span class="ellipsis">${shortFolder(dir)}</span>
    <span class="meta">${fmtBytes(size)} · ${t('fm.ov.nFiles', { n: fmtCount(count) })}</span>
    <progress class="progress" value="${Math.max(3, Math.round((size / (largest || 1)) * 100))}" max="100"></progress>
  </button>`;

const recentRow = ({ file, ts, kind }: RecentFile): Html => html`
  <button class="row" data-file="${file.id}" title="${file.path}">
    ${fileBadge(file.cat)}
    <span class="file-facts"><span class="ellipsis">${file.name}</span><span class="meta ellipsis">${placeText(file)} · ${t(kind === 'edit' ? 'fm.ov.edited' : 'fm.ov.opened')} · ${ageOf(ts)}</span></span>
  </button>`;

const key = (name: string): Html => html`<kbd>${name}</kbd>`;
const keyHints = (): Html => html`
  <ul class="key-hints">
    <li>${key('Ctrl')} + ${key('F')} ${t('fm.hint.search')}</li>
    <li>${key('↑')} ${key('↓')} ${t('fm.hint.browse')}</li>
    <li>${key('Del')} ${t('fm.action.trash')}</li>
  </ul>`;
