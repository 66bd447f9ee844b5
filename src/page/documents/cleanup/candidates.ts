/** Which documents could go, and which copies must stay. */
import type { FmDuplicates, FmFile } from '../../../shared/bridge/library.ts';
import { DAY_MS, MIB } from '../../../shared/units.ts';
import { isOfChat, isReceived } from '../origin.ts';
import type { CleanTab, Thresholds } from './cleaning.ts';

type Files = ReadonlyMap<string, FmFile>;
/** What the user has done with documents here. */
export interface Uses {
  /** When they were last opened or edited, by their ids. */
  opened: ReadonlyMap<string, { ts: number }>;
  /** When they last went to a chat, by their traces. */
  sent: ReadonlyMap<string, number>;
}

/** The chat's copy of what was sent has its size and its time, less a moment. */
const traceOf = (size: number, mtimeMs: number) => `${size} ${Math.floor(mtimeMs / 1000)}`;
const MOMENT_MS = 2;

export function sentTimes(files: Iterable<FmFile>): Uses['sent'] {
  const sent = new Map<string, number>();
  for (const { size, mtimeMs, source } of files) {
    if (source?.direction !== 'out') continue;
    for (const trace of [mtimeMs, mtimeMs + MOMENT_MS].map(ms => traceOf(size, ms)))
      sent.set(trace, Math.max(source.ts, sent.get(trace) ?? 0));
  }
  return sent;
}

/** When somebody last had to do with a document; one from a chat came with its message, or was fetched later. */
export function lastUse({ id, size, mtimeMs, source }: FmFile, { opened, sent }: Uses): number {
  const uses = [opened.get(id)?.ts, sent.get(traceOf(size, mtimeMs)), source?.ts, source?.fetchedTs];
  return Math.max(mtimeMs, ...uses.map(ts => ts ?? 0));
}

export const LIST_TABS = ['big', 'old', 'recv'] as const;
export type ListTab = (typeof LIST_TABS)[number];

/** Tells which documents a tab lists. */
export function candidateTest(tab: ListTab, thresholds: Thresholds, uses: Uses, now = Date.now()) {
  const before = now - thresholds[tab] * DAY_MS;
  return (file: FmFile): boolean => {
    if (tab === 'big') return file.size > thresholds.big * MIB;
    if (file.mtimeMs >= before) return false;
    if (tab === 'recv' && !isReceived(file)) return false;
    return lastUse(file, uses) < before;
  };
}

/** The largest ones, or those that have not been used for longest. The others needn't be in order. */
export function firstOf(tab: ListTab, files: readonly FmFile[], uses: Uses, count: number): FmFile[] {
  const keyOf = (file: FmFile) => (tab === 'big' ? -file.size : lastUse(file, uses));
  const keys = new Float64Array(files.length);
  for (const [i, file] of files.entries()) keys[i] = keyOf(file);
  const last = keys.toSorted()[count - 1] ?? Number.POSITIVE_INFINITY;
  const first = files.filter((_, i) => keys[i]! <= last);
  return first.sort((a, b) => keyOf(a) - keyOf(b)).slice(0, count);
}

/** Equal documents that are still there and as they were found, at least two of each. */
export const equalFiles = (duplicates: FmDuplicates | null, files: Files): FmFile[][] =>
  (duplicates?.groups ?? [])
    .map(group =>
      group.flatMap(({ id, mtimeMs, size }) => {
        const file = files.get(id);
        return file?.mtimeMs === mtimeMs && file.size === size ? file : [];
      }),
    )
    .filter(group => group.length > 1);

/** What a tab has found in the library. */
export type Found = Record<ListTab, readonly FmFile[]> & { dups: readonly FmFile[][] };

/**
 * What was chosen and is still found. A copy whose twin was changed or deleted meanwhile is the only one left of its
 * document, and an old one that somebody has edited is old no longer.
 */
export function chosenOf(found: Found, tab: CleanTab, chosen: ReadonlySet<string>): FmFile[] {
  const listed = tab === 'dups' ? found.dups.flat() : found[tab];
  return listed.filter(({ id }) => chosen.has(id));
}

/** The folders in which copies come to lie by themselves. */
const DOWNLOADS = ['downloads', 'talvero'];
type Test = (file: FmFile) => boolean;

/** What systems add to the name of a copy. 2027 is a year and 01 a part's number, and such a document is another one. */
const COPY_MARKS =
  /(?: [-–] (?:copy|sao chép|bản sao|c[oó]pia|salin(?:an)?|สำเนา)| \((?:copy|bản sao|c[oó]pia|salinan|สำเนา)? ?(?!0)\d{0,2}\))+(?=\.[^.]*$)/iu;
const plainName = (name: string) => name.replace(COPY_MARKS, '');

/**
 * The copies that aren't spare, the dearest first. Each folder in which the user has filed the document keeps it under
 * every name of its own, since another name is meant for another document. So does every mark. What was never filed stays
 * once, the newest.
 */
export function keptOf(group: readonly FmFile[], isMarked: Test): FmFile[] {
  const worth = (file: FmFile) =>
    isMarked(file) ? 2 : Number(!isOfChat(file) && !DOWNLOADS.includes(file.rootId));
  const added = ({ name }: FmFile) => name.length - plainName(name).length;
  const dearest = group.toSorted(
    (a, b) => worth(b) - worth(a) || added(a) - added(b) || b.mtimeMs - a.mtimeMs,
  );
  const places = new Set<string>();
  return dearest.filter((file, i) => {
    const place = `${file.dir}/${plainName(file.name)}`;
    const isFirst = !places.has(place);
    places.add(place);
    return !i || worth(file) > (isFirst ? 0 : 1);
  });
}

/** What there is to gain from equal documents if only those stay. */
export const spareBytes = (group: readonly FmFile[], isMarked: Test): number =>
  group[0]!.size * (group.length - keptOf(group, isMarked).length);

/** Takes one copy out of what is to be removed, wherever nothing else would be left of a document. */
export function keepLastCopies(
  files: readonly FmFile[],
  groups: readonly FmFile[][],
  isMarked: Test,
): FmFile[] {
  const ids = new Set(files.map(({ id }) => id));
  const kept = new Set<string>();
  for (const group of groups)
    if (group.every(({ id }) => ids.has(id))) kept.add(keptOf(group, isMarked)[0]!.id);
  return files.filter(({ id }) => !kept.has(id));
}
