/**
 * Every kind of message with its payload, and the check that a received payload must pass.
 * What a check doesn't cover stays as the peer sent it, so it is typed `unknown` and its readers tolerate any value.
 */

export const TASK_PRIORITIES = ['low', 'normal', 'high', 'urgent'] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];
export const TASK_STATUSES = ['open', 'doing', 'done', 'cancelled'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];
export const RSVP_STATUSES = ['going', 'maybe', 'no'] as const;
export type RsvpStatus = (typeof RSVP_STATUSES)[number];
export const CALL_STATUSES = ['ended', 'missed', 'rejected', 'busy'] as const;
export type CallStatus = (typeof CALL_STATUSES)[number];

export interface ChecklistItem {
  id: string;
  text: string;
  done: boolean;
}

export interface TaskBody {
  taskId: string;
  title: string;
  assignee?: string;
  assigneeName?: string;
  /** Milliseconds since the epoch, as every time in a message. */
  deadline?: number;
  description?: string;
  priority?: TaskPriority;
  checklist?: ChecklistItem[];
}

/** A field that is present changes the task, null clears it, an absent one leaves it. */
export interface TaskUpdate {
  taskId: string;
  status: TaskStatus;
  deadline?: number | null;
  assignee?: string | null;
  assigneeName?: string | null;
  title?: string;
  description?: string | null;
  priority?: TaskPriority;
  checklist?: ChecklistItem[];
}

export interface Pin {
  refId: string;
  on?: unknown;
  refText?: unknown;
}
export interface Poll {
  pollId?: unknown;
  question: string;
  options: unknown[];
}
export interface PollVote {
  pollId: string;
  choice: unknown[];
}
export interface Note {
  text: string;
}
export interface NoteLock {
  on: boolean;
}
export interface CalendarEvent {
  eventId: string;
  title: string;
  at: number;
  place?: unknown;
}
export interface EventRsvp {
  eventId: string;
  status: RsvpStatus;
}
export interface Reaction {
  refId: string;
  emoji: string;
  on: boolean;
}
export interface Announcement {
  announceId: string;
  title?: unknown;
  text: string;
}
export interface AnnounceRead {
  refId: string;
}
export interface CallLog {
  callId: string;
  status: CallStatus;
  /** Whole seconds. */
  duration?: number;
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

export type FileState = 'offered' | 'downloading' | 'done' | 'failed';

/** The file part as this device keeps it. */
export interface StoredFile extends FileMeta {
  fstate: FileState;
  /** Bytes held here. */
  received: number;
  path?: string;
  /** The recipient confirmed a complete download. */
  remoteDone?: boolean;
}

type Fields = Record<string, unknown>;
const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};
const isText = (value: unknown) => typeof value === 'string';

interface Kind<F extends string, P> {
  /** The record's field that holds the payload; the check reads the same field of a received body. */
  field: F;
  accepts: (payload: unknown) => boolean;
  /** Only carries the payload's type. */
  payload?: P;
}
const kind = <F extends string, P>(field: F, accepts: (payload: Fields) => boolean): Kind<F, P> => ({
  field,
  accepts: payload => accepts(fields(payload)),
});
const file = () => kind<'file', StoredFile>('file', f => isText(f.fileId) && typeof f.size === 'number');

export const KINDS = {
  text: { field: null, accepts: () => true },
  file: file(),
  image: file(),
  voice: file(),
  task: kind<'task', TaskBody>('task', t => isText(t.taskId) && isText(t.title)),
  'task-update': kind<'taskUpdate', TaskUpdate>('taskUpdate', u => isText(u.taskId)),
  pin: kind<'pin', Pin>('pin', p => isText(p.refId)),
  poll: kind<'poll', Poll>('poll', p => isText(p.question) && Array.isArray(p.options)),
  'poll-vote': kind<'pollVote', PollVote>('pollVote', v => isText(v.pollId) && Array.isArray(v.choice)),
  'note-update': kind<'note', Note>('note', n => isText(n.text)),
  'note-lock': kind<'noteLock', NoteLock>('noteLock', l => typeof l.on === 'boolean'),
  event: kind<'event', CalendarEvent>(
    'event',
    e => isText(e.eventId) && isText(e.title) && typeof e.at === 'number',
  ),
  'event-rsvp': kind<'eventRsvp', EventRsvp>(
    'eventRsvp',
    r => isText(r.eventId) && RSVP_STATUSES.includes(r.status as RsvpStatus),
  ),
  reaction: kind<'reaction', Reaction>(
    'reaction',
    r => isText(r.refId) && isText(r.emoji) && typeof r.on === 'boolean',
  ),
  announce: kind<'announce', Announcement>('announce', a => isText(a.announceId) && isText(a.text)),
  'announce-read': kind<'announceRead', AnnounceRead>('announceRead', r => isText(r.refId)),
  /** Written by each side for itself, never sent. */
  'call-log': kind<'callLog', CallLog>('callLog', () => false),
} as const;

export type MessageKind = keyof typeof KINDS;
export const isKind = (value: unknown): value is MessageKind =>
  typeof value === 'string' && Object.hasOwn(KINDS, value);

/** Kinds that draw nothing of their own in a timeline: they change the card they refer to. */
export const HIDDEN_KINDS: ReadonlySet<MessageKind> = new Set<MessageKind>([
  'poll-vote',
  'note-update',
  'note-lock',
  'event-rsvp',
  'reaction',
  'announce-read',
]);

export type DeliveryState = 'sending' | 'queued' | 'delivered' | 'read';

export interface Reply {
  id: string;
  text: string;
  senderName?: unknown;
}

interface MessageBase {
  id: string;
  /** The chat id. */
  peerId: string;
  /** Written by this device's user. */
  out: boolean;
  /** The author's clock. */
  ts: number;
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
  pinned?: boolean;
  aiSources?: unknown[];
  aiHint?: string;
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

/** The fields that the payloads of all kinds may fill, for code that handles a message of any kind. */
export type AnyPayload = {
  file?: StoredFile;
  task?: TaskBody;
  taskUpdate?: TaskUpdate;
  pin?: Pin;
  poll?: Poll;
  pollVote?: PollVote;
  note?: Note;
  noteLock?: NoteLock;
  event?: CalendarEvent;
  eventRsvp?: EventRsvp;
  reaction?: Reaction;
  announce?: Announcement;
  announceRead?: AnnounceRead;
  callLog?: CallLog;
};
export type MessageExtras = AnyPayload &
  Partial<Pick<MessageBase, 'replyTo' | 'mentions' | 'forwardedFrom' | 'albumId'>>;
