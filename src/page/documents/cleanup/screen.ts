/** Helps to find documents that nobody needs any more, and moves the chosen ones to the system's bin. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { API } from '../../state.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtCount, fmtDate } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { asTab } from '../../ui/tabs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { keepStill } from '../aim.ts';
import { done } from '../answers.ts';
import { drawWith } from '../draw.ts';
import { originText } from '../facts.ts';
import { filesChanged, library, libraryChanged } from '../library.ts';
import { collectionsOf, isMarked, isStarred, marksChanged, tagsOf } from '../marks.ts';
import { summary } from '../overview/summary.ts';
import { mayDropEdits } from '../pane/edits.ts';
import { closeFile } from '../pane/pane.ts';
import { trashFiles } from '../trash.ts';
import {
  candidateTest,
  chosenOf,
  equalFiles,
  type Found,
  firstOf,
  keptOf,
  type ListTab,
  lastUse,
  spareBytes,
} from './candidates.ts';
import {
  CLEAN_ICONS,
  CLEAN_TABS,
  type CleanTab,
  clean,
  cleaning,
  cleaningChanged,
  closeCleanup,
  type Thresholds,
  USUAL_THRESHOLDS,
} from './cleaning.ts';
import { usesNow } from './uses.ts';
import './screen.css';

const MOST_ROWS = 400;
const MOST_GROUPS = 120;
const CHOICES: Record<ListTab, number[]> = {
  big: [10, 25, 50, 100, 250, 500, 1000],
  old: [90, 180, 365, 730, 1095],
  recv: [30, 60, 90, 180, 365],
};

const screen = () => document.getElementById('filesCleanup')!;

export function setUpCleanup() {
  keepStill(screen());
  on(screen(), 'click', {
    '[data-tab]': tab => clean({ tab: tab.dataset.tab as CleanTab, chosen: new Set() }),
    '[data-reveal]': button => done(API.fm.reveal(button.dataset.reveal!)),
    '.locked': () => appToast(t('fm.clean.keepOne')),
    '[data-do="close"]': closeCleanup,
    '[data-do="all"]': () => {
      const tab = cleaning.tab as ListTab;
      choose(firstOf(tab, findings()[tab], usesNow(), MOST_ROWS), []);
    },
    '[data-do="none"]': () => clean({ chosen: new Set() }),
    '[data-do="older"]': () => {
      const { dups } = findings();
      choose(dups.flat(), dups.flatMap(kept));
    },
    '[data-do="trash"]': () => trashFiles(chosenFiles()),
  });
  on(screen(), 'change', {
    '[data-file]': box => {
      const file = [{ id: box.dataset.file! }];
      if ((box as HTMLInputElement).checked) choose(file, []);
      else choose([], file);
    },
    select: field => {
      const value = Number((field as HTMLSelectElement).value);
      clean({ thresholds: { ...cleaning.thresholds, [cleaning.tab!]: value }, chosen: new Set() });
    },
  });
  // Whoever fetches a document back from the bin wants to keep it.
  filesChanged.on(() => {
    const chosen = new Set([...cleaning.chosen].filter(id => library.files.has(id)));
    if (chosen.size < cleaning.chosen.size) clean({ chosen });
  });
  drawWith(draw, cleaningChanged, libraryChanged, marksChanged);
}

/** Without a tab it begins with the first that has something to show. */
export async function openCleanup(tab: CleanTab = summary.tabs[0] ?? 'dups') {
  if (!(await mayDropEdits())) return;
  closeFile();
  clean({ tab, thresholds: USUAL_THRESHOLDS, chosen: new Set() });
  draw();
  screen().querySelector<HTMLElement>('[aria-selected="true"]')!.focus();
}

function choose(more: readonly { id: string }[], fewer: readonly { id: string }[]) {
  const chosen = new Set(cleaning.chosen);
  for (const { id } of more) chosen.add(id);
  for (const { id } of fewer) chosen.delete(id);
  clean({ chosen });
}

/** Those first that would free the most room. */
function groups(): FmFile[][] {
  const all = equalFiles(library.duplicates, library.files);
  const spare = new Map(all.map(group => [group, spareBytes(group, isMarked)]));
  return all.sort((a, b) => spare.get(b)! - spare.get(a)!);
}

/** What lies on servers is compared as soon as this screen is open. */
const isSearching = () => !library.duplicates || library.duplicates.isPartial;
const kept = (group: readonly FmFile[]) => keptOf(group, isMarked);

function findAll(): Found {
  const files = [...library.files.values()];
  const uses = usesNow();
  const candidates = (tab: ListTab) => files.filter(candidateTest(tab, cleaning.thresholds, uses));
  return { dups: groups(), big: candidates('big'), old: candidates('old'), recv: candidates('recv') };
}
let known: { thresholds: Thresholds; found: Found } | null = null;
for (const change of [libraryChanged, marksChanged])
  change.on(() => {
    known = null;
  });
/** What the thresholds find in the library as it is; a tick doesn't look for it again. */
function findings(): Found {
  const { thresholds } = cleaning;
  if (known?.thresholds !== thresholds) known = { thresholds, found: findAll() };
  return known.found;
}
const chosenFiles = () => chosenOf(findings(), cleaning.tab!, cleaning.chosen);

function draw() {
  const { tab } = cleaning;
  screen().hidden = !tab;
  if (!tab) return;
  const found = findings();
  const chosen = chosenFiles();
  const size = fmtBytes(chosen.reduce((sum, file) => sum + file.size, 0));
  const n = fmtCount(chosen.length);
  render(
    screen(),
    html`
      <header class="clean-head">
        <span class="slip-icon">${icon('sparkles')}</span>
        <div><h2>${t('fm.clean.title')}</h2><p class="meta">${t('fm.clean.sub')}</p></div>
        ${iconButton('x', t('fm.action.close'), html`data-do="close"`)}
      </header>
      <div class="tabs" role="tablist" aria-label="${t('fm.clean.title')}">
        ${CLEAN_TABS.map(tab => tabButton(tab, found[tab].length))}</div>
      ${tab === 'dups' ? found.dups.length > 0 && copyTools(found.dups) : listTools(tab)}
      <div class="clean-list" data-key="${tab}"></div>
      <footer class="clean-foot">
        <span>${chosen.length ? t('fm.clean.selected', { n, size }) : t('fm.clean.nothing')}</span>
        <button class="button solid" data-do="trash" ${!chosen.length && html`disabled`}>
          ${icon('trash-2', 16)}${t('fm.clean.trashN', { n })}</button>
      </footer>`,
  );
  // A choice changes no markup, so that hundreds of rows needn't be drawn for one tick.
  const list = screen().querySelector('.clean-list')!;
  render(list, tab === 'dups' ? duplicates(found.dups) : documents(tab, found[tab]));
  for (const box of list.querySelectorAll<HTMLInputElement>('.check'))
    box.checked = cleaning.chosen.has(box.dataset.file!);
  const threshold = screen().querySelector('select');
  if (threshold) threshold.value = String(cleaning.thresholds[tab as ListTab]);
}

function tabButton(tab: CleanTab, count: number): Html {
  return html`
    <button ${asTab(tab === cleaning.tab)} data-tab="${tab}">
      ${icon(CLEAN_ICONS[tab], 16)}${t(`fm.clean.tab.${tab}`)} <span class="badge neutral">${tab === 'dups' && isSearching() ? '…' : fmtCount(count)}</span></button>`;
}

const note = (text: string): Html => html`<p class="clean-note">${text}</p>`;
const link = (what: string, text: string, isUseless = false): Html =>
  html`<button class="button text small" data-do="${what}" ${isUseless && html`disabled`}>${text}</button>`;
const box = ({ id, path }: FmFile, isLocked = false): Html => html`
  <input type="checkbox" class="check" data-file="${id}" aria-label="${path}" ${isLocked && html`disabled`}>`;

/** What would be lost with the document beside its text. */
const labelsOf = (file: FmFile): string[] => [
  ...tagsOf(file).map(tag => `#${tag}`),
  ...collectionsOf(file).map(({ name }) => name),
];
const star = (file: FmFile) => isStarred(file) && html`<span class="file-star">${icon('star', 16)}</span>`;

const copyTools = (all: readonly FmFile[][]): Html => html`
  <div class="clean-tools"><span>${t('fm.clean.dupsNote')}</span>
    ${link(
      'older',
      t('fm.clean.selectOld'),
      all.every(group => kept(group).length === group.length),
    )}${link('none', t('fm.select.clear'))}</div>`;

function duplicates(all: readonly FmFile[][]): Html {
  if (isSearching())
    return html`<p class="clean-note"><span class="spinner"></span> ${t('fm.clean.dupsSearching')}</p>`;
  if (!all.length) return note(t('fm.clean.dupsNone'));
  const total = fmtCount(all.length);
  return html`
    ${all.slice(0, MOST_GROUPS).map(copies)}
    ${all.length > MOST_GROUPS && note(t('fm.clean.capGroups', { n: MOST_GROUPS, total }))}`;
}

function copies(group: FmFile[]): Html {
  const title = t('fm.clean.groupTitle', { n: fmtCount(group.length), size: fmtBytes(group[0]!.size) });
  const staying = kept(group);
  const others = group.filter(({ id }) => !cleaning.chosen.has(id));
  return html`
    <section data-key="${group[0]!.id}">
      <h3 class="meta">${title}</h3>
      ${group.map(file => {
        // One copy of each has to stay.
        const isLocked = others.length === 1 && others[0] === file;
        const facts = [
          ...labelsOf(file),
          file.dir,
          fmtBytes(file.size),
          fmtDate(file.mtimeMs),
          originText(file),
        ];
        return html`
          <label class="row clean-row ${isLocked && 'locked'}" data-key="${file.id}" title="${file.path}">
            ${box(file, isLocked)}
            <span class="file-facts"><span class="ellipsis">${file.name}</span><span class="meta ellipsis">${facts.filter(Boolean).join(' · ')}</span></span>${star(file)}
            ${
              staying.includes(file) && others.includes(file)
                ? html`<span class="chip ok">${t('fm.clean.keep')}</span>`
                : isLocked && html`<span class="chip">${t('fm.clean.lastKeep')}</span>`
            }
          </label>`;
      })}
    </section>`;
}

function choiceText(tab: ListTab, value: number): string {
  if (tab === 'big') return value === 1000 ? '1 GB' : `${value} MB`;
  return value % 365 ? t('fm.clean.nDays', { n: value }) : t('fm.clean.nYears', { n: value / 365 });
}

const listTools = (tab: ListTab): Html => html`
  <div class="clean-tools">
    <label>${t(`fm.clean.th.${tab}`)}
      <select class="input">${CHOICES[tab].map(value => html`<option value="${value}">${choiceText(tab, value)}</option>`)}</select></label>
    ${link('all', t('fm.select.all'))}${link('none', t('fm.select.clear'))}
  </div>`;

function documents(tab: ListTab, files: readonly FmFile[]): Html {
  if (!files.length) return note(t(`fm.clean.empty.${tab}`));
  const uses = usesNow();
  const total = fmtCount(files.length);
  return html`
    ${firstOf(tab, files, uses, MOST_ROWS).map(file => {
      const date = fmtDate(tab === 'big' ? file.mtimeMs : lastUse(file, uses));
      return html`
        <label class="row clean-row" data-key="${file.id}" title="${file.path}">
          ${box(file)}${fileBadge(file.cat)}
          <span class="file-facts"><span class="ellipsis">${file.name}</span><span class="meta ellipsis">${[...labelsOf(file), file.dir, originText(file)].filter(Boolean).join(' · ')}</span></span>${star(file)}
          <span class="meta clean-size">${fmtBytes(file.size)}<br>${tab === 'big' ? date : t('fm.clean.lastUsed', { date })}</span>
          ${iconButton('folder-open', t('fm.action.reveal'), html`data-reveal="${file.path}"`, { size: 18 })}
        </label>`;
    })}
    ${files.length > MOST_ROWS && note(t('fm.clean.cap', { n: MOST_ROWS, total }))}`;
}
