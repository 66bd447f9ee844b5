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
  leaveFree(toast, document.activeElement);
  setTimeout(() => toast.remove(), SHOWN_MS);
}

/** What is being typed stays in sight. */
function leaveFree(toast: HTMLElement, field: Element | null) {
  if (!field?.matches('input, textarea, [contenteditable]')) return;
  const [own, typed] = [toast, field].map(one => one.getBoundingClientRect()) as [DOMRect, DOMRect];
  const isApart =
    own.right < typed.left || own.left > typed.right || own.top > typed.bottom || own.bottom < typed.top;
  if (!isApart)
    toast.style.bottom = `${(document.documentElement.clientHeight - typed.top) / pageZoom() + GAP}px`;
}

/** Where the demo has nothing to show for what was pressed. */
export const tellDemo = () => appToast(t('app.notInDemo'));
