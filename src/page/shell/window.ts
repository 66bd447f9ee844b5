/** Whether the window is on the screen: it may be minimised, or closed while the program goes on. */
import { API, quietly } from '../state.ts';
import { signal } from '../ui/signal.ts';

let isShown = true;
export const isWindowShown = (): boolean => isShown && !document.hidden;
/** A call has brought it to the front, and its user may be away. */
let isUnused = false;
/**
 * Whether its user has it before them. It may lie behind another window, which Electron doesn't tell: without the focus
 * a notice tells of each message.
 */
export const isWindowAttended = (): boolean => isWindowShown() && document.hasFocus() && !isUnused;
/** It has come to the screen or left it, has got the focus, or is used again. */
export const windowChanged = signal();

export function setUpWindow() {
  document.addEventListener('visibilitychange', () => windowChanged());
  window.addEventListener('focus', () => windowChanged());
  // Where a hidden page runs on for its calls, the document counts as visible all the time.
  API.onWindowShown(shown => {
    isShown = shown;
    windowChanged();
  });
  watchUse();
}

function watchUse() {
  /** A window that comes up below a pointer at rest hears of it as of a move. */
  let restsAt = '';
  API.onWindowUnused(unused => {
    isUnused = unused;
    restsAt = '';
    windowChanged();
  });
  function use() {
    if (!isUnused) return;
    isUnused = false;
    void quietly(API.useWindow());
    windowChanged();
  }
  for (const deed of ['pointerdown', 'keydown', 'wheel'])
    addEventListener(deed, use, { capture: true, passive: true });
  addEventListener('pointermove', ({ screenX, screenY }) => {
    if (!isUnused) return;
    const place = `${screenX} ${screenY}`;
    restsAt ||= place;
    if (place !== restsAt) use();
  });
}
