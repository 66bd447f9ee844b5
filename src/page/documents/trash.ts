/** The one way in which documents leave the library: into the system's bin. */
import type { FmFailure, FmFile } from '../../shared/bridge/library.ts';
import { DAY_MS } from '../../shared/units.ts';
import { API } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { fmtBytes, fmtCount } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { refusalText } from '../viewer/refusals.ts';
import { done } from './answers.ts';
import { equalFiles, keepLastCopies } from './cleanup/candidates.ts';
import { firstNames } from './facts.ts';
import { changeFiles, library } from './library.ts';
import { isMarked, loadMarks } from './marks.ts';
import { opened } from './opened.ts';
import { closeFile } from './pane/pane.ts';

/** The back end takes no more in one request. */
const AT_ONCE = 5000;

/** Asks first, and leaves one copy of each document. Answers how many were moved. */
export async function trashFiles(wanted: readonly FmFile[]): Promise<number> {
  const files = keepLastCopies(wanted, equalFiles(library.duplicates, library.files), isMarked);
  const isOneKept = files.length < wanted.length;
  if (!files.length) {
    if (isOneKept) appToast(t('fm.clean.keepOne'));
    return 0;
  }
  if (!(await isSure(files, isOneKept))) return 0;
  const moved = new Set<string>();
  const failed: Partial<FmFailure>[] = [];
  for (let at = 0; at < files.length; at += AT_ONCE) {
    const answer = await done(API.fm.trash(files.slice(at, at + AT_ONCE).map(({ path }) => path)));
    if (!answer) break;
    for (const path of answer.done) moved.add(path);
    failed.push(...answer.failed);
  }
  const gone = files.filter(({ path }) => moved.has(path)).map(({ id }) => id);
  if (opened.file && gone.includes(opened.file.id)) closeFile();
  changeFiles({ gone });
  if (failed.some(({ message }) => message === 'lastCopy')) appToast(t('fm.clean.keptLast'));
  else if (failed.length)
    appToast(`${t('fm.trashFail', { n: fmtCount(failed.length) })}. ${refusalText(failed[0])}`);
  else if (moved.size) appToast(t('fm.trashDone', { n: fmtCount(moved.size) }));
  if (moved.size) await loadMarks(); // theirs are gone with them
  return moved.size;
}

function isSure(files: readonly FmFile[], isOneKept: boolean): Promise<boolean> {
  const isOne = files.length === 1;
  const size = fmtBytes(files.reduce((sum, file) => sum + file.size, 0));
  const isRecent = files.some(({ mtimeMs }) => Date.now() - mtimeMs < DAY_MS);
  const lines = [
    !isOne && firstNames(files),
    t('fm.confirm.trashHint'),
    !isOne && t('fm.clean.willFree', { size }),
    isOneKept && t('fm.clean.keepOneNote'),
    isRecent && t('fm.confirm.recent'),
  ];
  return confirmModal({
    title: isOne
      ? t('fm.confirm.trashOne', { name: files[0]!.name })
      : t('fm.confirm.trashMany', { n: fmtCount(files.length) }),
    desc: lines.filter(Boolean).join('\n'),
    act: t('fm.action.trash'),
  });
}
