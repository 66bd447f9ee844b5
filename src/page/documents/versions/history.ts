/** Older versions of the open document, which stand in its place one at a time and can be brought back. */
import type { FmFile, FmVersion } from '../../../shared/bridge/library.ts';
import { API } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { stampOf } from '../../ui/format.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { refusalText } from '../../viewer/refusals.ts';
import { FileViewer } from '../../viewer/viewer.ts';
import { touchRecent } from '../marks.ts';
import { opened, openedChanged } from '../opened.ts';
import { discardEdits } from '../pane/edits.ts';
import { look } from '../pane/gone.ts';
import { showFile } from '../pane/pane.ts';

const CLOSED = {
  /** The document whose versions are listed; null while the history is closed. */
  file: null as FmFile | null,
  /** Newest first; null until they are there. */
  versions: null as readonly FmVersion[] | null,
  /** Why there is no list. */
  error: '',
  /** The version that is shown; null for the document itself. */
  picked: null as FmVersion | null,
  /** How a text is shown; it stays so for the next one. */
  mode: 'diff' as 'diff' | 'text',
  /** What the file was last changed at when the list was made: it's replaced only if that is still so. */
  mtimeMs: 0,
};
export const history = { ...CLOSED };
/** To be called after any change of `history`. */
export const historyChanged = signal();

/** Whatever is saved in place leaves a version behind. */
export const hasVersions = (file: FmFile): boolean => FileViewer.canEdit(file) && !FileViewer.editAs(file);

function change(next: Partial<typeof history>) {
  Object.assign(history, next);
  historyChanged();
}

// Another document has no use for these versions, and one that was read anew has more.
openedChanged.on(() => history.file && change(CLOSED));

export async function toggleHistory() {
  if (history.file) return closeHistory();
  const { file } = opened;
  if (!file || !(await discardEdits({ question: t('fm.hist.dirtyConfirm') }))) return;
  change({ ...CLOSED, file });
  await loadVersions(file);
}

async function loadVersions(file: FmFile) {
  const answer = await answered(API.fm.listVersions(file.path));
  if (history.file !== file) return;
  if (answer.ok) change({ versions: answer.versions, error: '', mtimeMs: answer.current.mtimeMs });
  else change({ versions: [], error: refusalText(answer) });
}

/** Shows the document itself again. */
export async function closeHistory() {
  const { picked } = history;
  change(CLOSED);
  if (picked && opened.file) await showFile(opened.file);
}

/** Never writes over a change that the user hasn't seen: the answer is "outdated" then, and the list is new. */
export async function restoreVersion(): Promise<'outdated' | undefined> {
  const { file, picked } = history;
  if (!file || !picked) return;
  const sure = await confirmModal({
    title: t('fm.hist.restoreConfirm', { time: stampOf(picked.ts) }),
    desc: t('fm.hist.restoreHint'),
    act: t('fm.hist.restore'),
  });
  if (!sure || history.file !== file) return;
  const { path } = file;
  const answer = await answered(API.fm.restoreVersion(path, picked.id, history.mtimeMs));
  if (!answer.ok && answer.error === 'conflict') {
    appToast(t('fm.hist.conflict'));
    await loadVersions(file);
    return history.file === file ? 'outdated' : undefined;
  }
  if (!answer.ok) {
    appToast(refusalText(answer));
    return;
  }
  void touchRecent(file, 'edit');
  appToast(t('fm.hist.restored'));
  if (history.file !== file) return;
  await look(path);
  await showFile(opened.file!);
}
