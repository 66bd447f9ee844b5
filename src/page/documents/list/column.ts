/** The column of the list, from its title down to the bar for what is chosen. */
import { FILE_CATEGORIES } from '../../../shared/file-formats.ts';
import { searchWell } from '../../ui/controls.ts';
import { CATEGORY_ICONS } from '../../ui/file-badge.ts';
import { chosenText, fmtBytes, fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { asTab } from '../../ui/tabs.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { drawWith } from '../draw.ts';
import { absentText } from '../facts.ts';
import { library, libraryChanged, scanProgressed } from '../library.ts';
import {
  type Chip,
  list,
  listAll,
  listing,
  listingChanged,
  selected,
  selectedFiles,
  selectionChanged,
} from '../listing.ts';
import { marks, marksChanged } from '../marks.ts';
import { canSend, sendFiles } from '../send.ts';
import { trashFiles } from '../trash.ts';
import { arranged, arrangedChanged, selectedAway } from './arrange.ts';
import { openMoreMenu, openSortMenu, openSourceMenu, openViewMenu } from './menus.ts';
import { hasSources, sourceLabel } from './sources.ts';
import './column.css';

export function setUpColumn() {
  const column = document.getElementById('filesColumn')!;
  render(column, frame());
  on(column, 'input', { '#filesSearch': field => list({ query: typed(field as HTMLInputElement) }) });
  on(column, 'click', {
    '#filesMore': openMoreMenu,
    '#filesSortButton': openSortMenu,
    '#filesViewButton': openViewMenu,
    '#filesSourceButton': openSourceMenu,
    // Whoever presses "All" where it is chosen already misses what a collection or tag leaves out.
    '[data-chip="all"][aria-selected="true"]': listAll,
    '[data-chip]': chip => list({ chip: chip.dataset.chip as Chip }),
    '#filesChooseAll': () => {
      for (const { id } of arranged.layout.files) selected.add(id);
      selectionChanged();
    },
    '#filesChooseNone': () => {
      selected.clear();
      selectionChanged();
    },
    '#filesSend': () => sendFiles(selectedFiles()),
    '#filesTrash': () => trashFiles(selectedFiles()),
  });
  drawWith(drawStatus, libraryChanged, scanProgressed);
  drawWith(drawChips, arrangedChanged);
  drawWith(drawControls, libraryChanged, listingChanged, marksChanged);
  drawWith(drawSelection, selectionChanged, arrangedChanged);
}

const frame = (): Html => html`
  <header class="column-head">
    <div>
      <h2 class="ellipsis" title="${t('fm.title')}">${t('fm.title')}</h2>
      <p class="meta" id="filesStatus" role="status"></p>
      <p class="meta" id="filesAbsent" role="status"></p>
    </div>
    ${iconButton('ellipsis', t('fm.menu.more'), html`id="filesMore" aria-haspopup="menu"`)}
  </header>
  <div class="files-modes" id="filesModes"></div>
  ${searchWell('filesSearch', t('fm.searchPlaceholder'), { look: 'files-search' })}
  <div id="filesChips" role="tablist" aria-label="${t('fm.title')}"></div>
  <div id="filesControls"></div>
  <div id="filesHints"></div>
  <div class="file-list" id="filesList" role="listbox" tabindex="0" aria-multiselectable="true" aria-label="${t('fm.title')}"></div>
  <div id="filesNone" hidden></div>
  <div id="filesSelection" hidden></div>
  <div id="filesFound" hidden></div>`;

/** What the field shows follows what is searched for, also when that was changed elsewhere. */
listingChanged.on(() => {
  const field = document.querySelector<HTMLInputElement>('#filesSearch');
  if (field && typed(field) !== listing.query) field.value = listing.query;
});

function drawStatus() {
  const { files, found, from, truncated } = library;
  const count = fmtCount(files.size);
  let text: Html | string = '';
  if (found !== null) {
    const isUpdating = from === 'cache' && files.size > 0;
    text = html`<span class="spinner"></span>${isUpdating ? t('fm.scanUpdating', { count }) : t('fm.scanning', { count: fmtCount(found) })}`;
  } else if (from) {
    let size = 0;
    for (const file of files.values()) size += file.size;
    text = t('fm.scanDone', { count, size: fmtBytes(size) });
    if (truncated) text += ` · ${t('fm.truncated', { count })}`;
  }
  render(document.getElementById('filesStatus')!, html`${text}`);
  render(document.getElementById('filesAbsent')!, html`${absentText(library)}`);
}

const CHIPS: Record<Chip, IconName> = {
  all: 'files',
  recent: 'clock',
  star: 'star',
  ...CATEGORY_ICONS,
  text: 'file', // without its colour the usual one would be that of `doc`
};
const chipName = (chip: Chip) =>
  chip === 'recent' || chip === 'star' ? t(`fm.chip.${chip}`) : t(`fm.cat.${chip}`);

/** Categories stand in the second line, by their signs until one is chosen. */
function drawChips() {
  const chipButton = (chip: Chip) => html`
    <button class="filter-chip" ${asTab(listing.chip === chip)} data-chip="${chip}"
      title="${chipName(chip)}" aria-label="${chipName(chip)} ${arranged.counts[chip]}">
      ${icon(CHIPS[chip], 14)}<span class="chip-name">${chipName(chip)}</span><span>${fmtCount(arranged.counts[chip])}</span>
    </button>`;
  render(
    document.getElementById('filesChips')!,
    html`
      <div>${(['all', 'recent', 'star'] as const).map(chipButton)}</div>
      <div class="chip-categories">${FILE_CATEGORIES.map(chipButton)}</div>`,
  );
}

function drawControls() {
  const { sort, direction, group, tag, source, sourceKey } = listing;
  const sortText = t('fm.sort.label', { key: t(`fm.sort.${sort}`) });
  const collection = marks.collections.find(({ id }) => id === listing.collection)?.name;
  const groupText = t(`fm.group.${group}`);
  const viewTitle = [`${t('fm.group.by')}: ${groupText}`, collection, tag && `#${tag}`];
  const marked = collection || (tag && `#${tag}`);
  const isNarrowed = group !== 'none' || !!marked;
  const isFiltered = source !== 'all' || !!sourceKey;
  const from = [t('fm.src.filterTitle'), isFiltered && sourceLabel()].filter(Boolean).join(': ');
  render(
    document.getElementById('filesControls')!,
    html`
      <button class="files-control" id="filesSortButton" aria-haspopup="menu"
        title="${sortText} — ${t(direction === 1 ? 'fm.sort.asc' : 'fm.sort.desc')}">
        <span class="ellipsis">${sortText}</span>${icon(direction === 1 ? 'chevron-up' : 'chevron-down', 14)}</button>
      <button class="files-control ${isNarrowed && 'narrowed'} ${marked && 'marked'}" id="filesViewButton" aria-haspopup="menu"
        title="${viewTitle.filter(Boolean).join(' · ')}">
        ${icon('layout-list', 14)}<span class="ellipsis">${marked || (group === 'none' ? t('fm.view.label') : groupText)}</span></button>
      ${
        (isFiltered || hasSources()) &&
        html`<button class="files-control ${isFiltered && 'narrowed'}" id="filesSourceButton" aria-haspopup="menu"
          title="${from}" aria-label="${from}">
          ${icon('inbox', 16)}${isFiltered && html`<span class="ellipsis">${sourceLabel()}</span>`}</button>`
      }`,
  );
}

function drawSelection() {
  const bar = document.getElementById('filesSelection')!;
  bar.hidden = !selected.size;
  document.getElementById('filesList')!.classList.toggle('choosing', selected.size > 0);
  render(
    bar,
    html`
      <span class="files-chosen">${chosenText(selected.size, selectedAway())}</span>
      <button class="button text small" id="filesChooseAll">${t('fm.select.all')}</button>
      <button class="button text small" id="filesChooseNone">${t('fm.select.clear')}</button>
      ${canSend && iconButton('send-horizontal', t('fm.action.sendToChat'), html`id="filesSend"`, { look: 'solid', size: 18 })}
      ${iconButton('trash-2', t('fm.action.trash'), html`id="filesTrash"`, { look: 'danger', size: 18 })}`,
  );
}
