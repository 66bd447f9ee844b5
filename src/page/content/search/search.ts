/*
 * Keeps the current query with the last answer and signals changes to both. `search` updates the
 * state at once and hands the query to `ask`, whose answer comes later. Without an enabled index
 * or enough letters, the old result is dropped.
 */
import type { DocSearchResult } from '../../../shared/bridge/content.ts';
import { API, answerOf } from '../../state.ts';
import { searchSoon } from '../../ui/on.ts';
import { signal } from '../../ui/signal.ts';
import { docIndex } from './status.ts';

const SHORTEST = 2;
const LONGEST = 500;
const MOST_HITS = 30;
const PAUSE_MS = 320;

export const found = {
  query: '',
  /** Of the last search that has ended; it stays while the next one runs. */
  result: null as Extract<DocSearchResult, { ok: true }> | null,
  isSearching: false,
};
export const foundChanged = signal();

export const isLongEnough = (): boolean => found.query.length >= SHORTEST;

export function search(query: string) {
  found.query = query.trim();
  found.isSearching = !!docIndex.status?.enabled && isLongEnough();
  ask(found.isSearching ? found.query : '');
  if (!found.isSearching) found.result = null;
  foundChanged();
}

const ask = searchSoon(async (query, isWanted) => {
  // Just the request is cut to `LONGEST`; `found.query` stays whole.
  const answer = await answerOf(API.fm.index.search(query.slice(0, LONGEST), { k: MOST_HITS }));
  // A late answer must not end or replace a newer search.
  if (!isWanted()) return;
  found.isSearching = false;
  found.result = answer?.ok ? answer : null;
  foundChanged();
}, PAUSE_MS);
