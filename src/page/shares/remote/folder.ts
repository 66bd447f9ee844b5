/** The folder of a colleague that is open: its entries come page after page, in the colleague's order. */
import type { RemoteEntry } from '../../../shared/bridge/shares.ts';
import { foldedOnce, foldName, wordsSought } from '../../../shared/fold.ts';
import { API } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { signal } from '../../ui/signal.ts';
import { createRetries, type Refusal } from './refusals.ts';

const MOST_ENTRIES = 10_000;

export const folder = {
  entries: [] as RemoteEntry[],
  /** Those that fit what is searched for. */
  visible: [] as RemoteEntry[],
  query: '',
  /** The cursor of the following page. */
  next: null as string | null,
  isLoading: false,
  refusal: null as Refusal | null,
  /** Left out by this computer, since no file of the office is called so. */
  hidden: 0,
  /** There are more than are ever listed. */
  truncated: false,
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
  Object.assign(folder, { entries: [], visible: [], next: null, hidden: 0, truncated: false });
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
  Object.assign(folder, { entries: [], visible: [], query: '', next: null, refusal: null });
}

/** Nobody looks any more. */
export function pauseFolder() {
  turn++;
  retries.stop();
  folder.isLoading = false;
}
/** What came until the pause stays; a folder that hadn't answered by then, or was refused, is asked again. */
export async function resumeFolder() {
  if (!isRead || folder.refusal) await readFolder();
  else if (folder.query) await readMore();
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

async function load(isOther: boolean) {
  const mine = ++turn;
  const cursor = folder.next;
  folder.isLoading = true;
  folderChanged({ isOther });
  const { peerId, shareId, path } = where!;
  const answer = await answered(API.fm.remote.list(peerId, shareId, path, cursor));
  if (mine !== turn) return;
  isRead = true;
  folder.isLoading = false;
  folder.refusal = answer.ok ? null : answer;
  if (answer.ok) take(answer);
  else {
    folder.next = null;
    retries.after(answer);
  }
  folderChanged({ isOther: false, came: answer.ok ? answer.entries : [] });
  if (folder.query) await readMore();
}

interface Page {
  entries: RemoteEntry[];
  hidden: number;
  next?: string;
  truncated?: boolean;
}
function take({ entries, hidden, next, truncated }: Page) {
  const taken = entries.slice(0, MOST_ENTRIES - folder.entries.length);
  folder.entries.push(...taken);
  folder.visible.push(...taken.filter(fits(folder.query)));
  folder.hidden += hidden;
  folder.next = (folder.entries.length < MOST_ENTRIES && next) || null;
  folder.truncated ||= !!truncated || taken.length < entries.length;
}
