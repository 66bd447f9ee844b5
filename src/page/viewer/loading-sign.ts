import { type Html, html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';

/** Appears only where opening takes a while. */
export const loadingSign = (text = t('fm.viewer.loading')): Html => html`
  <div class="fv-loading" role="status"><span class="spinner"></span>${text}</div>`;
