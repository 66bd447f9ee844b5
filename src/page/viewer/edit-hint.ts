import { t } from '../ui/texts.ts';
import { isWritten } from '../ui/typed.ts';
import { canEdit } from './formats.ts';
import type { Frame } from './frame.ts';

/**
 * Cells look alike when they are only read, and whoever fills them in would look up too late: they hear how to change them.
 * Answers how to take the hint back.
 */
export function hintAtEditing(frame: Frame): () => void {
  const { api, editHint, editElsewhere } = frame.options;
  let hint: HTMLElement | undefined;
  frame.root.addEventListener('keydown', event => {
    const isInCells = (event.target as Element).matches('.xr-edit, .fv-gedit');
    if (!isInCells || !isTypingKey(event) || frame.editing || hint?.isConnected || !canEdit(frame.file))
      return;
    if (api.writeBinary) hint = frame.ctx.notice('info', editHint?.() ?? t('fm.edit.pressEdit'));
    else if (editElsewhere) hint = frame.ctx.notice('info', editElsewhere.hint, 0, [editElsewhere]);
  });
  return () => hint?.remove();
}

const isTypingKey = (event: KeyboardEvent) =>
  isWritten(event) ||
  (['F2', 'Delete'].includes(event.key) && !event.shiftKey) ||
  ((event.ctrlKey || event.metaKey) && /^[vx]$/i.test(event.key));
