/** Brings the documents into the order that the user has chosen, finds what was searched for, and lays out the rows. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { createReload } from '../../../shared/turns.ts';
import { modeChanged } from '../../shell/modes.ts';
import { signal } from '../../ui/signal.ts';
import { currentLocale } from '../../ui/texts.ts';
import { drawWith } from '../draw.ts';
import { filesChanged, library } from '../library.ts';
import { listing, listingChanged, selected } from '../listing.ts';
import { marks, marksChanged } from '../marks.ts';
import { opened, openedChanged } from '../opened.ts';
import { Entry } from './entry.ts';
import { type Counts, find, NO_COUNTS } from './find.ts';
import { collation, comparison, merge, roughly, sortInSteps } from './order.ts';
import { type Layout, layOut, NO_ROWS } from './sections.ts';

export const byText = collation(currentLocale);

/** What the list shows now. Lengthy work is done in steps, so it may follow a change by some frames. */
export const arranged = { counts: NO_COUNTS as Counts, layout: NO_ROWS as Layout };
/** Tells whether the list begins at its top again, and whether the library itself is another one, as after a scan. */
export const arrangedChanged = signal<{ toTop: boolean; isScanned: boolean }>();

/** How many ticked documents the list doesn't show now. */
export const selectedAway = (): number =>
  selected.size && selected.size - arranged.layout.files.filter(({ id }) => selected.has(id)).length;

const entries = new Map<string, Entry>();
/** How many there have ever been: the place of the next one. */
let places = 0;
/** Documents that may have changed since the last order was made; null for all of them. */
let changed: Set<string> | null = null;
let order: Entry[] = [];
/** How that is sorted. */
let orderedBy = '';

/** How often something else was searched for or chosen, and how often of it the list has followed. */
let wishes = 0;
let served = 0;
export const isOutdated = () => served < wishes;

/**
 * Somebody comes to the list, or to another one. From then on, going through it doesn't change its order: the document that
 * was opened last keeps its place when it is saved, and the recent ones keep theirs when they are opened.
 */
let isNew = true;
/** The one that was opened last, and before it those that were opened while the pointer lay on the list. */
let staying: string[] = [];
const mayMove = signal();
/** When each of the recent documents was used, as far as the order goes by it. */
let used: typeof marks.used = new Map();

export function setUpArranging() {
  filesChanged.on(change => {
    if (!change) changed = null;
    else for (const id of [...change.gone, ...change.put.map(file => file.id)]) changed?.add(id);
  });
  listingChanged.on(() => {
    wishes++;
  });
  for (const change of [listingChanged, modeChanged])
    change.on(() => {
      isNew = true;
    });
  openedChanged.on(() => {
    if (opened.file) staying.push(opened.file.id);
    if (!isPointedAt()) letMove();
  });
  const draw = () => {
    isAsked = true;
    void arrange();
  };
  drawWith(draw, filesChanged, listingChanged, marksChanged, mayMove);
}

const isPointedAt = () => document.getElementById('filesList')!.matches(':hover');
/** To be called when the pointer leaves the list: however long it rested there, a click means the row below it. */
export function letMove() {
  const before = staying;
  staying = before.slice(-1);
  if (before.some(id => id !== staying[0] && changed?.has(id))) mayMove();
}

/** Something has changed since the last arranging began. */
let isAsked = false;
/** What is asked for while it is at work is done next; nothing is begun anew, or a busy folder would hold it up. */
const arrange = createReload(async () => {
  isAsked = false;
  const wish = wishes;
  if (isNew) used = new Map();
  used = new Map([...marks.used].map(([key, ts]) => [key, used.get(key) ?? ts]));
  const isScanned = !changed;
  const kept = isNew ? [] : staying;
  isNew = false;
  await bringIntoOrder(kept);
  await layOutFound();
  const toTop = wish !== served;
  served = wish;
  arrangedChanged({ toTop, isScanned });
  // An entry makes its text when it's first asked for. Done here, the first letter of a search has nothing to wait for;
  // whatever else is asked for meanwhile goes first.
  await eachInSteps(entries.values(), entry => isAsked || entry.text);
});

/** Whoever sends a document is done with it: it goes to its place, where its copy in the chat's folder will follow it. */
export function letSentMove() {
  staying = [];
  mayMove();
}

async function layOutFound() {
  const { shown, counts } = await find(order, listing, { ...marks, used });
  const files = shown.map(({ file }) => file);
  Object.assign(arranged, { counts, layout: await layOut(files, listing.group, byText) });
}

async function bringIntoOrder(kept: readonly string[]) {
  const compare = comparison(listing, byText);
  const sorted = async (some: Entry[]) => sortInSteps(await roughly(some, listing), compare);
  const wanted = `${listing.sort} ${listing.direction}`;
  const ids = changed;
  changed = new Set();
  if (!ids) for (const id of entries.keys()) if (!library.files.has(id)) entries.delete(id);
  const fresh = await takeChanges(ids ?? library.files.keys(), kept);
  if (orderedBy !== wanted) order = await sorted([...entries.values()]);
  else if (ids?.size !== 0) {
    const same = order.filter(entry => entries.get(entry.file.id) === entry);
    order = await merge(same, await sorted(fresh), compare);
  }
  orderedBy = wanted;
}

/** Answers the entries that are new. A scan mostly brings what is known already. */
async function takeChanges(ids: Iterable<string>, kept: readonly string[]): Promise<Entry[]> {
  const fresh: Entry[] = [];
  await eachInSteps(ids, id => {
    const file = library.files.get(id);
    const known = entries.get(id);
    if (!file) entries.delete(id);
    else if (known && isSame(known.file, file)) known.file = file;
    else if (known && kept.includes(id)) changed?.add(id);
    else {
      const entry = new Entry(file, known?.at ?? places++);
      entries.set(id, entry);
      fresh.push(entry);
    }
  });
  return fresh;
}

/** It would stand at the same place, and be found by the same words. */
const isSame = (a: FmFile, b: FmFile): boolean =>
  a === b || (a.mtimeMs === b.mtimeMs && a.size === b.size && a.path === b.path && !a.source && !b.source);
