import { html } from './html.ts';
import { render } from './render.ts';

const SHOWN_MS = 3200;

/** Says something in passing, above the bottom edge; a newer toast lies over an older one. */
export function appToast(message: string) {
  const toast = document.createElement('div');
  toast.className = 'toast';
  render(toast, html`${message}`);
  document.getElementById('toasts')!.append(toast);
  setTimeout(() => toast.remove(), SHOWN_MS);
}
