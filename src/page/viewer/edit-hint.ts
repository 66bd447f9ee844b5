import { t } from '../ui/texts.ts';
import { isWritten } from '../ui/typed.ts';
import { canEdit } from './formats.ts';
import type { Frame } from './frame.ts';

/**
 * What is only read looks like what can be written, and whoever types would look up too late: they hear how to change it. So
 * does whoever fills in a form's fields, which stay as they are. Answers how to take the hint back.
 */
export function hintAtEditing(frame: Frame): () => void {
  const { api, editHint, editElsewhere } = frame.options;
  let hint: HTMLElement | undefined;
  frame.root.addEventListener('keydown', event => {
    const target = event.target as Element;
    if (!isTypingKey(event)) return;
    if (target.matches('.fv-dx-c')) {
      event.preventDefault(); // a blank would turn the page
      frame.ctx.refuseEditing(t('fm.edit.stays'));
    }
    const isInText = !target.matches('.xr-edit, .fv-gedit');
    // There, a blank turns the page, and other keys are for the whole file.
    if (isInText && (!frame.ctx.body.contains(target) || /^(?: |F2|Delete)$/.test(event.key))) return;
    const isOnlyRead = !canEdit(frame.file); // as the forms of a PDF
    if (isOnlyRead && isWritten(event) && /^[\p{L}\p{N}]$/u.test(event.key))
      frame.ctx.refuseEditing(t('fm.edit.stays'));
    if (isOnlyRead || !frame.view || frame.view.readOnly || frame.editing || hint?.isConnected) return;
    if (api.writeBinary) hint = frame.ctx.notice('info', editHint?.() ?? t('fm.edit.pressEdit'));
    else if (editElsewhere) hint = frame.ctx.notice('info', editElsewhere.hint, 0, [editElsewhere]);
  });
  return () => hint?.remove();
}

const isTypingKey = (event: KeyboardEvent) =>
  isWritten(event) ||
  (['F2', 'Delete'].includes(event.key) && !event.shiftKey) ||
  ((event.ctrlKey || event.metaKey) && /^[vx]$/i.test(event.key));
