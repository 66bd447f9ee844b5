/**
 * Every kind of message with its payload, and what of a received payload is kept.
 * What a check doesn't cover stays as the peer sent it, so it is typed `unknown` and its readers tolerate any value.
 */
import type { AiHint, AiSource, SummedUpPart } from '../assistant.ts';
import { type Fields, isId, isText, isTime } from '../fields.ts';
import { sanitizeFileName } from '../file-name.ts';
import { placeTs } from './log.ts';
import { changesOnlySteps, readTaskUpdate, sanitizeTask, wordsOfTask } from './tasks.ts';

export * from './tasks.ts';

export const RSVP_STATUSES = ['going', 'maybe', 'no'] as const;
export type RsvpStatus = (typeof RSVP_STATUSES)[number];
export const CALL_STATUSES = ['ended', 'missed', 'rejected', 'busy'] as const;
export type CallStatus = (typeof CALL_STATUSES)[number];

interface Pin {
  refId: string;
  on?: unknown;
  refText?: unknown;
}
interface Poll {
  pollId?: unknown;
  question: string;
  options: unknown[];
}
/** More would freeze whoever draws the card, and nobody would read them. */
export const MAX_OPTIONS = 10;
interface PollVote {
  pollId: string;
  choice: unknown[];
}
interface Note {
  text: string;
  /** The lines that this adds or takes away. Older versions don't send them. */
  lines?: string[];
}
interface NoteLock {
  on: boolean;
}
export interface CalendarEvent {
  eventId: string;
  title: string;
  at: number;
  place?: unknown;
}
interface EventRsvp {
  eventId: string;
  status: RsvpStatus;
}
interface Reaction {
  refId: string;
  emoji: string;
  on: boolean;
}
interface Announcement {
  announceId: string;
  title?: unknown;
  text: string;
}
interface AnnounceRead {
  refId: string;
}
export interface CallLog {
  callId: string;
  status: CallStatus;
  /** Whole seconds. */
  duration?: number;
  /** Neither of the two ended it: they couldn't reach each other any more. */
  lost?: true;
}

/** What a message says of its file on the wire. */
export interface FileMeta {
  fileId: string;
  name: string;
  size: number;
  mime: string;
  sha256?: string;
  /** A data URL, or the file URL of a thumbnail kept on this device. */
  thumb?: string;
  /** Voice: seconds. */
  duration?: number;
}

type FileState = 'offered' | 'downloading' | 'done' | 'failed';

/** The file part as this device keeps it. */
export interface StoredFile extends FileMeta {
  fstate: FileState;
  /** Bytes held here. */
  received: number;
  path?: string;
  /** When a received one was fetched. Older versions haven't noted it. */
  fetchedTs?: number;
  /** Of a copy that was sent: the user's own document, wherever it is by now. */
  original?: string;
  /** Of an own file: what the others fetch, until they have it. */
  offer?: string;
  /** The recipient confirmed a complete download; in a group, somebody did. */
  remoteDone?: boolean;
  /** In a group, who did. Missing where an older version has only noted that somebody did. */
  fetchedBy?: string[];
}

/** What a message of a kind is to the rest of the program. */
interface Traits {
  /** It has a place in the timeline, and is unread until that was seen; else it only changes what is there. */
  isDrawn: boolean;
  /** Its arrival raises a notice. */
  notifies: boolean;
  /** It counts in the activity of its day. */
  isActivity: boolean;
  /** It stands in the chat list, and its chat moves up there. */
  isNews: boolean;
  /** It can be forwarded. Others belong to the chat they were made in, and a voice message to whoever heard it. */
  canMove: boolean;
  /** A summary of its chat mentions it. */
  isSummed: boolean;
}
/** Something new is said or shared. Each such kind says for itself whether it can move and is summed up. */
const said = { isDrawn: true, notifies: true, isActivity: true, isNews: true } as const;
/** A line between the others tells of a change. */
const told = { ...said, notifies: false, isActivity: false, canMove: false, isSummed: false } as const;
/** A card or a notebook changes, without a line of its own. */
const applied = { ...told, isDrawn: false } as const;
/** Says nothing new: a hundred may answer one announcement, and who writes in a notebook takes its lock and gives it back. */
const receipt = { ...applied, isNews: false } as const;

interface Kind<F extends string, P> {
  /** The field that holds the payload, in a record as in a body. */
  field: F;
  /** The payload of a received body as it is kept; null rejects the message. */
  read: (payload: Fields) => P | null;
}
const kind = <T extends Traits, F extends string, P>(
  traits: T,
  field: F,
  read: Kind<F, P>['read'],
): Kind<F, P> & T => ({ ...traits, field, read });
/** Keeps a payload as it was sent when it passes. */
const asSent =
  <P>(accepts: (payload: Fields) => boolean) =>
  (payload: Fields) =>
    accepts(payload) ? (payload as P) : null;
/** The same, but of a list only so many items, however many came. */
const upTo =
  <P>(list: keyof P & string, most: number, accepts: (payload: Fields) => boolean) =>
  (payload: Fields) => {
    const items = payload[list];
    if (!accepts(payload) || !Array.isArray(items)) return null;
    return (items.length > most ? { ...payload, [list]: items.slice(0, most) } : payload) as P;
  };
const file = kind({ ...said, canMove: true, isSummed: true }, 'file', readFile);
/** Stays in its chat. */
const card = { ...said, canMove: false, isSummed: true } as const;

/** Only what a sender may say of a file; where it lies and what is held of it are this device's own affair. */
function readFile({ fileId, name, size, mime, sha256, thumb, duration }: Fields): StoredFile | null {
  if (typeof fileId !== 'string' || typeof size !== 'number') return null;
  return {
    fileId: fileId.slice(0, 128),
    name: sanitizeFileName(name), // as it will lie on the disk, whatever it looks like
    size: Number.isFinite(size) && size >= 0 ? size : 0,
    mime: typeof mime === 'string' ? mime.slice(0, 200) : 'application/octet-stream',
    ...(typeof sha256 === 'string' && /^[0-9a-f]{64}$/i.test(sha256) && { sha256: sha256.toLowerCase() }),
    ...(typeof thumb === 'string' && thumb.startsWith('data:image/') && { thumb }),
    ...(typeof duration === 'number' && Number.isFinite(duration) && { duration }),
    fstate: 'offered',
    received: 0,
  };
}

export const KINDS = {
  text: { ...said, canMove: true, isSummed: true, field: null },
  file,
  image: file,
  voice: kind(card, 'file', readFile),
  task: kind(card, 'task', sanitizeTask),
  'task-update': kind(told, 'taskUpdate', readTaskUpdate),
  pin: kind(
    told,
    'pin',
    asSent<Pin>(p => isId(p.refId)),
  ),
  poll: kind(
    card,
    'poll',
    upTo<Poll>('options', MAX_OPTIONS, p => isText(p.question)),
  ),
  'poll-vote': kind(
    applied,
    'pollVote',
    upTo<PollVote>('choice', MAX_OPTIONS, v => isId(v.pollId)),
  ),
  'note-update': kind(
    applied,
    'note',
    asSent<Note>(
      n => isText(n.text) && (n.lines === undefined || (Array.isArray(n.lines) && n.lines.every(isText))),
    ),
  ),
  'note-lock': kind(
    receipt,
    'noteLock',
    asSent<NoteLock>(l => typeof l.on === 'boolean'),
  ),
  event: kind(
    card,
    'event',
    asSent<CalendarEvent>(e => isId(e.eventId) && isText(e.title) && isTime(e.at)),
  ),
  'event-rsvp': kind(
    applied,
    'eventRsvp',
    asSent<EventRsvp>(r => isId(r.eventId) && RSVP_STATUSES.includes(r.status as RsvpStatus)),
  ),
  reaction: kind(
    applied,
    'reaction',
    asSent<Reaction>(r => isId(r.refId) && (r.emoji === '' || isId(r.emoji)) && typeof r.on === 'boolean'),
  ),
  announce: kind(
    { ...card, isSummed: false },
    'announce',
    asSent<Announcement>(a => isId(a.announceId) && isText(a.text)),
  ),
  'announce-read': kind(
    receipt,
    'announceRead',
    asSent<AnnounceRead>(r => isId(r.refId)),
  ),
  /** Written by each side for itself, never sent. */
  'call-log': kind(
    { ...card, notifies: false, isSummed: false },
    'callLog',
    asSent<CallLog>(() => false),
  ),
} as const;

export type MessageKind = keyof typeof KINDS;
export const isKind = (value: unknown): value is MessageKind =>
  typeof value === 'string' && Object.hasOwn(KINDS, value);

/** A log may hold kinds that only a later version knows: they have no part in anything here. */
export const traitsOf = ({ kind }: { kind: MessageKind }): Traits => (isKind(kind) ? KINDS[kind] : receipt);

/** The chat list shows it. Each ticked step of a task would cover what was written there. */
export const isNews = (message: StoredMessage): boolean =>
  traitsOf(message).isNews &&
  !(message.kind === 'task-update' && message.taskUpdate && changesOnlySteps(message.taskUpdate));

/** Whether a message waits in a chat of which so much was seen: not a vote, an own one, or one that was taken back. */
export const isWaiting = (message: StoredMessage, seenTs: number): boolean =>
  !message.out &&
  !message.deleted &&
  traitsOf(message).isDrawn &&
  isNews(message) &&
  placeTs(message) > seenTs;

type KindsThat<T extends keyof Traits> = {
  [K in MessageKind]: (typeof KINDS)[K][T] extends true ? K : never;
}[MessageKind];
export type DrawnKind = KindsThat<'isDrawn'>;
export type HiddenKind = Exclude<MessageKind, DrawnKind>;
export type NotifyingKind = KindsThat<'notifies'>;

export type DeliveryState = 'sending' | 'queued' | 'delivered' | 'read';

export interface Reply {
  id: string;
  text: string;
  senderName?: unknown;
  /** It was written for other words than the quoted ones. */
  edited?: boolean;
}

interface MessageBase {
  id: string;
  /** The chat id. */
  peerId: string;
  /** Written by this device's user. */
  out: boolean;
  /**
   * When it was written, in up to three ways; `placeTs` makes of them what the user sees, and what messages are sorted by.
   * `ts` is of the author's clock, and always later than what the message replaces: it tells which change counts.
   * `heardTs` is the time here when it came, where `ts` isn't near. `lateTs` is there for one that had to wait: the time
   * here when it was written, by which it stands among the others.
   */
  ts: number;
  heardTs?: number;
  lateTs?: number;
  text: string;
  state: DeliveryState;
  readTs?: number;
  /** The sender's device id where it differs from the chat id. */
  from?: string;
  senderName?: string;
  /** Who acknowledged an own group message or announcement. */
  delivery?: Record<string, boolean>;
  replyTo?: Reply;
  mentions?: string[];
  forwardedFrom?: string;
  /** Shared by pictures that were sent together. */
  albumId?: string;
  edited?: boolean;
  editedTs?: number;
  /** Recalled: the text is empty and the file part is gone. */
  deleted?: boolean;
  /** Of an own recalled message: who has it, and hasn't heard of that yet. */
  stillWith?: string[];
  /** Of a recalled event, or a task that the user had to do: they had seen it, and still read which one it was. */
  wasSeen?: true;
  /** Beside it: when that was heard here, which is the news. */
  calledOffTs?: number;
  pinned?: boolean;
  /** Of an assistant's answer. */
  aiSources?: AiSource[];
  aiHint?: AiHint;
  aiPart?: SummedUpPart;
}

type PayloadOf<K extends MessageKind> =
  (typeof KINDS)[K] extends Kind<infer F, infer P>
    ? F extends 'file'
      ? { file?: P }
      : { [N in F]: P }
    : unknown;

export type Message<K extends MessageKind> = MessageBase & { kind: K } & PayloadOf<K>;
/** One entry of a chat's log, and the unit of everything users share. */
export type StoredMessage = { [K in MessageKind]: Message<K> }[MessageKind];

/** Somebody has called here in vain. Who declined a call has heard of it. */
export const isMissedCall = ({ out, callLog }: Pick<Message<'call-log'>, 'out' | 'callLog'>): boolean =>
  !out && (callLog.status === 'missed' || callLog.status === 'busy');

export const fileOf = (message: StoredMessage | undefined): StoredFile | undefined =>
  message && 'file' in message ? message.file : undefined;

/** What a search for words looks through: a photo or a file has no text, but a name, and a card shows more than its title. */
export function wordsOf(message: StoredMessage): string {
  if (message.kind === 'task') return wordsOfTask(message.task);
  if (message.kind === 'event' && message.event.place) return `${message.text}\n${message.event.place}`;
  if (message.kind === 'poll') return [message.poll.question, ...message.poll.options].join('\n');
  return message.text || (message.kind !== 'voice' && fileOf(message)?.name.normalize()) || '';
}

/** The fields that the payloads of all kinds may fill, for code that handles a message of any kind. */
export type AnyPayload = {
  [K in MessageKind as (typeof KINDS)[K]['field'] & string]?: (typeof KINDS)[K] extends Kind<string, infer P>
    ? P
    : never;
};
export type MessageExtras = AnyPayload &
  Partial<Pick<MessageBase, 'replyTo' | 'mentions' | 'forwardedFrom' | 'albumId'>>;
