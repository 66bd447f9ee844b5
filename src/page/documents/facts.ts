/** What is said about a document, wherever it is listed or shown. */
import type { FmFile, FmRoot, FmSource } from '../../shared/bridge/library.ts';
import { DAY_MS, HOUR_MS } from '../../shared/units.ts';
import { nameNow } from '../people.ts';
import { firstNames, fmtDate, fmtReadAt, relTime } from '../ui/format.ts';
import { t, textOf } from '../ui/texts.ts';
import { library } from './library.ts';
import { chatsOf, isFromGroup, isOfChat } from './origin.ts';

/** "Word docs · .docx" */
export const typeLabel = ({ cat, ext }: FmFile): string => `${t(`fm.cat.${cat}`)} · .${ext}`;

/** What is about to be done with these: where a name isn't the only one of its kind, the folder stands beside it. */
export function namedApart(files: readonly FmFile[], between?: string): string {
  const names = new Set<string>();
  const shared = new Set<string>();
  for (const { name } of library.files.values()) (names.has(name) ? shared : names).add(name);
  const named = files.map(({ name, dir }) => ({ name: shared.has(name) ? `${name} (${dir})` : name }));
  return firstNames(named, between);
}

/** How long ago something was; after a month its date. Another clock may be ahead, but not by days. */
export function ageOf(ts: number): string {
  const age = Date.now() - ts;
  return age > -DAY_MS && age < 30 * DAY_MS ? relTime(ts) : fmtDate(ts);
}

/** When a document was last changed. The time of a sent copy is a moment less, which may be the day before. */
export const dateOf = ({ mtimeMs }: FmFile): number => mtimeMs + 1;

/** Beside "Sent to", another time than that of the sending has to say so. Most send what they have just saved. */
export function dateText(file: FmFile): string {
  const { source } = file;
  const date = ageOf(dateOf(file));
  const isSentLater = source?.direction === 'out' && Math.abs(source.ts - dateOf(file)) > HOUR_MS;
  return isSentLater ? t('fm.meta.modified', { date }) : date;
}

/** The chats and the colleagues that a document has come from and went to, and what was `between`; nothing for any other. */
export function originText({ source }: FmFile, between?: string): string {
  if (!source) return '';
  return source.isRecalled ? t('fm.src.recalled', { source: wayOf(source) }) : wayOf(source, between);
}
function wayOf(source: FmSource, between?: string): string {
  const chat = nameNow(source.chatId, source.chatName || '?');
  if (source.direction === 'out') return sentTo(chatsOf(source));
  const name = senderIn(source);
  const from = isFromGroup(source) ? t('fm.src.fromGroup', { name, chat }) : t('fm.src.from', { name });
  return [from, between, source.others && sentTo(source.others)].filter(Boolean).join(' · ');
}
function sentTo(chats: NonNullable<FmSource['others']>): string {
  const names = chats.map(({ chatId, chatName }) => ({ name: nameNow(chatId, chatName || '?') }));
  return t('fm.src.sentTo', { chat: firstNames(names, ', ') });
}
const senderIn = ({ peerId, peerName, chatId, chatName }: FmSource): string =>
  peerName ? nameNow(peerId, peerName) : nameNow(chatId, chatName || '?');

/** What tells a document from its copies of the same name. */
export const placeText = (file: FmFile): string =>
  (isOfChat(file) && originText(file)) || folderName(file.dir);

/** One would take it for what the sender wrote, or for what the others have. */
export function changedText(source: FmSource, ts: number, isSentOld: boolean): string {
  const time = fmtReadAt(ts);
  if (isSentOld) return t('fm.sheet.editedSent', { time });
  return t('fm.sheet.editedReceived', { time, name: senderIn(source) });
}

const partsOf = (folder: string) => folder.split(/[\\/]+/).filter(part => part);
export const folderName = (folder: string): string => partsOf(folder).at(-1) ?? folder;
/** The last two folders of a long path. */
export function shortFolder(folder: string): string {
  const parts = partsOf(folder);
  const between = folder.includes('\\') ? '\\' : '/';
  return parts.length > 3 ? ['…', ...parts.slice(-2)].join(between) : folder;
}

/** Built-in folders have a text of their own, the user's keep their names. */
export const rootLabel = ({ builtin, label }: FmRoot): string => (builtin ? textOf(label) : label);

/** Which folders can't be reached now; empty when all can. */
export function absentText({
  roots,
  absent,
}: {
  roots: readonly FmRoot[];
  absent: readonly string[];
}): string {
  const away = roots.filter(({ id, enabled }) => enabled && absent.includes(id));
  const folders = away.map(root => (root.builtin ? rootLabel(root) : shortFolder(root.path))).join(', ');
  return folders && t('fm.absent', { folders });
}
