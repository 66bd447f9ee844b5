/** The column in which the user goes from a colleague to a share, and into its folders. */
import type { RemotePeer, RemoteShare } from '../../../shared/bridge/shares.ts';
import { modeBar, showColleagues } from '../../documents/modes.ts';
import { avatar, colorOf } from '../../people.ts';
import { findChat } from '../../state.ts';
import { searchWell } from '../../ui/controls.ts';
import { emptyState } from '../../ui/empty.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { everyFrame, on, whenQuiet } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { keepFocus } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { openSharing } from '../own/dialog.ts';
import { onlyDocuments } from '../texts.ts';
import { downloadsChanged } from './downloads.ts';
import { folder, folderChanged, foldersHere, readMore, searchFolder } from './folder.ts';
import { goUp, goUpTo, labelOf, openPeer, openShare, place, placeChanged, refresh } from './place.ts';
import { previewChanged, renewPreview } from './preview.ts';
import { button, refusalText, refusedState } from './refusals.ts';
import { drawRows, moveCursor, setUpRows } from './rows.ts';
import { drawTray } from './tray.ts';

const SEARCH_MS = 120;

export function setUpColumn(column: HTMLElement) {
  /** Whoever has gone on to another folder meanwhile searches for nothing there. */
  const search = whenQuiet(
    (query: string, path: readonly string[]) => path === place.path && searchFolder(query),
    SEARCH_MS,
  );
  on(column, 'click', {
    '[data-own]': () => showColleagues(false),
    '[data-do="back"]': goUp,
    '[data-do="refresh"]': () => {
      refresh();
      renewPreview();
    },
    '[data-do="more"]': readMore,
    '[data-do="share"]': () => openSharing(),
    '[data-peer]': row => {
      const peer = place.peers.find(({ deviceId }) => deviceId === row.dataset.peer);
      if (peer) openPeer(peer);
    },
    '[data-share]': row => {
      const share = place.shares.find(({ id }) => id === row.dataset.share);
      if (share) openShare(share);
    },
    '[data-names]': crumb => goUpTo(Number(crumb.dataset.names)),
  });
  on(column, 'input', { '#remoteSearch': field => search(typed(field as HTMLInputElement), place.path) });
  on(column, 'keydown', {
    '#remoteSearch': (field, event) => {
      if (event.key === 'ArrowDown') {
        event.preventDefault();
        document.getElementById('remoteList')!.focus({ preventScroll: true });
        moveCursor(0);
      } else if (event.key === 'Escape' && !event.isComposing) {
        event.stopPropagation();
        search.stop();
        (field as HTMLInputElement).value = '';
        void searchFolder('');
      }
    },
  });
  setUpRows(column);
  const drawSoon = everyFrame(() => place.isShown && draw(column));
  for (const change of [placeChanged, folderChanged, downloadsChanged, previewChanged]) change.on(drawSoon);
}

/** Where the keyboard goes on when what had the focus is gone. */
const START = '#remoteList, .remote-places';
let drawnPath = '';

function draw(column: HTMLElement) {
  const redraw = () => {
    render(column, content());
    drawRows();
    drawTray();
  };
  keepFocus(column, redraw, START);
  const path = place.path.join('/');
  if (path !== drawnPath) showPath(column);
  drawnPath = path;
}

/** The open folder's name is in view, and what was searched for in the last one is gone. */
function showPath(column: HTMLElement) {
  const crumbs = column.querySelector('.remote-crumbs');
  if (!crumbs) return;
  crumbs.scrollLeft = crumbs.scrollWidth;
  column.querySelector<HTMLInputElement>('#remoteSearch')!.value = folder.query;
}

function content(): Html {
  const { peer, share } = place;
  const title = share?.label ?? (peer ? labelOf(peer) : t('fmr.title'));
  const about = share ? labelOf(peer!) : t(peer ? 'fmr.sharesSub' : 'fmr.peersSub');
  return html`
    <header class="column-head">
      ${peer && iconButton('arrow-left', t('fmr.back'), html`data-do="back" data-steps`, { size: 18 })}
      <div>
        <h2 class="ellipsis" title="${title}">${title}</h2>
        <p class="meta ellipsis" title="${about}">${about}</p>
      </div>
      ${iconButton('refresh-cw', t('fmr.refresh'), html`data-do="refresh"`, { size: 18 })}
    </header>
    <div class="files-modes">${modeBar(true)}</div>
    ${share ? openFolder(share) : places()}
    <section id="remoteDownloads" data-uncovered aria-label="${t('fmr.tray.title')}"></section>`;
}

/** Colleagues, or what one of them shares. */
function places(): Html {
  const { peer, peers, shares, isLoading, refusal, hiddenShares } = place;
  const rows = peer ? shares.map(shareRow) : peers.map(peerRow);
  const refreshButton = button('refresh', t('fmr.refresh'));
  let inner: Html;
  if (refusal) inner = refusedState(refusal, peer ? labelOf(peer) : '', button('refresh', t('fmr.retry')));
  else if (rows.length)
    inner = html`${rows}${hiddenShares > 0 && html`<p class="meta">${t('fmr.hiddenShares', { n: hiddenShares })}</p>`}`;
  else if (isLoading) inner = waiting(t(peer ? 'fmr.sharesLoading' : 'fmr.peersLoading'));
  else if (peer)
    inner = emptyState({
      icon: 'folder-open',
      text: t('fmr.sharesEmpty', { name: labelOf(peer) }),
      button: refreshButton,
    });
  else inner = emptyState({ icon: 'users', text: t('fmr.peersEmpty'), button: refreshButton });
  return html`<div class="remote-places" tabindex="-1" data-key="${peer ? 'shares' : 'peers'}">${inner}</div>
    ${!peer && html`<div class="remote-own">${button('share', t('share.rowTitle'))}</div>`}`;
}

const waiting = (text: string): Html =>
  html`<p class="remote-waiting" role="status"><span class="spinner"></span>${text}</p>`;

const placeRow = (key: Html, sign: Html, name: string, about: string): Html => html`
  <button class="row remote-place" ${key} title="${name}">
    ${sign}<span class="file-facts"><span class="ellipsis">${name}</span><span class="meta ellipsis">${about}</span></span>
    ${icon('chevron-right', 16)}
  </button>`;

const peerRow = (peer: RemotePeer): Html =>
  placeRow(
    html`data-key="${peer.deviceId}" data-peer="${peer.deviceId}"`,
    avatar({
      name: labelOf(peer),
      color: colorOf(peer.deviceId),
      avatar: findChat(peer.deviceId)?.avatar ?? null,
    }),
    labelOf(peer),
    t('fmr.peerCode', { code: peer.fpShort }),
  );

const shareRow = ({ id, label, kind }: RemoteShare): Html => {
  const isTemplates = kind === 'templates';
  return placeRow(
    html`data-key="${id}" data-share="${id}"`,
    html`<span class="slip-icon">${icon(isTemplates ? 'library' : 'folder')}</span>`,
    label,
    t(isTemplates ? 'fmr.kindTemplates' : 'fmr.kindFolder'),
  );
};

const openFolder = ({ label, kind }: RemoteShare): Html => html`
  <nav class="remote-crumbs">${[label, ...place.path].map(
    (name, i) => html`
      ${i > 0 && icon('chevron-right', 14)}
      <button class="ellipsis" data-names="${i}" title="${name}" ${i === place.path.length && html`disabled aria-current="location"`}>${name}</button>`,
  )}</nav>
  ${searchWell('remoteSearch', t('fmr.searchPlaceholder'), { value: folder.query, look: 'files-search' })}
  <p class="meta remote-status" role="status">${statusText()}</p>
  <div class="file-list" id="remoteList" role="listbox" tabindex="0" aria-label="${t('fmr.title')}"></div>
  ${kind === 'templates' && html`<p class="meta remote-kinds">${t('fm.tpl.downloaded')}</p>`}
  ${folder.visible.length > 0 && html`<p class="meta remote-kinds">${onlyDocuments()}</p>`}`;

function statusText(): Html | string {
  const { entries, visible, query, isLoading, refusal, next, truncated, hidden, doubt } = folder;
  if (refusal) return '';
  if (isLoading) return html`<span class="spinner"></span>${t('fmr.loading')}`;
  const n = fmtCount(visible.length);
  const below = query ? foldersHere() : 0;
  return [
    query ? t('fmr.status.filtered', { n, total: fmtCount(entries.length) }) : t('fmr.status.count', { n }),
    below > 0 && t('fmr.status.below', { n: fmtCount(below) }),
    next && t('fmr.status.more'),
    truncated && t('fmr.status.truncated'),
    hidden > 0 && t('fmr.status.hidden', { n: hidden }),
    doubt && t('fmr.maybeOld', { why: refusalText(doubt, labelOf(place.peer!)) }),
  ]
    .filter(Boolean)
    .join(' · ');
}
