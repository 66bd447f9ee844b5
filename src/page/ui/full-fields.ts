import { fmtCount } from './format.ts';
import { whenQuiet } from './on.ts';
import { t } from './texts.ts';
import { appToast } from './toast.ts';

/** A field takes only as much as it holds, and the browser says nothing of the rest of what was typed or pasted. */
export function setUpFullFields() {
  const tell = whenQuiet((n: number) => appToast(t('field.full', { n: fmtCount(n) })), 100);
  document.addEventListener('beforeinput', ({ target, data, isComposing }) => {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
    const { maxLength, value, selectionStart, selectionEnd } = target;
    if (maxLength < 0 || !data || isComposing) return;
    if (value.length - (selectionEnd! - selectionStart!) + data.length > maxLength) tell(maxLength);
  });
}
