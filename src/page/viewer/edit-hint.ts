import { t } from '../ui/texts.ts';
import { isWritten } from '../ui/typed.ts';
import { canEdit } from './formats.ts';
import type { Frame } from './frame.ts';

/**
 * Cells look alike when they are only read, and whoever fills them in would look up too late: they hear how to change them.
 * So does whoever fills in a form's fields, which stay as they are. Answers how to take the hint back.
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
    const isInCells = target.matches('.xr-edit, .fv-gedit');
    if (!isInCells || frame.editing || hint?.isConnected || !canEdit(frame.file)) return;
    if (api.writeBinary) hint = frame.ctx.notice('info', editHint?.() ?? t('fm.edit.pressEdit'));
    else if (editElsewhere) hint = frame.ctx.notice('info', editElsewhere.hint, 0, [editElsewhere]);
  });
  return () => hint?.remove();
}

const isTypingKey = (event: KeyboardEvent) =>
  isWritten(event) ||
  (['F2', 'Delete'].includes(event.key) && !event.shiftKey) ||
  ((event.ctrlKey || event.metaKey) && /^[vx]$/i.test(event.key));
