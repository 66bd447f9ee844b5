/** The one way in which documents leave the library: into the system's bin. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { API } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { done } from './answers.ts';
import { changeFiles } from './library.ts';
import { loadMarks } from './marks.ts';

/** The back end takes no more in one request. */
const AT_ONCE = 5000;

/** Asks first. Answers how many documents were moved. */
export async function trashFiles(files: readonly FmFile[]): Promise<number> {
  const [first] = files;
  if (!first) return 0;
  const title =
    files.length === 1
      ? t('fm.confirm.trashOne', { name: first.name })
      : t('fm.confirm.trashMany', { n: files.length });
  if (!(await confirmModal({ title, desc: t('fm.confirm.trashHint') }))) return 0;
  const moved = new Set<string>();
  let failed = 0;
  for (let at = 0; at < files.length; at += AT_ONCE) {
    const answer = await done(API.fm.trash(files.slice(at, at + AT_ONCE).map(({ path }) => path)));
    if (!answer) break;
    for (const path of answer.done) moved.add(path);
    failed += answer.failed.length;
  }
  changeFiles({ gone: files.filter(({ path }) => moved.has(path)).map(({ id }) => id) });
  if (failed) appToast(t('fm.trashFail', { n: failed }));
  else if (moved.size) appToast(t('fm.trashDone', { n: moved.size }));
  if (moved.size) await loadMarks();
  return moved.size;
}
