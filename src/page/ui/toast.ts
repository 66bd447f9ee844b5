import { html } from './html.ts';
import { render } from './render.ts';
import { t } from './texts.ts';
import { pageZoom } from './zoom.ts';

const SHOWN_MS = 3200;
const GAP = 12;

/** Says something in passing, above the bottom edge; a newer toast lies over an older one. */
export function appToast(message: string) {
  const toast = document.createElement('div');
  toast.className = 'toast';
  render(toast, html`${message}`);
  document.getElementById('toasts')!.append(toast);
  leaveFieldsFree(toast);
  setTimeout(() => toast.remove(), SHOWN_MS);
}

/** Whoever has written something there writes on in a moment. Fields that fill the window can't be left free. */
function leaveFieldsFree(toast: HTMLElement) {
  const own = toast.getBoundingClientRect();
  const { clientHeight } = document.documentElement;
  const tops = [...document.querySelectorAll('input, textarea, [contenteditable]')]
    .map(field => field.getBoundingClientRect())
    .filter(({ left, right, top, bottom }) => {
      const isBelow = left < own.right && right > own.left && top < own.bottom && bottom > own.top;
      return isBelow && top > clientHeight / 2;
    })
    .map(({ top }) => top);
  if (tops.length) toast.style.bottom = `${(clientHeight - Math.min(...tops)) / pageZoom() + GAP}px`;
}

/** Where the demo has nothing to show for what was pressed. */
export const tellDemo = () => appToast(t('app.notInDemo'));
