/** How people, groups and channels are named, coloured and pictured. */

import { bdayToday, parseBday } from '../shared/birthday.ts';
import { two } from '../shared/clock.ts';
import { addTo } from '../shared/maps.ts';
import { SELF_CHAT_ID } from '../shared/messages/chats.ts';
import type { StoredMessage } from '../shared/messages/kinds.ts';
import { placeTs } from '../shared/messages/log.ts';
import type { TaskBody } from '../shared/messages/tasks.ts';
import type { GroupMember } from '../shared/people.ts';
import { type ChatKind, type ChatRecord, findChat, state } from './state.ts';
import { firstNames } from './ui/format.ts';
import { type Html, html } from './ui/html.ts';
import { type IconName, icon } from './ui/icons.ts';
import { t } from './ui/texts.ts';

/** The avatar colours of `base.css`. */
const COLORS = 7;

/** The same number for a person or a chat on every computer of the office. */
export function hashOf(value: unknown): number {
  const text = String(value);
  let hash = 0;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) >>> 0;
  return hash;
}
export const colorOf = (value: unknown): number => hashOf(value) % COLORS;

/** The first letters of the first and the last word, which may stand in brackets: "An (IT)". */
export function initials(name: string): string {
  const words = name.trim().split(/\s+/);
  const letters = words.length > 1 ? [words[0]!, words.at(-1)!] : words;
  return letters
    .map(word => [...word.replace(/^\p{Ps}/u, '')][0] ?? '')
    .join('')
    .toUpperCase();
}

/** Whoever has no chat of their own, such as this device's user, is pictured as a person. */
type Pictured = Pick<ChatRecord, 'name' | 'color'> & Partial<Pick<ChatRecord, 'avatar' | 'kind' | 'online'>>;

const SIGNS: Partial<Record<ChatKind, IconName>> = {
  note: 'bookmark',
  announce: 'megaphone',
  assistant: 'sparkles',
};

function avatarInner(chat: Omit<Pictured, 'color'>): Html {
  const sign = chat.kind && SIGNS[chat.kind];
  if (sign) return icon(sign);
  // A peer chooses its picture, so only image data is shown and no address is ever fetched.
  if (chat.avatar?.startsWith('data:image/')) return html`<img src="${chat.avatar}" alt="">`;
  return html`${initials(chat.name)}`;
}

/** One colleague, not a group, the bulletin or a chat of this device only. */
export const isPerson = (chat: Pick<ChatRecord, 'kind'>): boolean => chat.kind === 'person';
/** A conversation with colleagues: with one, or with a group. */
export const hasColleagues = (chat: ChatRecord | undefined): boolean =>
  !!chat && (isPerson(chat) || chat.kind === 'group');

/** Where documents, tasks and events can be given to others: not the bulletin, a note or a group that was left. */
export const takesWork = (chat: ChatRecord): boolean => hasColleagues(chat) && !chat.left;

/** Where files, voices and copies of messages can go: also into notes. */
export const takesFiles = (chat: ChatRecord | undefined): chat is ChatRecord =>
  !!chat && (takesWork(chat) || chat.kind === 'note');

/**
 * The whole avatar: round for people, with a dot while they are online. `--size` around it sets its size. The name
 * always stands beside it, so nobody needs to hear its letters.
 */
export function avatar(chat: Pictured): Html {
  const look = [(chat.kind ?? 'person') !== 'person' && 'square', chat.online && 'online']
    .filter(Boolean)
    .join(' ');
  return html`<span class="avatar ${look}" data-color="${chat.color}" aria-hidden="true">${avatarInner(chat)}</span>`;
}

export const nameWithCake = (chat: Pick<ChatRecord, 'name' | 'bday'> & Partial<ChatRecord>): Html =>
  html`${chat.kind === 'group' && icon('users', 14)}${chat.name}${bdayToday(chat.bday) && ' 🎂'}`;

export function bdayAge(text: string | null | undefined): number | null {
  const bday = parseBday(text);
  if (!bday?.year) return null;
  const today = new Date();
  const month = today.getMonth() + 1;
  const ahead = month < bday.month || (month === bday.month && today.getDate() < bday.day);
  return today.getFullYear() - bday.year - (ahead ? 1 : 0);
}

export function formatBdayDisplay(text: string | null | undefined): string {
  const bday = parseBday(text);
  if (!bday) return text ?? '';
  const date = [bday.day, bday.month].map(two).join('/');
  return bday.year ? `${date}/${bday.year}${t('bday.ageSuffix', { age: bdayAge(text) })}` : date;
}

/** The members of a group without this device. */
export const othersIn = (chat: Pick<ChatRecord, 'members'> | undefined): GroupMember[] =>
  (chat?.members ?? []).filter(({ deviceId }) => deviceId !== state.me?.deviceId);
/** Nobody waits for what is sent there, though whoever is added later gets it. */
export const isEmptyGroup = (chat: ChatRecord | undefined): boolean =>
  !!chat?.members?.length && !othersIn(chat).length;
export const onlineMembersCount = (chat: ChatRecord): number =>
  othersIn(chat).filter(({ deviceId }) => findChat(deviceId)?.online).length;

/**
 * The beginning of the code of a device whose user is called like somebody else, or like this device's. It is asked for
 * with each of many messages or documents, where comparing all names in full would take too long.
 */
function shortCode(id: string): string {
  const { me, chats } = state;
  const person = id === me?.deviceId ? me : findChat(id);
  if (!person?.code) return '';
  const isShared =
    (person !== me && person.name === me?.name) ||
    chats.some(other => other !== person && isPerson(other) && other.name === person.name);
  return isShared ? person.code.split('-')[0]! : '';
}
/** The name of a person or a chat, wherever there is only one text for it: two people may be called alike. */
export const nameApart = ({ id, name }: Pick<ChatRecord, 'id' | 'name'>): string =>
  [name, shortCode(id)].filter(Boolean).join(' ');

/** What somebody is called now, or was when it was written down. */
export function nameNow(deviceId: string | undefined, written: string): string;
export function nameNow(deviceId: string | undefined, written?: string): string | undefined;
export function nameNow(deviceId = '', written?: string) {
  const { name } = (deviceId === state.me?.deviceId ? state.me : findChat(deviceId)) ?? {};
  return name ? nameApart({ id: deviceId, name }) : written;
}

/** Whoever has left a group doesn't see its tasks any more, and does none of them. Says so, or nothing. */
export function goneAssignee({ assignee, assigneeName }: TaskBody, chatId: string): string | undefined {
  const chat = findChat(chatId);
  if (!assignee || !chat?.members || chat.left || chat.members.some(({ deviceId }) => deviceId === assignee))
    return;
  return t('taskhub.assigneeGone', { name: nameNow(assignee, assigneeName) ?? assignee });
}

/** What tells two of one name apart. */
type Named = Pick<ChatRecord, 'id' | 'kind' | 'name' | 'code' | 'members'>;

/** The same for namesakes. */
const calledNow = ({ kind, name }: Named): string =>
  [kind, name.normalize('NFC').trim().toLowerCase()].join();

/** Maybe somebody with a new computer, and what is written to the old one would never arrive. */
export const hasNamesakeOnline = (chat: ChatRecord): boolean =>
  isPerson(chat) &&
  !chat.online &&
  state.chats.some(other => other.online && calledNow(other) === calledNow(chat));

/**
 * Two colleagues may be called alike, and one with a new computer is there twice. The codes of their devices tell them
 * apart, wherever somebody is chosen: by their ids. Groups of one name have their members in place of a code.
 */
export function codesOfNamesakes(): Map<string, string> {
  const { me, chats } = state;
  const named = new Map<string, Named[]>();
  for (const chat of chats.filter(hasColleagues)) addTo<string, Named>(named, calledNow(chat), chat);
  const self = me && ({ ...me, id: me.deviceId, kind: 'person' } as const);
  if (self) addTo<string, Named>(named, calledNow(self), self);
  const namesakes = [...named.values()].filter(({ length }) => length > 1);
  return new Map(
    namesakes.flatMap(chats =>
      isPerson(chats[0]!) ? chats.map(({ id, code = '' }) => [id, code] as const) : whoIsInEach(chats),
    ),
  );
}
/** A few names for each group, first of those who aren't in the others. */
function whoIsInEach(groups: Named[]) {
  const count = new Map<string, number>();
  for (const { deviceId } of groups.flatMap(othersIn)) count.set(deviceId, (count.get(deviceId) ?? 0) + 1);
  return groups.map(group => {
    const others = othersIn(group).toSorted((a, b) => count.get(a.deviceId)! - count.get(b.deviceId)!);
    const named = others.map(({ deviceId, name }) => ({ name: nameNow(deviceId, name)! }));
    return [group.id, firstNames(named, ', ')] as const;
  });
}
/** What goes to an old computer would never arrive. Nothing for a name that nobody else has. */
export function aboutNamesake(id: string, codes = codesOfNamesakes()): string {
  const chat = findChat(id);
  if (!chat || !codes.has(id)) return '';
  return [codes.get(id), isPerson(chat) && !chat.online && t('status.offline')].filter(Boolean).join(' · ');
}
/** For lists of one line. */
export const nameWithCode = ({ id, name }: Pick<ChatRecord, 'id' | 'name'>, codes?: Map<string, string>) =>
  [name, aboutNamesake(id, codes)].filter(Boolean).join(' · ');

/** Beside the name in a chat: two of one name look alike, and the code's beginning tells them apart. */
export const codeMark = (id: string, codes = codesOfNamesakes()): Html | false => {
  const code = codes.get(id);
  const isGroup = findChat(id)?.kind === 'group';
  return (
    !!code && html`<span class="meta ${isGroup && 'ellipsis'}">${isGroup ? code : code.split('-')[0]}</span>`
  );
};

/**
 * The name of a message's sender in a group or in the bulletin; none between two. A change of a notebook or a task may have
 * been passed on while its author was away.
 */
export const senderOf = ({ kind, forwardedFrom, senderName, from }: StoredMessage): string | null =>
  ((kind === 'note-update' || kind === 'task-update') && forwardedFrom) ||
  (nameNow(from, senderName) ?? null);
/** The same for everybody, also between two and for this device's user. */
export const writerOf = (message: StoredMessage, chat: ChatRecord | undefined): string =>
  (message.out ? nameNow(state.me?.deviceId) : (senderOf(message) ?? (chat && nameApart(chat)))) ||
  t('service.you');
/** A full name would leave no room beside it; colleagues know each other by the last two words, or by a code. */
export function briefName(name: string): Html {
  const [, first, last] =
    /^([\p{L}\p{M} ]+ )([\p{L}\p{M}]+ [\p{L}\p{M}]+(?: [\dA-F]{4})?)$/u.exec(name) ?? [];
  return first ? html`<span class="unseen">${first}</span>${last}` : html`${name}`;
}
export const senderColor = (message: StoredMessage): number => colorOf(message.from ?? '');

/** Tasks and events outlive their chat in the lists; the personal calendar never was one. */
export const chatNameOf = (chatId: string): string =>
  chatId === SELF_CHAT_ID ? t('calendar.personal') : nameNow(chatId, t('taskview.chatDefault'));

/** What was called off is news from then on, wherever its message stands. */
export const newsTs = (message: StoredMessage): number => message.calledOffTs ?? placeTs(message);

/**
 * By the clock here: a colleague's that is hours ahead would keep their chats on top for hours. While a message waits its
 * chat is as new as that: the list goes on showing it, whatever comes behind it.
 */
export function lastActivity(chat: ChatRecord): number {
  const last = chat.newest ?? chat.preview;
  return Math.max(chat.late?.calledOffTs ?? 0, last ? newsTs(last) : (chat.createdAt ?? 0));
}
