/** The folder of a colleague that is open: its entries come page after page, in the colleague's order. */
import type { RemoteEntry } from '../../../shared/bridge/shares.ts';
import { foldedOnce, foldName, wordsSought } from '../../../shared/fold.ts';
import { API } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { signal } from '../../ui/signal.ts';
import { createRetries, hasEnded, type Refusal } from './refusals.ts';

const MOST_ENTRIES = 10_000;

const nothing = () => ({
  entries: [] as RemoteEntry[],
  /** Those that fit what is searched for. */
  visible: [] as RemoteEntry[],
  /** The cursor of the following page. */
  next: null as string | null,
  /** Left out by this computer, since no file of the office is called so. */
  hidden: 0,
  /** There are more than are ever listed. */
  truncated: false,
  /** Why nobody knows whether this is still so. */
  doubt: null as Refusal | null,
});

export const folder = {
  ...nothing(),
  query: '',
  isLoading: false,
  refusal: null as Refusal | null,
  /** The last of the visible ones that the user has before them. */
  lastInView: 0,
};
/** Their names are looked at, but not what they hold. */
export const foldersHere = (): number => folder.entries.filter(({ kind }) => kind === 'dir').length;
/** `isOther` when the list begins anew; `came` are entries that the colleague has just told of. */
export const folderChanged = signal<{ isOther: boolean; came?: RemoteEntry[] }>();

/** Names on the way from the shared folder are joined by "/". */
interface Where {
  peerId: string;
  shareId: string;
  path: string;
}
let where: Where | null = null;
/** An answer counts only while nothing else was asked for. */
let turn = 0;
let isRead = false;
const retries = createRetries(loadAll);

/** Reads a folder from its beginning. */
export async function readFolder(next = where) {
  if (!next) return;
  if (next !== where) folder.query = '';
  where = next;
  isRead = false;
  retries.begin();
  folder.refusal = null;
  await loadAll();
}

/** Meanwhile the page goes on saying what it waits for. */
async function loadAll() {
  Object.assign(folder, nothing());
  await load(true);
}

export async function readMore() {
  if (folder.next !== null && !folder.isLoading) await load(false);
}

/** Leaves the folder; what is still asked for comes to nothing. */
export function closeFolder() {
  pauseFolder();
  where = null;
  isRead = false;
  Object.assign(folder, nothing(), { query: '', refusal: null });
}

/** Nobody looks any more. */
export function pauseFolder() {
  turn++;
  retries.stop();
  folder.isLoading = false;
}

/**
 * To be called whenever the user turns to it again: the colleague may have changed it since. What is listed stays until all
 * of it has come anew, as far as the user has scrolled.
 */
export async function renewFolder() {
  if (folder.isLoading) return;
  if (!isRead || folder.refusal) return readFolder();
  const needed = folder.entries.indexOf(folder.visible[folder.lastInView]!) + 1;
  const now = nothing();
  do {
    const answer = await ask(now.next);
    if (!answer) return;
    if (!answer.ok) {
      if (hasEnded(answer)) refuse(answer);
      else folder.doubt = answer; // while they are away, what was there is still worth reading
      return folderChanged({ isOther: false });
    }
    take(answer, now);
  } while (now.next !== null && now.entries.length < needed);
  const visible = now.entries.filter(fits(folder.query)); // somebody may have typed meanwhile
  Object.assign(folder, now, { visible });
  folderChanged({ isOther: false, came: now.entries });
  if (folder.query) await readMore();
}

/** Looks through the whole folder, also through what hasn't come yet. */
export async function searchFolder(query: string) {
  folder.query = query;
  folder.visible = folder.entries.filter(fits(query));
  folderChanged({ isOther: true });
  if (query && !folder.refusal) await readMore();
}

const nameOf = foldedOnce(({ name }: RemoteEntry) => name, foldName);
function fits(query: string): (entry: RemoteEntry) => boolean {
  const words = wordsSought(query);
  return entry => words.every(isWordIn => isWordIn(nameOf(entry)));
}

/** Null when something else was asked for meanwhile. */
async function ask(cursor: string | null, isOther = false) {
  const mine = ++turn;
  folder.isLoading = true;
  folderChanged({ isOther });
  const { peerId, shareId, path } = where!;
  const answer = await answered(API.fm.remote.list(peerId, shareId, path, cursor));
  if (mine !== turn) return null;
  folder.isLoading = false;
  return answer;
}

async function load(isOther: boolean) {
  const answer = await ask(folder.next, isOther);
  if (!answer) return;
  isRead = true;
  folder.refusal = null;
  if (answer.ok) take(answer, folder);
  else refuse(answer);
  folderChanged({ isOther: false, came: answer.ok ? answer.entries : [] });
  if (folder.query) await readMore();
}

function refuse(refusal: Refusal) {
  Object.assign(folder, { refusal, next: null });
  retries.after(refusal);
}

interface Page {
  entries: RemoteEntry[];
  hidden: number;
  next?: string;
  truncated?: boolean;
}
function take({ entries, hidden, next, truncated }: Page, list: ReturnType<typeof nothing>) {
  const taken = entries.slice(0, MOST_ENTRIES - list.entries.length);
  list.entries.push(...taken);
  list.visible.push(...taken.filter(fits(folder.query)));
  list.hidden += hidden;
  list.next = (list.entries.length < MOST_ENTRIES && next) || null;
  list.truncated ||= !!truncated || taken.length < entries.length;
}
