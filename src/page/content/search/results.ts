/** What was found inside documents, in the place of their list. */
import type { DocIndexStatus, DocSearchHit } from '../../../shared/bridge/content.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import { drawWith } from '../../documents/draw.ts';
import { findFile } from '../../documents/library.ts';
import { opened, openedChanged } from '../../documents/opened.ts';
import { openFile } from '../../documents/pane/pane.ts';
import type { Panels } from '../../documents/panels.ts';
import { isDemo } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { type Html, html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { locLabel } from '../locations.ts';
import { byDocument, snippetView } from './hits.ts';
import { found, foundChanged, isLongEnough, search } from './search.ts';
import { openIndexSettings } from './settings.ts';
import { docIndex, extentText, loadStatus, noteOn, privacyNote, statusChanged } from './status.ts';
import './results.css';

/**
 * The element shown last. `draw` does nothing until there is one.
 */
let area: HTMLElement | null = null;

export const contentSearch: Panels['content'] = {
  async show(element) {
    // `show` can come again with the same element; listening twice would open a hit twice for one
    // click.
    if (element !== area) listenIn(element);
    area = element;
    draw();
    await loadStatus();
    search(found.query); // it may have been asked before it was known whether there is an index
  },
  search,
  openSettings: openIndexSettings,
  privacyNote,
};

/**
 * The opened document counts too, because `documentView` marks it with `aria-current`.
 */
export const followResults = () => drawWith(draw, foundChanged, statusChanged, openedChanged);

/**
 * `data-hit` is a position in `found.result.results`, not in the grouped list on the screen.
 */
const listenIn = (element: HTMLElement) =>
  on(element, 'click', {
    '#indexSetUp': openIndexSettings,
    '[data-hit]': ({ dataset }) => openHit(found.result!.results[Number(dataset.hit)]!),
  });

/**
 * The hit carries a path, which may no longer lead to a file; then the user is told and nothing
 * opens.
 */
async function openHit({ path, loc }: DocSearchHit) {
  const file = await findFile(path);
  if (!file) return appToast(t('fm.idx.res.notFound'));
  await openFile(file, { place: loc });
  // `locLabel` is empty for a text without places, and then no message appears.
  const place = locLabel(loc);
  // The user may have stayed with the edits of another document.
  if (place && opened.file?.id === file.id && !opened.failed) appToast(`${file.name} · ${place}`);
}

/** What is shown from its top. */
let shown: typeof found.result = null;

function draw() {
  // A hidden area is skipped; `show` draws it afresh.
  if (!area || area.hidden) return;
  render(area, content());
  // Compared as objects: a redraw for a new status or another opened document keeps the scroll
  // position, while a new result starts from its top. `shown` may be updated only after this
  // comparison.
  if (found.result !== shown) area.scrollTop = 0;
  shown = found.result;
}

function content(): Html {
  const { status } = docIndex;
  // Undefined means that the status isn't known yet. Drawing nothing keeps the offer to set up the
  // index from flashing up where there is one already.
  if (status === undefined) return html``;
  if (!status?.enabled)
    return emptyState({
      icon: 'database',
      text: t('fm.idx.res.off'),
      button: html`<button class="button solid" id="indexSetUp">${t('fm.idx.res.setup')}</button>`,
    });
  // Without a note the paragraph stays in place, hidden.
  const note = noteOn(status, found.result);
  return html`
    <p class="found-note ${(status.paused || status.limitHit) && 'warn'}" role="status" ${!note && 'hidden'}>${note}</p>
    ${isLongEnough() ? results() : hint(status)}`;
}

const hint = (status: DocIndexStatus): Html => html`
  <div class="found-hint">
    <p>${t(status.files ? 'fm.idx.res.hint' : 'fm.idx.res.empty')}</p>
    <p class="meta">${extentText(status)}</p>
    ${isDemo && html`<p class="meta">${t('fm.idx.demo')}</p>`}
  </div>`;

/**
 * Earlier results stay visible while the next search runs, with a spinner beside the count. "None"
 * is said only when no search is under way.
 */
function results(): Html {
  const { result, isSearching } = found;
  const searching = html`<span class="spinner"></span>${t('fm.idx.res.searching')}`;
  const documents = byDocument(result?.results ?? []);
  if (!documents.length)
    return isSearching
      ? html`<p class="meta found-count" role="status">${searching}</p>`
      : emptyState({ icon: 'search', text: t('fm.idx.res.none') });
  // Documents are counted, not passages: three hits in two documents give 2.
  return html`
    <p class="meta found-count" role="status">${t('fm.idx.res.count', { n: documents.length })}${isSearching && html` · ${searching}`}</p>
    ${documents.map(documentView)}`;
}

function documentView(hits: DocSearchHit[]): Html {
  // The cast relies on groups having at least one hit, as `byDocument` opens a group only for a
  // hit.
  const [{ fileId, name }] = hits as [DocSearchHit];
  // Grouping changes the order, so the position is looked up by object. For hits b1, a1, b2 the
  // second passage of b gets 2, not 1.
  const indexOf = (hit: DocSearchHit) => found.result!.results.indexOf(hit);
  // The heading opens the first hit of its group, the passages open their own.
  return html`
    <section class="found-document" data-key="${fileId}" aria-label="${name}" ${opened.file?.id === fileId && html`aria-current="true"`}>
      <h3 data-hit="${indexOf(hits[0]!)}" title="${name}">${fileBadge(categoryOf(name) ?? 'text')}<span class="ellipsis">${name}</span></h3>
      ${hits.map(hit => {
        const place = locLabel(hit.loc);
        return html`<button class="found-passage" data-hit="${indexOf(hit)}" title="${place ? `${name} · ${place}` : name}">
          ${place && html`<span class="found-place">${place}</span>`}${snippetView(hit.snippet, hit.hl)}</button>`;
      })}
    </section>`;
}
