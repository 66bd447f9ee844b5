/** What the list is asked to show, and which documents are chosen in it. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { fields } from '../../shared/fields.ts';
import type { FileCategory } from '../../shared/file-formats.ts';
import { signal } from '../ui/signal.ts';
import { recallValue, remember } from '../ui/storage.ts';
import { filesChanged, library } from './library.ts';
import { allTags, marks, marksChanged } from './marks.ts';

export type Chip = 'all' | 'recent' | 'star' | FileCategory;
export const SORTS = ['name', 'date', 'size', 'folder'] as const;
export type Sort = (typeof SORTS)[number];
export const GROUPS = ['none', 'folder', 'type', 'month'] as const;
export type Group = (typeof GROUPS)[number];

export const NO_FILTERS = {
  query: '',
  chip: 'all' as Chip,
  /** Received from chats, or not. */
  source: 'all' as 'all' | 'in' | 'mine',
  /** One chat ("c:" and its id) or one sender ("p:" and the device). */
  sourceKey: '',
  tag: '',
  /** The id of a collection. */
  collection: '',
};

const ORDER = 'talvero.documents.order';
const USUAL_ORDER = { sort: 'date' as Sort, direction: -1 as 1 | -1, group: 'none' as Group };
/** Another version may have kept something else. */
function keptOrder(): typeof USUAL_ORDER {
  const { sort, direction, group } = fields(recallValue(ORDER)) as typeof USUAL_ORDER;
  const isKnown = SORTS.includes(sort) && [1, -1].includes(direction) && GROUPS.includes(group);
  return isKnown ? { sort, direction, group } : USUAL_ORDER;
}
export const listing = { ...NO_FILTERS, ...keptOrder() };
/** To be called after any change of `listing`; the list is then shown from its top. */
export const listingChanged = signal();
listingChanged.on(() => {
  const { sort, direction, group } = listing;
  remember(ORDER, JSON.stringify({ sort, direction, group }));
});

/** Choosing a key takes it in its usual direction; the key that is chosen already keeps the one it has. */
export function sortBy(sort: Sort) {
  if (sort !== listing.sort) listing.direction = sort === 'name' || sort === 'folder' ? 1 : -1;
  listing.sort = sort;
  listingChanged();
}

/** Changes what is listed, and shows it from the top. */
export function list(change: Partial<typeof listing>) {
  Object.assign(listing, change);
  listingChanged();
}

const { query: _, ...ALL } = NO_FILTERS;
/** Something else than what is searched for leaves documents out, too. */
export const isNarrowed = (): boolean =>
  Object.entries(ALL).some(([filter, free]) => listing[filter as keyof typeof ALL] !== free);
export const listAll = () => list(ALL);

/** The ids of the ticked documents. Ticks stay while filters hide them, and the bar tells of them. */
export const selected = new Set<string>();
/**
 * The ticked documents, as they are by now. Where only the first are named, it's those that were ticked long ago, and may
 * be out of sight and forgotten.
 */
export const selectedFiles = (): FmFile[] => [...selected].flatMap(id => library.files.get(id) ?? []);
/** To be called after any change of `selected`. */
export const selectionChanged = signal();

/** A filter whose collection or tag is gone would leave an empty list, and no way to lift it. */
marksChanged.on(() => {
  const { tag, collection } = listing;
  const isTagGone = !!tag && !allTags().some(known => known.tag.toLowerCase() === tag.toLowerCase());
  const isCollectionGone = !!collection && !marks.collections.some(({ id }) => id === collection);
  if (isTagGone || isCollectionGone)
    list({ tag: isTagGone ? '' : tag, collection: isCollectionGone ? '' : collection });
});

filesChanged.on(() => {
  const before = selected.size;
  for (const id of selected) if (!library.files.has(id)) selected.delete(id);
  if (selected.size !== before) selectionChanged();
});
