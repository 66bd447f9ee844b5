import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { Reminder } from '../../shared/bridge/shell.ts';
import { isLocalChat } from '../../shared/messages/chats.ts';
import type { AiChatInfo, PersonalNote, Unread } from '../../shared/messages/views.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import { codeOf } from '../disk/errors.ts';
import { JsonReader } from '../disk/json-reader.ts';
import { retryHeldSync, setAside } from '../disk/replace-file.ts';
import { Journal } from './journal.ts';
import type { ChatDocument } from './left-files.ts';
import { MessageLog } from './message-log.ts';
import { List, objectOf, type Section, Table, Unknown } from './sections.ts';

export interface PeerAvatar {
  hash: string;
  data: string;
}

export interface UnsentFile {
  chatId: string;
  path: string;
  albumId?: string;
  /** The chat's own copy, of which only a part may be there. */
  copy?: string;
  /** An earlier start had no time for it either. */
  isSecondTry?: boolean;
}

export interface KeptUnread extends Omit<Unread, 'late' | 'newest' | 'again'> {
  /** The ids of what came late or was called off, in the order of the chat. An older version kept only the first. */
  late?: string[] | string;
  /** Where the first message stands that the user is led to. */
  newTs?: number;
  /** The ids of what the user is to look at again; they count as unread, too. An older version kept a single one. */
  again?: string[] | string;
  /** The ids of the events and tasks among what has arrived. */
  events?: string[];
  /** The ids of the tasks that have changed. */
  tasks?: string[];
}

/** Everything in `data.json`, under the names and in the order that it has there. */
const newSections = () => ({
  peers: new Table<PeerInfo>(),
  messages: new MessageLog(),
  groups: new Table<GroupInfo>(),
  mutes: new Table<true>(),
  pinnedChats: new Table<true>(),
  avatars: new Table<PeerAvatar>(),
  reminders: new List<Reminder>(),
  /** Every setting and bookkeeping mark of every area, by its key. */
  flags: new Table<string>(),
  fingerprints: new Table<string>(),
  notes: new List<PersonalNote>(),
  aiChats: new List<AiChatInfo>(),
  /** The folder that holds a chat's files, to notice when the chat's name has changed. */
  fileFolders: new Table<string>(),
  unread: new Table<KeptUnread>(),
  /** The authors of received messages that the user deleted here last: another copy is on its way now and then. */
  deleted: new Table<string | true>(), // an older version didn't say whose
  /** By chat, the time of each author's newest message that was deleted: history is asked for only behind it. */
  deletedUpTo: new Table<[author: string, ts: number][]>(),
  /** By chat and author, the time up to which lost history has come back. */
  historyUpTo: new Table<number>(),
  /** Own messages that the user has removed here, as long as somebody still waits for them. */
  outbox: new MessageLog(),
  /** By the ids of their messages, which are gone. */
  leftFiles: new Table<ChatDocument>(),
  /** By what there is to tell, who has yet to hear it. */
  untold: new Table<string[]>(),
  /** Files that the user has given to be sent, until they are messages: a large one is copied for a while. */
  unsent: new Table<UnsentFile>(),
  /** By the page's own keys. */
  remembered: new Table<string>(),
});
export type Data = ReturnType<typeof newSections>;

/** Ends the file. A version that knows of no journal reads it, and writes the file without it. */
const END = '\n';

/** The sections, and in which order the file has them; a key of another version keeps its place. */
interface OpenedData {
  data: Data;
  order: Map<string, Section>;
  /** What was changed since the file was written. */
  journal: Journal;
  /** Whether an earlier run has left such changes. */
  hasChanges: boolean;
  /** The file is of a version that told colleagues only once of what was taken back or changed. */
  isOfTellingOnce: boolean;
  /** Where the file stands now that couldn't be read. */
  setAside?: string;
}

export function openData(path: string): OpenedData {
  const { data, order, setAside, oldVersionAt } = read(path);
  const isOfOlderVersion = order.size > 0 && !order.has('deletedUpTo');
  if (isOfOlderVersion)
    for (const chat of data.messages.chats.values()) if (!isLocalChat(chat.id)) chat.sortByTime();
  const isOfTellingOnce = order.size > 0 && !order.has('untold');
  // Keys that an older file lacks come last.
  for (const [key, section] of Object.entries(data)) if (!order.has(key)) order.set(key, section);
  const journal = new Journal(path);
  if (oldVersionAt !== undefined) journal.forgetBefore(oldVersionAt);
  let hasChanges = false;
  for (const [key, id, value] of journal.changes()) {
    order.get(key)?.apply(id, value);
    hasChanges = true;
  }
  return { data, order, journal, hasChanges, isOfTellingOnce, setAside };
}

interface ReadData extends Pick<OpenedData, 'data' | 'order' | 'setAside'> {
  /** When the file was written, if by a version without `END`. The last of those had a journal, too. */
  oldVersionAt?: number;
}

function read(path: string): ReadData {
  const file = openIfThere(path);
  if (file === undefined) return { data: newSections(), order: new Map() };
  try {
    const content = parse(new JsonReader(file));
    return hasEnd(file) ? content : { ...content, oldVersionAt: fstatSync(file).mtimeMs };
  } catch (error) {
    // A disk that doesn't answer says nothing of the content. The start ends here, and the next one may read it.
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    console.error('[store] không đọc được dữ liệu, bắt đầu trống:', error);
  } finally {
    closeSync(file);
  }
  // When it can't even be renamed, the start ends here too, and nothing is lost.
  return { data: newSections(), order: new Map(), setAside: setAside(path) };
}

function hasEnd(file: number): boolean {
  const last = Buffer.alloc(END.length);
  readSync(file, last, 0, last.length, fstatSync(file).size - last.length);
  return last.toString() === END;
}

/** Nothing when there is no such file. One that another program holds is waited for, else this throws. */
function openIfThere(path: string): number | undefined {
  try {
    return retryHeldSync(() => openSync(path, 'r'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return;
    throw error;
  }
}

function parse(file: JsonReader): Pick<OpenedData, 'data' | 'order'> {
  const data = newSections();
  const order = new Map<string, Section>();
  for (const key of file.members()) {
    const section = Object.hasOwn(data, key) ? data[key as keyof Data] : new Unknown();
    section.read(file);
    order.set(key, section);
  }
  file.end();
  return { data, order };
}

export function* pieces({ order }: OpenedData): Generator<Buffer> {
  yield* objectOf(order, section => section.pieces());
  yield Buffer.from(END);
}
