import { existsSync, readFileSync, renameSync } from 'node:fs';
import type { Reminder } from '../../shared/bridge/shell.ts';
import type { AiChatInfo, PersonalNote } from '../../shared/messages/views.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import { JsonReader } from './json-reader.ts';
import { MessageLog } from './message-log.ts';
import { List, type Section, Table, Unknown } from './sections.ts';

export interface PeerAvatar {
  hash: string;
  data: string;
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
});
export type Data = ReturnType<typeof newSections>;

/** The sections, and in which order the file has them; a key of another version keeps its place. */
export interface OpenedData {
  data: Data;
  order: Map<string, Section>;
}

export function openData(path: string): OpenedData {
  if (!existsSync(path)) return inOrder(newSections());
  try {
    return parse(readFileSync(path));
  } catch (error) {
    // The next save would replace it. When it can't even be renamed, the start ends here, and nothing is lost.
    const aside = `${path}.damaged-${Date.now()}`;
    renameSync(path, aside);
    console.error('[store] không đọc được dữ liệu, bắt đầu trống; tệp cũ:', aside, error);
    return inOrder(newSections());
  }
}

function parse(bytes: Buffer): OpenedData {
  const data = newSections();
  const order = new Map<string, Section>();
  const file = new JsonReader(bytes);
  for (const key of file.members()) {
    const section = Object.hasOwn(data, key) ? data[key as keyof Data] : new Unknown();
    section.read(file);
    order.set(key, section);
  }
  file.end();
  return inOrder(data, order);
}

/** Keys that an older file lacks come last. */
function inOrder(data: Data, order = new Map<string, Section>()): OpenedData {
  for (const [key, section] of Object.entries(data)) if (!order.has(key)) order.set(key, section);
  return { data, order };
}

export function* pieces({ order }: OpenedData): Generator<Buffer> {
  let before = '{';
  for (const [key, section] of order) {
    yield Buffer.from(`${before}${JSON.stringify(key)}:`);
    yield* section.pieces();
    before = ',';
  }
  yield Buffer.from('}');
}
