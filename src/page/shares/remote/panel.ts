/** Colleagues' cabinets, in the Documents screen. Colleagues are asked for nothing while nobody looks. */
import type { Panels } from '../../documents/panels.ts';
import { watchAim } from '../../ui/rows.ts';
import { openSharing } from '../own/dialog.ts';
import { setUpColumn } from './column.ts';
import { followDownloads } from './downloads.ts';
import { setUpPane } from './pane.ts';
import { enter, leave, lookAgain, place, shareLeft } from './place.ts';
import { closePreview, followPreviews, pausePreview, renewPreview, resumePreview } from './preview.ts';
import { readOwnCode } from './refusals.ts';
import { setUpTray } from './tray.ts';
import './remote.css';

let isSetUp = false;

function setUp(column: HTMLElement, view: HTMLElement) {
  isSetUp = true;
  setUpPane(view);
  setUpTray(column);
  setUpColumn(column);
  shareLeft.on(closePreview);
  followPreviews();
  void followDownloads();
  void readOwnCode();
  // A click that brings the window to the front is for the row that stands there.
  const isAimedAt = watchAim(column, lookAgain);
  addEventListener('focus', () => isAimedAt() || lookAgain());
  addEventListener('focus', renewPreview);
}

/** Whoever changes by the keyboard to these documents, or back to the own ones, stays on the tabs. Each list has its own. */
function keepFocus() {
  if (document.activeElement?.role !== 'tab') return;
  requestAnimationFrame(() => {
    const tabs = document.querySelectorAll<HTMLElement>('.files-modes [aria-selected="true"]');
    for (const tab of tabs) tab.focus(); // a hidden one doesn't take it
  });
}

export const colleagues: Panels['colleagues'] = {
  show(column, view) {
    if (place.isShown) return;
    if (!isSetUp) setUp(column, view);
    enter();
    resumePreview();
    keepFocus();
  },
  hide() {
    if (!place.isShown) return;
    leave();
    pausePreview();
    keepFocus();
  },
  openSharing,
};
