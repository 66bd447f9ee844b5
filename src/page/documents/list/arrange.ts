/** Brings the documents into the order that the user has chosen, finds what was searched for, and lays out the rows. */

import { signal } from '../../ui/signal.ts';
import { currentLocale } from '../../ui/texts.ts';
import { drawWith, filesChanged, library, pathKey } from '../library.ts';
import { listing, listingChanged } from '../listing.ts';
import { marks, marksChanged } from '../marks.ts';
import { type Counts, find, NO_COUNTS, searchText } from './find.ts';
import { AT_ONCE, collation, comparison, type Entry, merge, sortInSteps, takeRests } from './order.ts';
import { type Layout, layOut } from './rows.ts';

export const byText = collation(currentLocale);

/** What the list shows now. Lengthy work is done in steps, so it may follow a change by some frames. */
export const arranged = {
  counts: NO_COUNTS as Counts,
  layout: layOut([], 'none', byText) as Layout,
};
/** Tells whether the list begins at its top again. */
export const arrangedChanged = signal<{ toTop: boolean }>();

let entries = new Map<string, Entry>();
/** How many there have ever been: the place of the next one. */
let places = 0;
/** Documents that have changed since the last order was made; null for all of them. */
let changed: Set<string> | null = null;
let order: Entry[] = [];
/** How that is sorted. */
let orderedBy = '';

let isAtWork = false;
let isAsked = false;
let toTop = false;

export function setUpArranging() {
  filesChanged.on(change => {
    if (!change) changed = null;
    else for (const id of [...change.gone, ...change.put.map(file => file.id)]) changed?.add(id);
  });
  listingChanged.on(() => {
    toTop = true;
  });
  drawWith(() => void arrange(), filesChanged, listingChanged, marksChanged);
}

/** Whatever is asked for while it is at work is done after that; nothing begins anew, or a busy folder would hold it up. */
async function arrange() {
  isAsked = true;
  if (isAtWork) return;
  isAtWork = true;
  try {
    while (isAsked) {
      isAsked = false;
      await bringIntoOrder();
      if (!listing.query.trim() || (await makeTexts())) await show();
    }
    await makeTexts(); // so that the first letter of a search has nothing to wait for
  } finally {
    isAtWork = false;
  }
  if (isAsked) void arrange();
}

async function show() {
  const { shown, counts } = await find(order, listing, marks);
  const files = shown.map(({ file }) => file);
  Object.assign(arranged, { counts, layout: layOut(files, listing.group, byText) });
  const payload = { toTop };
  toTop = false;
  arrangedChanged(payload);
}

async function bringIntoOrder() {
  const { sort, direction } = listing;
  const compare = comparison(listing, byText);
  const wanted = `${sort} ${direction}`;
  const news = changed;
  changed = new Set();
  const fresh = news ? takeChanges(news) : await takeAll();
  if (!news || orderedBy !== wanted) order = await sortInSteps([...entries.values()], compare);
  else if (news.size) {
    const same = order.filter(entry => entries.get(entry.file.id) === entry);
    order = await merge(same, fresh.sort(compare), compare);
  }
  orderedBy = wanted;
}

function takeChanges(ids: ReadonlySet<string>): Entry[] {
  const fresh: Entry[] = [];
  for (const id of ids) {
    const file = library.files.get(id);
    const known = entries.get(id);
    if (!file) entries.delete(id);
    else if (known?.file !== file) {
      const entry = { file, at: known?.at ?? places++, key: pathKey(file.path) };
      entries.set(id, entry);
      fresh.push(entry);
    }
  }
  return fresh;
}

async function takeAll(): Promise<Entry[]> {
  const rest = takeRests();
  const before = entries;
  entries = new Map();
  places = 0;
  for (const [id, file] of library.files) {
    const known = before.get(id);
    const key = known?.key ?? pathKey(file.path);
    entries.set(id, { file, at: places++, key });
    if (places % AT_ONCE === 0 && rest.isDue()) await rest();
  }
  return [];
}

/** Answers whether every document has its text; as soon as something else is asked for it stops. */
async function makeTexts(): Promise<boolean> {
  const rest = takeRests();
  let count = 0;
  for (const entry of entries.values()) {
    entry.text ??= searchText(entry.file);
    if (++count % AT_ONCE || !rest.isDue()) continue;
    await rest();
    if (isAsked) return false;
  }
  return true;
}
