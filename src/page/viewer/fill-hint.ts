import { hasVariables } from '../../shared/office/template.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import type { Frame } from './frame.ts';

/**
 * Whoever gets a form with places such as "{{ngay}}" would write around them, and send some back. Answers what to tell each
 * content of the file, as it is read or written.
 */
export function hintAtFilling(frame: Frame): (content: Uint8Array) => Promise<void> {
  const { fillIn } = frame.options;
  let hint: HTMLElement | undefined;
  return async content => {
    if (!fillIn || !['docx', 'xlsx'].includes(frame.ext)) return;
    const { ctx } = frame;
    const isForm = await hasVariables(content).catch(() => false); // the view says what is wrong with it
    if (ctx.stale() || (isForm && hint?.isConnected)) return;
    if (!isForm) return hint?.remove();
    hint = frame.banners.post(
      'info',
      'status',
      html`${icon('info', 16)}<span class="fv-banner-text">${t('fm.tpl.unfilled')}</span>
        <button class="button small">${t('fm.tpl.fillIn')}</button>`,
    );
    hint.querySelector('button')!.addEventListener('click', fillIn);
  };
}
