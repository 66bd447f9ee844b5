/** Which documents the list shows, and how many each of its chips would. */
import type { FmSource } from '../../../shared/bridge/library.ts';
import { perCategory } from '../../../shared/file-formats.ts';
import { fold, wordsSought } from '../../../shared/fold.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { pathKey } from '../library.ts';
import type { Chip, listing } from '../listing.ts';
import type { marks } from '../marks.ts';
import { chatsOf } from '../origin.ts';
import type { Entry } from './entry.ts';

type Filters = Pick<typeof listing, 'query' | 'source' | 'sourceKey' | 'tag' | 'collection'>;
type Marks = Pick<typeof marks, 'stars' | 'tags' | 'collections' | 'used'>;

/** Where a document has come from, against the chosen source. */
function isFromSource(source: FmSource | undefined, { source: mode, sourceKey }: Filters): boolean {
  const isReceived = source?.direction === 'in';
  if (mode !== 'all' && isReceived !== (mode === 'in')) return false;
  if (!sourceKey) return true;
  if (!source) return false;
  const id = sourceKey.slice(2);
  return sourceKey.startsWith('c:')
    ? chatsOf(source).some(({ chatId }) => chatId === id)
    : isReceived && source.peerId === id;
}

/** Everything but the chip: each chip tells how many of these it would show. */
function filterOf(filters: Filters, { tags, collections }: Marks): (entry: Entry) => boolean {
  const tests: ((entry: Entry) => boolean)[] = [];
  if (filters.source !== 'all' || filters.sourceKey)
    tests.push(({ file }) => isFromSource(file.source, filters));
  if (filters.tag) {
    const tag = filters.tag.toLowerCase();
    tests.push(({ key }) => !!tags.get(key)?.some(own => own.toLowerCase() === tag));
  }
  if (filters.collection) {
    const members = collections.find(({ id }) => id === filters.collection)?.paths;
    tests.push(({ key }) => !!members?.has(key));
  }
  const words = wordsSought(filters.query);
  if (words.length) {
    const tagTexts = new Map(
      [...tags].map(([key, list]) => [key, fold(list.map(tag => `#${tag}`).join(' '))]),
    );
    const isIn = ({ text, key }: Entry) => {
      const tagText = tagTexts.get(key) ?? '';
      return words.every(isWordIn => isWordIn(text) || isWordIn(tagText));
    };
    // As Windows copies it, maybe by the letter that a server's folder has here.
    const path = pathKey(filters.query.trim().replace(/^"?(?:[a-z]:)?|"$/gi, ''));
    const isPath = path.includes('\\');
    tests.push(entry => isIn(entry) || (isPath && entry.key.includes(path)));
  }
  return entry => tests.every(test => test(entry));
}

export type Counts = Record<Chip, number>;
export const NO_COUNTS: Counts = { all: 0, recent: 0, star: 0, ...perCategory(() => 0) };

/** Keeps the order of the entries. */
export async function find(
  entries: readonly Entry[],
  { chip, ...filters }: Filters & { chip: Chip },
  marks: Marks,
): Promise<{ shown: Entry[]; counts: Counts }> {
  const { stars, used } = marks;
  const passes = filterOf(filters, marks);
  const counts = { ...NO_COUNTS };
  const shown: Entry[] = [];
  await eachInSteps(entries, entry => {
    if (!passes(entry)) return;
    const { cat } = entry.file;
    const isRecent = used.size > 0 && used.has(entry.key);
    const isStarred = stars.size > 0 && stars.has(entry.key);
    counts.all++;
    counts[cat]++;
    if (isRecent) counts.recent++;
    if (isStarred) counts.star++;
    if (chip === 'all' || chip === cat || (chip === 'recent' && isRecent) || (chip === 'star' && isStarred))
      shown.push(entry);
  });
  // What was used last comes first, whatever the chosen order.
  if (chip === 'recent') shown.sort((a, b) => used.get(b.key)! - used.get(a.key)! || a.at - b.at);
  return { shown, counts };
}
