/** Whether the window is on the screen: it may be minimised, or closed while the program goes on. */
import { API } from '../state.ts';
import { signal } from '../ui/signal.ts';

let isShown = true;
export const isWindowShown = (): boolean => isShown && !document.hidden;
/** It has come to the screen or left it, or has got the focus. */
export const windowChanged = signal();

export function setUpWindow() {
  document.addEventListener('visibilitychange', () => windowChanged());
  window.addEventListener('focus', () => windowChanged());
  // Where a hidden page runs on for its calls, the document counts as visible all the time.
  API.onWindowShown(shown => {
    isShown = shown;
    windowChanged();
  });
}
