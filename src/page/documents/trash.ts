/** The one way in which documents leave the library: into the system's bin. */
import type { FmFailure, FmFile } from '../../shared/bridge/library.ts';
import { runsOf } from '../../shared/runs.ts';
import { DAY_MS } from '../../shared/units.ts';
import { API } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { fmtBytes, fmtCount } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { refusalText } from '../viewer/refusals.ts';
import { done } from './answers.ts';
import { equalFiles, keepLastCopies } from './cleanup/candidates.ts';
import { namedApart } from './facts.ts';
import { changeFiles, library } from './library.ts';
import { isMarked, loadMarks } from './marks.ts';
import { opened } from './opened.ts';
import { isSent } from './origin.ts';
import { hasEdits } from './pane/edits.ts';
import { closeFile } from './pane/pane.ts';

/** Each takes the system a moment; the list shows how far it has got. */
const AT_ONCE = 50;
/** The ids of those on their way: whoever presses again means no others. */
const leaving = new Set<string>();

/** Asks first, and leaves one copy of each document. */
export async function trashFiles(chosen: readonly FmFile[]) {
  const wanted = chosen.filter(({ id }) => !leaving.has(id));
  const files = keepLastCopies(wanted, equalFiles(library.duplicates, library.files), isMarked);
  const isOneKept = files.length < wanted.length;
  if (isOneKept && !files.length) appToast(t('fm.clean.keepOne'));
  if (!files.length || !(await isSure(files, isOneKept))) return;
  for (const { id } of files) leaving.add(id);
  const { moved, failed } = await moveAll(files);
  for (const { id } of files) leaving.delete(id);
  if (failed.some(({ message }) => message === 'lastCopy')) appToast(t('fm.clean.keptLast'));
  else if (failed.length)
    appToast(`${t('fm.trashFail', { n: fmtCount(failed.length) })}: ${refusalText(failed[0])}`);
  else if (moved) appToast(t('fm.trashDone', { n: fmtCount(moved) }));
  if (moved) await loadMarks(); // theirs are gone with them
}

async function moveAll(files: readonly FmFile[]) {
  let moved = 0;
  const failed: Partial<FmFailure>[] = [];
  for (const some of runsOf(files, AT_ONCE)) {
    const answer = await done(API.fm.trash(some.map(({ path }) => path)));
    if (!answer) break;
    const paths = new Set(answer.done);
    const gone = some.filter(({ path }) => paths.has(path)).map(({ id }) => id);
    if (opened.file && gone.includes(opened.file.id)) closeFile();
    changeFiles({ gone });
    moved += gone.length;
    failed.push(...answer.failed);
  }
  return { moved, failed };
}

function isSure(files: readonly FmFile[], isOneKept: boolean): Promise<boolean> {
  const isOne = files.length === 1;
  const size = fmtBytes(files.reduce((sum, file) => sum + file.size, 0));
  const isRecent = files.some(({ mtimeMs }) => Date.now() - mtimeMs < DAY_MS);
  const named = namedApart(files);
  const marked = files.filter(isMarked);
  const names = namedApart(marked, ', ');
  const lines = [
    named !== files[0]!.name && named,
    t('fm.confirm.trashHint'),
    files.some(isSent) && t('fm.confirm.sent'),
    hasEdits() && files.some(({ id }) => id === opened.file?.id) && t('fm.confirm.unsaved'),
    marked.length && t('fm.confirm.marksLost'),
    marked.length && !isOne && t('fm.confirm.marked', { n: fmtCount(marked.length), names }),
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
