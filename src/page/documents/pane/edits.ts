/** The edits of the open document: nobody loses them unasked. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { tellUnsaved } from '../../shell/modes.ts';
import { decideModal } from '../../ui/dialogs.ts';
import { inTime } from '../../ui/in-time.ts';
import { element } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { opened, openedChanged, openedEdited } from '../opened.ts';

export function watchEdits() {
  // The page may be loaded again, or its window closed; the browser asks.
  addEventListener('beforeunload', event => hasEdits() && event.preventDefault());
  openedChanged.on(tellEdits);
  openedEdited.on(tellEdits);
  element('filesBody').addEventListener('input', tellEdits); // an open cell is an edit, too
}

export const hasEdits = () => opened.dirty || !!opened.viewer?.isDirty();

const tellEdits = () => tellUnsaved('edits', hasEdits());

/** Whoever edits goes on where they were in the text or the sheet. */
export function writeOn() {
  if (opened.editing) element('filesBody').querySelector<HTMLElement>('.fv-root')?.focus();
}

/** A drive that is silent for longer keeps nobody at a document. */
const PATIENCE_MS = 10_000;
/** Counts what the user has wanted since: an older question about leaving or saving has lost its meaning. */
let newestWish = 0;
/** Whoever was about to leave the open document has gone back to it. */
export const stay = () => void newestWish++;

/**
 * Asks whether unsaved edits may be lost or are to be saved, unless they are just being saved; every caller that would lose
 * them asks this first.
 */
export async function mayDropEdits({
  question = t('fm.edit.unsavedConfirm'),
  /** False for who has just pressed "Discard". */
  maySave = true,
} = {}): Promise<boolean> {
  if (!hasEdits()) return true;
  const own = ++newestWish;
  if (opened.viewer) await inTime(PATIENCE_MS, opened.viewer.whenSaved()).catch(() => {}); // then the user decides
  if (own !== newestWish) return false; // they have clicked on something else meanwhile
  if (!hasEdits()) return true;
  const warning = maySave ? opened.viewer?.warning() : undefined;
  const save = warning?.act ?? t(opened.file?.ext === 'doc' ? 'fm.doc.saveAsDocx' : 'fm.action.save');
  const desc = maySave ? warning?.text : t('fm.edit.allLost');
  const answer = await decideModal<'drop' | 'save'>({ title: question, desc }, [
    { text: t('fm.edit.keep') },
    { text: t('fm.action.discard'), look: 'danger', answer: () => 'drop' },
    ...(maySave ? [{ text: save, look: 'solid' as const, answer: () => 'save' as const }] : []),
  ]);
  if (answer === 'save') warning?.accept();
  const mayLeave = answer === 'save' ? await saveToLeave() : answer === 'drop';
  if (!mayLeave) writeOn(); // also where the save was refused
  return mayLeave;
}

/** The save may ask something itself. Whoever writes on before they answer stays. */
async function saveToLeave(): Promise<boolean> {
  const own = ++newestWish;
  const writing = new AbortController();
  element('filesBody').addEventListener('input', stay, writing);
  const isSaved = await opened.viewer?.save();
  writing.abort();
  return !!isSaved && own === newestWish && !hasEdits();
}

export function setEditing(on: boolean) {
  opened.viewer?.setEditing(on);
  // Some can only be read, and have said why.
  opened.editing = on && !!opened.viewer?.isEditing();
  if (on && !opened.editing) opened.viewer?.setEditing(false);
  openedEdited();
}

export const saveFile = async () => void (await opened.viewer?.save());

/**
 * What goes to somebody else or to another program goes as it lies on the disk. Answers whether that is what the user
 * sees: an old Word file is saved as a new one, which they are told of.
 */
export async function saveBefore(files: readonly FmFile[]): Promise<boolean> {
  if (!hasEdits() || !files.some(({ id }) => id === opened.file?.id)) return true;
  const own = ++newestWish;
  let isWaiting = true;
  const saving = opened.viewer?.save().finally(() => {
    isWaiting = false;
  });
  // The save may ask something, far from what was pressed, where nothing happens before the answer.
  void opened.viewer?.whenSaved().then(() => isWaiting && appToast(t('fm.edit.saveFirst')));
  const isSaved = await saving;
  return !!isSaved && own === newestWish && !hasEdits() && opened.file?.ext !== 'doc';
}

/** Leaves edit mode, with the document as it lies on the disk. */
export async function discardEdits(asking: Parameters<typeof mayDropEdits>[0]): Promise<boolean> {
  if (!(await mayDropEdits(asking))) return false;
  const isEdited = hasEdits();
  setEditing(false); // whoever only reads is no longer told how to change it
  if (isEdited) await opened.viewer?.reload();
  return true;
}
