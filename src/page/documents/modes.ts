/** Whose documents are shown, and whether the search looks at their names or into them. */
import { modeChanged } from '../shell/modes.ts';
import { html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { append, element, render } from '../ui/render.ts';
import { asTab } from '../ui/tabs.ts';
import { t } from '../ui/texts.ts';
import { isShown } from './draw.ts';
import { listing, listingChanged } from './listing.ts';
import { mayDropEdits } from './pane/edits.ts';
import { leaveFile } from './pane/pane.ts';
import { panels, panelsChanged } from './panels.ts';
import './modes.css';

const modes = { isRemote: false, isInContent: false };

export function setUpModes() {
  // Colleagues' documents stand beside the own ones, which stay as they are meanwhile.
  append(element('sidebar'), html`<div class="region" id="colleaguesColumn"></div>`);
  append(element('main'), html`<section class="region" id="colleaguesView"></section>`);
  append(
    element('filesSearch').parentElement!,
    html`<button class="search-mode" id="filesInContent" title="${t('fm.idx.modeTitle')}" hidden>${t('fm.idx.mode')}</button>`,
  );
  on(element('filesModes'), 'click', { '[data-remote]': () => showColleagues(true) });
  on(element('filesInContent').parentElement!, 'click', {
    '#filesInContent': () => searchContent(!modes.isInContent),
  });
  listingChanged.on(() => modes.isInContent && panels.content!.search(listing.query));
  panelsChanged.on(draw);
  modeChanged.on(applyMode);
  draw();
}

/** The bar stands above both lists, so the colleagues' one draws it as well. */
export const modeBar = (isRemote: boolean) => html`
  <div class="tabs" role="tablist" aria-label="${t('fm.title')}">
    ${[false, true].map(remote => {
      const text = t(remote ? 'fmr.mode.remote' : 'fmr.mode.local');
      return html`<button ${asTab(remote === isRemote)} data-text="${text}"
        ${remote ? html`data-remote` : html`data-own`}>${text}</button>`;
    })}
  </div>`;

function draw() {
  render(element('filesModes'), html`${panels.colleagues && modeBar(false)}`);
  element('filesInContent').hidden = !panels.content;
}

/** Whoever adds the colleagues' documents leads back with `showColleagues(false)`. */
export async function showColleagues(isRemote: boolean) {
  if (isRemote === modes.isRemote) return;
  if (isRemote) {
    if (!panels.colleagues || !(await mayDropEdits())) return;
    leaveFile();
  }
  modes.isRemote = isRemote;
  applyMode();
}

/** Colleagues are asked for nothing while nobody looks. */
function applyMode() {
  element('app').toggleAttribute('data-colleagues', modes.isRemote);
  if (modes.isRemote && isShown())
    panels.colleagues!.show(element('colleaguesColumn'), element('colleaguesView'));
  else panels.colleagues?.hide();
}

/** What is searched for stays the same. */
export function searchContent(isOn: boolean) {
  if (isOn === modes.isInContent) return;
  modes.isInContent = isOn;
  const field = element('filesSearch') as HTMLInputElement;
  field.placeholder = t(isOn ? 'fm.idx.placeholder' : 'fm.searchPlaceholder');
  field.ariaLabel = field.placeholder;
  element('filesInContent').ariaPressed = String(isOn);
  element('filesColumn').toggleAttribute('data-in-content', isOn);
  element('filesFound').hidden = !isOn;
  if (isOn) panels.content!.show(element('filesFound'));
  listingChanged();
  field.focus({ preventScroll: true });
}

export const isInContent = () => modes.isInContent;

/** A document is to be shown in the list of the own ones. */
export async function showOwnList() {
  await showColleagues(false);
  searchContent(false);
}
