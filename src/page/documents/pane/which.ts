/** Which file is meant to be changed or sent, where there are two of a document. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { splitExtension, unnumbered } from '../../../shared/file-name.ts';
import { API, quietly } from '../../state.ts';
import { decideModal } from '../../ui/dialogs.ts';
import { fmtReadAt } from '../../ui/format.ts';
import { inTime } from '../../ui/in-time.ts';
import { inAllLanguages, t } from '../../ui/texts.ts';
import { editAs } from '../../viewer/formats.ts';
import { dateOf, placeText } from '../facts.ts';
import { library } from '../library.ts';
import { opened } from '../opened.ts';
import { isOfChat, isReceived } from '../origin.ts';

/** A copy gets the time of its original, as far as the disk can keep it: on a memory stick it is rounded. */
const COPIED_WITHIN_MS = 2_000;
const isNewer = (file: FmFile, than: FmFile) => file.mtimeMs > than.mtimeMs + COPIED_WITHIN_MS;

/** With another name and another text, an original may be the next customer's quotation by now, or the corrected one of the same. */
const isMadeOver = (original: FmFile, copy: FmFile) =>
  isNewer(original, copy) && unnumbered(original.name) !== unnumbered(copy.name);

/** Null when the user would rather do nothing, also below. */
export async function askWhatToEdit(file: FmFile): Promise<FmFile | null> {
  const meant = await askForOriginal(file);
  if (meant !== file) return meant;
  const copy = editedCopy(file);
  return copy ? askForCopy(file, copy) : file;
}

/** Whoever corrects the copy would take their own document for corrected, and send the old one again. */
async function askForOriginal(copy: FmFile): Promise<FmFile | null> {
  const original = await originalOf(copy);
  return original ? askBetween(original, copy) : copy;
}

/** For another program. A PDF is only read there. */
export const askWhatToOpen = async (file: FmFile): Promise<FmFile | null> =>
  file.cat === 'pdf' ? file : askForOriginal(file);

function askBetween(original: FmFile, copy: FmFile): Promise<FmFile | null> {
  const about = (file: FmFile) =>
    [file.name, placeText(file), t('fm.meta.modified', { date: fmtReadAt(dateOf(file)) })].join(' · ');
  const desc = t(isReceived(original) ? 'fm.edit.whichReceived' : 'fm.edit.whichDesc', {
    own: about(original),
    copy: about(copy),
  });
  const ofCopy = { text: t('fm.edit.sentCopy'), answer: () => copy };
  const own = {
    text: t(isReceived(original) ? 'fm.edit.received' : 'fm.edit.original'),
    answer: () => original,
  };
  // Whoever has corrected the copy nevertheless goes on there.
  const [other, likely] = isNewer(copy, original) ? [own, ofCopy] : [ofCopy, own];
  return decideModal<FmFile>({ title: t('fm.edit.which'), desc }, [
    { text: t('modal.cancel') },
    other,
    isMadeOver(original, copy) ? likely : { ...likely, look: 'solid' },
  ]);
}

/** Null when nothing is to go. */
export async function askWhatToSend(files: readonly FmFile[]): Promise<FmFile[] | null> {
  const meant = new Map<string, FmFile>(); // the newer one may be chosen, too
  for (const file of files) {
    const answer = await askForNewer(file, files);
    if (!answer) return null;
    meant.set(answer.id, answer);
  }
  return [...meant.values()];
}

/** A sent copy or an old format goes out without a question as long as the user has nothing newer of it. */
async function askForNewer(file: FmFile, chosen: readonly FmFile[]): Promise<FmFile | null> {
  const original = await originalOf(file);
  if (original && isNewer(original, file)) {
    const meant = await askBetween(original, file);
    return meant === original ? askForNewer(original, chosen) : meant;
  }
  const edited = isEdited(file) ? undefined : editedCopy(original ?? file);
  if (!edited || !isNewer(edited, file) || chosen.includes(edited)) return file;
  return decideModal<FmFile>({ title: t('fm.edit.newer', { name: edited.name, old: file.name }) }, [
    { text: t('modal.cancel') },
    { text: t('fm.edit.oldVersion'), answer: () => file },
    { text: t('fm.edit.newVersion'), look: 'solid', answer: () => edited },
  ]);
}

const askForCopy = (file: FmFile, copy: FmFile): Promise<FmFile | null> =>
  decideModal<FmFile>({ title: t('fm.convert.known', { name: copy.name }) }, [
    { text: t('modal.cancel') },
    { text: t('fm.convert.again'), answer: () => file },
    { text: t('fm.convert.goOn'), look: 'solid', answer: () => copy },
  ]);

/** The newest document that was made from an old one to be edited, which holds what the user has changed in it. */
function editedCopy(old: FmFile): FmFile | undefined {
  const { dir, name } = old;
  const ext = editAs(old);
  if (!ext) return;
  const { base } = splitExtension(name);
  // The window may have had another language then.
  const suffixes = (['fm.convert.suffix', 'fm.doc.editedSuffix'] as const).flatMap(inAllLanguages);
  const starts = suffixes.map(suffix => `${base} ${suffix}`);
  const isCopy = (file: FmFile) =>
    file.dir === dir &&
    file.ext === ext &&
    starts.some(
      start => file.name.startsWith(start) && /^( \(\d+\))?\.\w+$/.test(file.name.slice(start.length)),
    );
  return [...library.files.values()].filter(isCopy).sort((a, b) => b.mtimeMs - a.mtimeMs)[0];
}

/** A drive that is silent for longer keeps nobody from the copy. */
const PATIENCE_MS = 1_000;

/** Whoever edits a document has said that they mean that one. */
const isEdited = ({ id }: FmFile) => opened.editing && id === opened.file?.id;

/** The document that this copy in a chat's folder was made from. */
async function originalOf(copy: FmFile): Promise<FmFile | null | undefined> {
  if (copy.source?.direction !== 'out' || isEdited(copy)) return;
  const known = await inTime(PATIENCE_MS, quietly(API.fm.originalOf(copy.path))).catch(() => 'gone' as const);
  return known === 'gone' ? likeliest(copy, true) : (known ?? likeliest(copy));
}

/**
 * Of what an older version has sent only the name tells; of several own documents, the likeliest. Where the original is gone,
 * it may have moved, but another one of its name may well be of another customer.
 */
function likeliest({ dir, name, mtimeMs }: FmFile, isGone = false): FmFile | undefined {
  const chats = dir.replace(/[^\\/]+$/, '');
  const names = [unnumbered(name), name];
  const isOwn = (file: FmFile) =>
    !isOfChat(file) && unnumbered(file.name) === names[0] && !file.path.startsWith(chats);
  const rank = (file: FmFile) => names.lastIndexOf(file.name.normalize());
  const own = [...library.files.values()]
    .filter(isOwn)
    .sort((a, b) => rank(b) - rank(a) || b.mtimeMs - a.mtimeMs);
  // The copy has got its time, but maybe another number.
  const equal = own.find(file => Math.abs(file.mtimeMs - mtimeMs) <= 2);
  return isGone ? equal : (equal ?? own.find(file => rank(file) >= 0));
}
