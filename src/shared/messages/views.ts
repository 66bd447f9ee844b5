/** What the message log adds up to: tasks, events, notebooks, notes and the chat list. */
import { addTo } from '../maps.ts';
import type { GroupMember } from '../people.ts';
import { MINUTE_MS } from '../units.ts';
import type { CalendarEvent, Message, MessageKind, StoredMessage } from './kinds.ts';
import { authorOf, placeTs } from './log.ts';
import { type EventState, eventStateOf } from './tallies.ts';
import { type TaskState, taskAfter } from './tasks.ts';

interface Origin {
  chatId: string;
  msgId: string;
  /** "me", or the author's device id. */
  createdBy: string;
  creatorName?: string;
  /** By the clock here. */
  ts: number;
}

export interface TaskView extends TaskState, Origin {
  /** On its author's clock: the next change has to be later. */
  updatedTs: number;
}

export interface EventView extends CalendarEvent, Origin {
  answers: EventState;
}

export interface DailyActivity {
  chats: number;
  messages: number;
  calls: number;
}

/** A group's shared notebook; the lock fields are there only while somebody holds it. */
export interface NotebookView {
  chatId: string;
  text: string;
  updatedTs: number;
  updatedBy?: string;
  updatedByName?: string;
  lockedBy?: string;
  lockedByName?: string;
  lockTs?: number;
}

export interface PersonalNote {
  id: string;
  name: string;
  ts: number;
}

export interface NoteSummary extends PersonalNote {
  count: number;
  updatedTs: number;
  mediaCount: number;
  fileCount: number;
  taskCount: number;
  eventCount: number;
  linkCount: number;
}

export interface AiChatInfo {
  id: string;
  name: string;
  ts: number;
}

/** What has arrived in a chat since it was last seen. */
export interface Unread {
  unread: number;
  /** One of the messages mentions this device. */
  mention?: true;
  /** What was seen there says something else now: no new message, but not read either. */
  changed?: true;
  /** The first one among those that were seen that had to wait, or was called off since: it would be missed at the end. */
  late?: StoredMessage;
  /** The one that was called off just now, where a notice has told the user. */
  told?: string;
  /** The newest unread message. */
  newest?: StoredMessage;
  /** Where the last message stood that was seen. */
  seenTs?: number;
  /** What the user is to look at again, once nothing new waits; of several the first. */
  again?: StoredMessage;
}

export interface ChatSummary extends Unread {
  peerId: string;
  last: StoredMessage | null;
}

export interface MessagePage {
  items: StoredMessage[];
  hasMore: boolean;
}

interface Log {
  ofKind<K extends MessageKind>(kind: K): Iterable<Message<K>>;
}

const originOf = (message: Message<'task' | 'event'>): Origin => ({
  chatId: message.peerId,
  msgId: message.id,
  createdBy: authorOf(message),
  creatorName: message.out ? undefined : message.senderName,
  ts: placeTs(message),
});

/** By deadline, those without one last; then the newest first. */
export const inDueOrder = (a: Dated, b: Dated): number => dueOf(a) - dueOf(b) || b.ts - a.ts;
type Dated = Pick<TaskView, 'deadline' | 'ts'>;
const dueOf = ({ deadline }: Dated) => deadline || Number.MAX_VALUE;

/** In the order of their deadlines. An update counts in whatever chat it stands. */
export function tasksOf(log: Log): TaskView[] {
  const updates = new Map<string, Message<'task-update'>[]>();
  for (const update of log.ofKind('task-update')) addTo(updates, update.taskUpdate.taskId, update);
  const tasks = new Map<string, TaskView>();
  for (const message of log.ofKind('task')) {
    const { taskId } = message.task;
    const changes = updates.get(taskId) ?? [];
    const updatedTs = changes.reduce((newest, { ts }) => Math.max(newest, ts), message.ts);
    tasks.set(taskId, Object.assign(taskAfter(message.task, changes), originOf(message), { updatedTs }));
  }
  return [...tasks.values()].sort(inDueOrder);
}

/** Earliest first, each with the answers that stand in its chat. */
export function eventsOf(
  log: Log,
  membersOf: (chatId: string) => readonly GroupMember[] | undefined = () => [],
): EventView[] {
  const placeOf = ({ peerId }: StoredMessage, eventId: string) => `${peerId} ${eventId}`;
  const answers = new Map<string, Message<'event-rsvp'>[]>();
  for (const answer of log.ofKind('event-rsvp'))
    addTo(answers, placeOf(answer, answer.eventRsvp.eventId), answer);
  const viewOf = (message: Message<'event'>): EventView => {
    const { eventId } = message.event;
    const state = eventStateOf(
      answers.get(placeOf(message, eventId)) ?? [],
      eventId,
      membersOf(message.peerId),
    );
    return Object.assign({}, message.event, originOf(message), { answers: state });
  };
  return [...log.ofKind('event')].map(viewOf).sort((a, b) => a.at - b.at);
}

/** An event counts as over half an hour after its beginning: nobody writes down its end. */
export const isOver = ({ at }: Pick<EventView, 'at'>, now: number): boolean => now - at > 30 * MINUTE_MS;
