import type { DocSearchResult } from '../../../shared/bridge/content.ts';
import { API, answerOf } from '../../state.ts';
import { whenQuiet } from '../../ui/on.ts';
import { signal } from '../../ui/signal.ts';
import { docIndex } from './status.ts';

const SHORTEST = 2;
const LONGEST = 500;
const MOST_HITS = 30;
/** So that only what was typed at last is searched for. */
const PAUSE_MS = 320;

export const found = {
  query: '',
  /** Of the last search that has ended; it stays while the next one runs. */
  result: null as Extract<DocSearchResult, { ok: true }> | null,
  isSearching: false,
};
export const foundChanged = signal();

export const isLongEnough = (): boolean => found.query.length >= SHORTEST;

const askSoon = whenQuiet(ask, PAUSE_MS);

export function search(query: string) {
  askSoon.stop();
  found.query = query.trim();
  found.isSearching = !!docIndex.status?.enabled && isLongEnough();
  if (found.isSearching) askSoon();
  else found.result = null;
  foundChanged();
}

async function ask() {
  const { query } = found;
  const answer = await answerOf(API.fm.index.search(query.slice(0, LONGEST), { k: MOST_HITS }));
  if (query !== found.query) return; // something else is being looked for by now
  found.isSearching = false;
  found.result = answer?.ok ? answer : null;
  foundChanged();
}
