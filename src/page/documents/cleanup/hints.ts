/** The line in the list's column that tells what could be cleaned up, and leads there. */

import { MIB } from '../../../shared/units.ts';
import { fmtBytes, fmtCount } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { element, render } from '../../ui/render.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { drawWith } from '../draw.ts';
import { summary, summaryChanged } from '../overview/summary.ts';
import { CLEAN_ICONS, type CleanTab, cleaning, cleaningChanged, USUAL_THRESHOLDS } from './cleaning.ts';
import { openCleanup } from './screen.ts';
import './hints.css';

let isOpen = false;
/**
 * What has a line here. The documents below don't move while the pointer is on its way to them: no line comes, and one that
 * has nothing to say any more leaves its room.
 */
let tabs = summary.tabs;
const pointerLeft = signal();

export function setUpHints() {
  on(element('filesHints'), 'click', {
    '[data-tab]': button => openCleanup(button.dataset.tab as CleanTab),
    '.hints-head': () => {
      isOpen = !isOpen;
      draw();
    },
  });
  element('filesColumn').addEventListener('pointerleave', () => pointerLeft());
  drawWith(draw, summaryChanged, cleaningChanged, pointerLeft);
}

function draw() {
  const { counts, spare } = summary;
  if (!element('filesColumn').matches(':hover')) tabs = summary.tabs;
  const { big, recv } = USUAL_THRESHOLDS;
  const n = tabs.filter(tab => counts[tab]).length;
  const texts: Record<CleanTab, () => string> = {
    dups: () => t('fm.insights.dups', { n: fmtCount(counts.dups), size: fmtBytes(spare) }),
    big: () => t('fm.insights.big', { n: fmtCount(counts.big), size: fmtBytes(big * MIB) }),
    old: () => t('fm.insights.old', { n: fmtCount(counts.old) }),
    recv: () => t('fm.insights.recv', { n: fmtCount(counts.recv), days: recv }),
  };
  render(
    element('filesHints'),
    html`${
      tabs.length > 0 &&
      html`
      <button class="hints-head ${!n && 'over'}" aria-expanded="${String(isOpen)}" ${cleaning.tab && html`aria-current="true"`}>
        ${icon('sparkles', 16)}<span>${t('fm.insights.summary', { n })}</span>${icon('chevron-down', 16)}</button>
      ${
        isOpen &&
        tabs.map(
          tab => html`
          <div class="hint ${!counts[tab] && 'over'}" ${tab === cleaning.tab && html`aria-current="true"`}>
            ${icon(CLEAN_ICONS[tab], 16)}<span>${texts[tab]()}</span>
            <button class="button text small" data-tab="${tab}">${t('fm.insights.review')}</button>
          </div>`,
        )
      }`
    }`,
  );
}
