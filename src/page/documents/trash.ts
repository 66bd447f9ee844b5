/** The one way in which documents leave the library: into the system's bin. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { API } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { done } from './answers.ts';
import { changeFiles } from './library.ts';
import { loadMarks } from './marks.ts';

/** Asks first. Answers how many documents were moved. */
export async function trashFiles(files: readonly FmFile[]): Promise<number> {
  const [first] = files;
  if (!first) return 0;
  const title =
    files.length === 1
      ? t('fm.confirm.trashOne', { name: first.name })
      : t('fm.confirm.trashMany', { n: files.length });
  if (!(await confirmModal({ title, desc: t('fm.confirm.trashHint') }))) return 0;
  const answer = await done(API.fm.trash(files.map(({ path }) => path)));
  if (!answer) return 0;
  const moved = new Set(answer.done);
  changeFiles({ gone: files.filter(({ path }) => moved.has(path)).map(({ id }) => id) });
  appToast(
    answer.failed.length
      ? t('fm.trashFail', { n: answer.failed.length })
      : t('fm.trashDone', { n: moved.size }),
  );
  if (moved.size) await loadMarks();
  return moved.size;
}
