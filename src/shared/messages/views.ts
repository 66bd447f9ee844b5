/** What the message log adds up to: tasks, events, notebooks, notes and the chat list. */
import type { CalendarEvent, StoredMessage, TaskBody, TaskStatus } from './kinds.ts';

interface Origin {
  chatId: string;
  msgId: string;
  /** "me", or the author's device id. */
  createdBy: string;
  creatorName?: string;
  ts: number;
}

export interface TaskView extends TaskBody, Origin {
  status: TaskStatus;
  updatedTs: number;
}

export interface EventView extends CalendarEvent, Origin {}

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
}

export interface ChatSummary extends Unread {
  peerId: string;
  last: StoredMessage | null;
}

export interface MessagePage {
  items: StoredMessage[];
  hasMore: boolean;
}
