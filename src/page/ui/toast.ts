import { html } from './html.ts';
import { render } from './render.ts';
import { t } from './texts.ts';

const SHOWN_MS = 3200;

/** Says something in passing, above the bottom edge; a newer toast lies over an older one. */
export function appToast(message: string) {
  const toast = document.createElement('div');
  toast.className = 'toast';
  render(toast, html`${message}`);
  document.getElementById('toasts')!.append(toast);
  setTimeout(() => toast.remove(), SHOWN_MS);
}

/** Where the demo has nothing to show for what was pressed. */
export const tellDemo = () => appToast(t('app.notInDemo'));
