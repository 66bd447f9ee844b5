/** What the user does with stars, tags and collections. */
import {
  COLLECTED_AT_ONCE,
  type FmFailure,
  type FmFile,
  type FmMeta,
  type FmRefusal,
  type FmResult,
  MARKED_AT_ONCE,
  MAX_TAG_LENGTH,
} from '../../shared/bridge/library.ts';
import { runsOf } from '../../shared/runs.ts';
import { API } from '../state.ts';
import { answered } from '../ui/answered.ts';
import { askModal, confirmModal } from '../ui/dialogs.ts';
import { fmtCount } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { refusalText } from '../viewer/refusals.ts';
import { askName, done } from './answers.ts';
import { pathKey } from './library.ts';
import { holdMarks, isStarred, marks, tagsOf } from './marks.ts';

type Marked = FmResult<{ meta: FmMeta; refused?: FmRefusal }>;

/**
 * Marks documents, many at a time, and holds the marks as they are at the end. What was refused is told, and ends it
 * unless only some of the documents are no longer there.
 */
async function markAll(
  files: readonly FmFile[],
  atOnce: number,
  mark: (paths: string[]) => Promise<Marked>,
): Promise<boolean> {
  let meta: FmMeta | undefined;
  let refusal: Partial<FmFailure> | undefined;
  for (const some of runsOf(files, atOnce)) {
    const answer = await answered(mark(some.map(({ path }) => path)));
    if (answer.ok) meta = answer.meta;
    if (!answer.ok) refusal = answer;
    else if (answer.refused) refusal = { error: answer.refused };
    if (refusal && refusal.error !== 'denied') break;
  }
  if (meta) holdMarks(meta);
  if (refusal) appToast(refusalText(refusal, { tooBig: 'fm.err.marksFull', denied: 'fm.err.notFound' }));
  return !refusal;
}

/** Stars them all, unless every one is starred already. */
export async function toggleStar(files: readonly FmFile[]) {
  const on = !files.every(isStarred);
  const others = files.filter(file => isStarred(file) !== on);
  await markAll(others, MARKED_AT_ONCE, paths => API.fm.setStar(paths, on));
}

/** One document's tags can be edited; several only get more. */
export async function editTags(files: readonly FmFile[]) {
  const [first] = files;
  if (!first) return;
  const isOne = files.length === 1;
  const question = {
    title: t('fm.tag.title'),
    desc: isOne ? t('fm.tag.descOne') : t('fm.tag.descMany', { n: fmtCount(files.length) }),
    placeholder: t('fm.tag.placeholder'),
    value: isOne ? tagsOf(first).join(', ') : '',
    mayBeEmpty: isOne, // without its last tag
    act: t('modal.save'),
  };
  const tagsIn = (text: string) =>
    text
      .split(/[,;\n]/)
      .map(tag => tag.trim())
      .filter(Boolean);
  const isTooLong = (tag: string) => tag.length > MAX_TAG_LENGTH;
  let answer = await askModal(question);
  while (answer && tagsIn(answer).some(isTooLong))
    answer = await askModal({ ...question, desc: t('fm.tag.tooLong'), value: answer, invalid: true });
  if (answer === null) return;
  const tags = tagsIn(answer);
  if (isOne) await markAll(files, 1, ([path]) => API.fm.setTags(path!, tags));
  else if (tags.length) await markAll(files, MARKED_AT_ONCE, paths => API.fm.addTags(paths, tags));
}

const NAME_REFUSALS = {
  exists: 'fm.coll.exists',
  invalid: 'fm.coll.invalid',
  tooBig: 'fm.coll.invalid',
} as const;

const named = (title: string, act: string, value?: string) => {
  const prompt = t('fm.coll.namePrompt');
  return { title, desc: prompt, placeholder: prompt, value, act };
};

/** The given documents become its first ones. */
export async function newCollection(files: readonly FmFile[] = []) {
  const made = await askName(named(t('fm.coll.new'), t('modal.create')), API.fm.collCreate, NAME_REFUSALS);
  if (!made) return;
  holdMarks(made.meta);
  await markAll(files, COLLECTED_AT_ONCE, paths => API.fm.collAdd(made.id, paths));
}

/** Adds them all, or takes them out when every one is in it. */
export async function toggleCollection(id: string, files: readonly FmFile[]) {
  const collection = marks.collections.find(known => known.id === id);
  if (!collection || !files.length) return;
  const isIn = files.every(({ path }) => collection.paths.has(pathKey(path)));
  const change = isIn ? API.fm.collDrop : API.fm.collAdd;
  if (!(await markAll(files, COLLECTED_AT_ONCE, paths => change(id, paths)))) return;
  appToast(t(isIn ? 'fm.coll.removed' : 'fm.coll.added', { name: collection.name }));
}

export async function renameCollection(id: string, before: string) {
  const answer = await askName(
    named(t('fm.coll.rename'), t('modal.save'), before),
    name => API.fm.collRename(id, name),
    NAME_REFUSALS,
  );
  if (answer) holdMarks(answer.meta);
}

export async function deleteCollection(id: string, name: string) {
  const sure = await confirmModal({
    title: t('fm.coll.deleteConfirm', { name }),
    desc: t('fm.coll.deleteHint'),
    act: t('fm.coll.delete'),
    destroys: true,
  });
  if (!sure) return;
  const answer = await done(API.fm.collRemove(id));
  if (answer) holdMarks(answer.meta);
}
