/** The entries of the open folder, of which only the rows in view are in the page. */
import type { RemoteEntry } from '../../../shared/bridge/shares.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import { emptyState } from '../../ui/empty.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtDate } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { drawInView, scrollTo, stepOf } from '../../ui/long-list.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { isWritten } from '../../ui/typed.ts';
import { extOf } from '../../viewer/formats.ts';
import { onlyDocuments } from '../texts.ts';
import { download, downloadOf, noteVersion, type RemoteFile } from './downloads.ts';
import { folder, folderChanged, foldersHere, readMore } from './folder.ts';
import { enterFolder, goUp, labelOf, pathTo, place } from './place.ts';
import { openPreview, preview } from './preview.ts';
import { button, ofFile, refusedState } from './refusals.ts';

const HEIGHT = 46;
/** The next page is fetched so many pixels before the end is in view. */
const AHEAD = 900;

let cursor = -1;
/** Its name, since others may have come above it when the folder is listed anew. */
let chosen: string | undefined;
const list = () => document.getElementById('remoteList');

folderChanged.on(({ isOther, came }) => {
  for (const entry of came ?? []) noteVersion(fileOf(entry));
  if (isOther) {
    cursor = -1;
    list()?.scrollTo(0, 0);
  }
  const { visible } = folder;
  if (cursor >= 0 && visible[cursor]?.name !== chosen) {
    const at = visible.findIndex(({ name }) => name === chosen);
    choose(at < 0 ? Math.min(cursor, visible.length - 1) : at);
  }
});

function choose(index: number) {
  cursor = index;
  chosen = folder.visible[index]?.name;
}

export function setUpRows(column: HTMLElement) {
  column.addEventListener('scroll', ({ target }) => target === list() && drawRows(), {
    capture: true,
    passive: true,
  });
  // Unseen, the list is at its top: the rows where the user was are left alone.
  new ResizeObserver(() => place.isShown && drawRows()).observe(column);
  on(column, 'click', {
    '.file-row .icon-button': button => {
      const entry = folder.visible[indexOf(button.closest('.file-row')!)];
      if (entry) void download(fileOf(entry));
    },
    '.file-row': row => {
      list()!.focus({ preventScroll: true });
      open(indexOf(row));
    },
  });
  on(column, 'keydown', {
    '#remoteList': (_, event) => {
      if (onKey(event)) return event.preventDefault();
      const search = column.querySelector<HTMLInputElement>('#remoteSearch')!;
      if (search.value && isWritten(event)) search.focus(); // in time for the letter
    },
  });
}

/** Where the entry of a row is now, or −1: the list may have changed since the row was drawn. */
const indexOf = ({ dataset }: HTMLElement): number =>
  folder.visible.findIndex(({ name }) => name === dataset.name);
const fileOf = ({ name, ext, size = 0, mtimeMs }: RemoteEntry): RemoteFile => ({
  peerId: place.peer!.deviceId,
  shareId: place.share!.id,
  path: pathTo(name),
  name,
  ext: extOf({ name, ext }),
  size,
  mtimeMs,
});

function open(index: number) {
  const entry = folder.visible[index];
  if (!entry) return;
  choose(index);
  drawRows();
  if (entry.kind === 'dir') enterFolder(entry.name);
  else if (entry.big) appToast(t('fmr.err.tooBig'));
  else void openPreview(fileOf(entry));
}

/** Answers whether the key did something that the browser must not add to. */
function onKey({ key, altKey }: KeyboardEvent): boolean {
  const step = stepOf(key, list()!, HEIGHT);
  if (step) moveCursor(step);
  else if (key === 'Backspace' || (altKey && key === 'ArrowLeft')) goUp();
  else if (key === 'Enter' && cursor >= 0) open(cursor);
  else if (key === 'ArrowRight' && folder.visible[cursor]?.kind === 'dir') open(cursor);
  else return false;
  return true;
}

/** From the search field the first row is meant. */
export function moveCursor(step: number) {
  choose(Math.min(folder.visible.length - 1, Math.max(0, cursor + step)));
  scrollTo(list()!, cursor * HEIGHT, (cursor + 1) * HEIGHT);
  drawRows();
}

export function drawRows() {
  const element = list();
  if (!element) return;
  const { visible, refusal } = folder;
  const count = refusal ? 0 : visible.length;
  const { scrollTop, clientHeight } = element;
  element.style.setProperty('--height', `${count * HEIGHT}px`);
  const rows = drawInView(
    element,
    [{ from: 0, count, top: 0 }],
    HEIGHT,
    index => [`remote-${index}`, entryRow(visible[index]!, index)],
    // What says why there are none stands where their head would.
    () => (count ? null : html`<div class="remote-none" data-key="head 0">${none()}</div>`),
  );
  element.setAttribute('aria-activedescendant', rows.has(`remote-${cursor}`) ? `remote-${cursor}` : '');
  if (!clientHeight) return;
  folder.lastInView = Math.min(count, Math.ceil((scrollTop + clientHeight) / HEIGHT)) - 1;
  if (scrollTop + clientHeight > count * HEIGHT - AHEAD) void readMore();
}

/** Says why nothing is listed; the keys still lead back from here. */
function none(): Html | null {
  const { query, isLoading, refusal, next } = folder;
  if (refusal) {
    // Nobody knows when a silent server answers again.
    const told = refusal.error === 'busy' && refusal.retryMs ? refusal : ofFile(refusal);
    return refusedState(told, labelOf(place.peer!), button('refresh', t('fmr.retry')));
  }
  if (isLoading) return null;
  if (!query) return emptyState({ icon: 'folder-open', title: t('fmr.dirEmpty'), text: onlyDocuments() });
  return emptyState({
    icon: 'folder-open',
    title: t('fmr.noMatch'),
    text: [foldersHere() > 0 && t('fmr.noMatchBelow'), onlyDocuments()].filter(Boolean).join(' '),
    button: next ? button('more', t('fmr.loadMore')) : undefined,
  });
}

function entryRow(entry: RemoteEntry, index: number): Html {
  const { name, kind, big } = entry;
  const isOpen = kind === 'file' && preview.file?.path === pathTo(name);
  return html`<div class="row file-row ${index === cursor && 'cursor'}" role="option" id="remote-${index}" data-key="remote-${index}"
      data-name="${name}" aria-selected="${String(isOpen)}" style="top: ${index * HEIGHT}px">
      ${kind === 'dir' ? folderBadge : fileBadge(categoryOf(name) ?? 'text')}
      <span class="file-facts"><span class="ellipsis" title="${name}">${name}</span><span class="meta ellipsis">${factsOf(entry)}</span></span>
      ${kind === 'dir' ? icon('chevron-right', 16) : marks(entry)}
      ${kind === 'file' && iconButton('download', t('fmr.download'), html`tabindex="-1" ${big && 'disabled'}`, { look: 'small', size: 16 })}
    </div>`;
}

const folderBadge = html`<span class="file-badge folder-badge">${icon('folder', 16)}</span>`;

const factsOf = ({ kind, size, mtimeMs }: RemoteEntry): string =>
  kind === 'dir'
    ? t('fmr.folder')
    : [fmtBytes(size ?? 0), mtimeMs && fmtDate(mtimeMs)].filter(Boolean).join(' · ');

function marks(entry: RemoteEntry): Html {
  const isDone = downloadOf(fileOf(entry))?.state === 'done';
  return html`
    ${entry.big && html`<span class="chip warn">${t('fmr.tooBigTag')}</span>`}
    ${isDone && html`<span class="chip ok">${t('fmr.downloadedTag')}</span>`}`;
}
