import type { CallStatus, StoredFile, StoredMessage } from '../messages/kinds.ts';
import type { TaskChanges, TaskDetails } from '../messages/tasks.ts';
import type {
  ChatSummary,
  DailyActivity,
  EventView,
  MessagePage,
  NotebookView,
  NoteSummary,
  PersonalNote,
  TaskView,
  Unread,
} from '../messages/views.ts';
import type { GroupInfo, PeerEntry } from '../people.ts';
import { op, stream } from './entry.ts';

export interface ReplyDraft {
  id: string;
  text: string;
  senderName?: string;
}

type TaskDraft = Omit<TaskDetails, 'assignee' | 'assigneeName'> & { assigneeId?: string };
/** The page's changes to a task; null clears a field. */
export type TaskChange = Omit<TaskChanges, 'assigneeName'> & {
  taskId: string;
  status?: string;
  /** The items of the checklist that are meant; without them, those that differ from what is stored. */
  steps?: string[];
};

export type CallSignalType = 'CALL_OFFER' | 'CALL_ANSWER' | 'CALL_ICE' | 'CALL_END' | 'CALL_BUSY';
export interface CallSignal {
  type: CallSignalType;
  callId: string;
  sdp?: string;
  candidate?: unknown;
  reason?: string;
  renego?: boolean;
}

export interface ScreenSource {
  id: string;
  name: string;
  isScreen: boolean;
  thumb: string;
}

export interface MessageStateChange {
  id: string;
  peerId: string;
  state: StoredMessage['state'];
  readTs?: number;
  /** Own messages that went to several devices: which of them have it by now. */
  delivery?: StoredMessage['delivery'];
  stillWith?: StoredMessage['stillWith'];
}
export interface FileChange {
  id: string;
  peerId: string;
  file: StoredFile;
}
export interface PinChange {
  chatId: string;
  refId: string;
  on: boolean;
}

export const conversations = {
  getSummary: op<() => ChatSummary[]>(),
  /** Of one of its rows. */
  getLast: op<(chatId: string) => StoredMessage | null>(),
  /** The newest, or those that stand before a message. */
  getMessages: op<(chatId: string, page?: { before?: string; limit?: number }) => MessagePage>(),
  send: op<
    (chatId: string, text: string, replyTo?: ReplyDraft | null, mentions?: string[]) => StoredMessage | null
  >(),
  recall: op<(messageId: string) => StoredMessage | undefined>(),
  editMessage: op<(messageId: string, text: string) => StoredMessage | undefined>(),
  /** A text may go under a title, such as the name of the note that it stands in. */
  forwardMessage: op<(messageId: string, toChatIds: string[], title?: string) => StoredMessage[]>(),
  deleteForMe: op<(messageId: string) => boolean>(),
  clearLocalHistory: op<(chatId: string) => boolean>(),
  /** In one chat, or in all. */
  searchMessages: op<(query: string, chatId?: string) => StoredMessage[]>(),
  getDailyActivity: op<(start: number, end: number) => DailyActivity>(),
  /** What is new at its end, and which one the user has come to that waited further up. */
  markRead: op<(chatId: string, foundId?: string) => void>(),
  sendTyping: op<(chatId: string) => void>(),
  setMute: op<(chatId: string, muted: boolean) => void>(),
  getMutes: op<() => Record<string, true>>(),
  setChatPinned: op<(chatId: string, pinned: boolean) => void>(),
  getPinnedChats: op<() => Record<string, true>>(),

  onMessageNew: stream<StoredMessage>(),
  onUnread: stream<{ peerId: string } & Unread>(),
  onMessageState: stream<MessageStateChange>(),
  onMessageEdited: stream<{ id: string; peerId: string; text: string; editedTs: number }>(),
  onMessageDeleted: stream<{ id: string; peerId: string; wasSeen?: true; calledOffTs?: number }>(),
  /** In a group, `from` is typing; the name is what that device calls itself. */
  onTyping: stream<{ peerId: string; from?: string; senderName?: string }>(),
};

export const peers = {
  getPeers: op<() => PeerEntry[]>(),
  getPeerFingerprint: op<(deviceId: string) => string | null>(),
  addManualIp: op<(ip: string) => void>(),
  sweepNetwork: op<() => number>(),

  onPeerUpdated: stream<PeerEntry>(),
  /**
   * It was never more than an announcement, and there were too many of them. Or a group had taken the id of a device, which
   * has now come itself.
   */
  onPeerForgotten: stream<{ deviceId: string }>(),
  onPeerAvatar: stream<{ deviceId: string; avatar: string }>(),
  /** The first contact with a device: see `PeerEntry`. */
  onPeerMet: stream<{ deviceId: string; code: string }>(),
  onKeyChanged: stream<{ deviceId: string }>(),
};

export const groups = {
  getGroups: op<() => GroupInfo[]>(),
  createGroup: op<(name: string, memberIds: string[]) => GroupInfo>(),
  leaveGroup: op<(groupId: string) => void>(),
  addGroupMembers: op<(groupId: string, memberIds: string[]) => GroupInfo | null>(),
  removeGroupMember: op<(groupId: string, memberId: string) => GroupInfo | null>(),
  renameGroup: op<(groupId: string, name: string) => GroupInfo | null>(),
  setGroupAdmin: op<(groupId: string, memberId: string, isAdmin: boolean) => GroupInfo | null>(),
  setGroupAvatar: op<(groupId: string) => GroupInfo | null>(),

  onGroupUpdated: stream<GroupInfo>(),
  onGroupKicked: stream<{ groupId: string; groupName: string }>(),
};

/** Why a file in a conversation can't be fetched or opened. The calls fail with it as their error. */
export const FILE_REFUSALS = [
  'notFound',
  'openFailed',
  'notMember',
  'senderOffline',
  'senderOldVersion',
  'keyChanged',
  'checksumError',
  'changed',
  'interrupted',
  'diskFull',
  'notSaved',
] as const;
export type FileRefusal = (typeof FILE_REFUSALS)[number];

/** Files in conversations. */
export const files = {
  /** One for each chosen file; null for what couldn't be sent. */
  pickFiles: op<(chatId: string) => (StoredMessage | null)[]>(),
  sendFiles: op<(chatId: string, paths: string[]) => StoredMessage[]>(),
  pasteImage: op<(chatId: string, bytes: Uint8Array) => StoredMessage | null>(),
  sendVoice: op<(chatId: string, bytes: Uint8Array, duration: number) => StoredMessage | null>(),
  acceptFile: op<(messageId: string) => void>(),
  openFile: op<(messageId: string) => void>(),
  showInFolder: op<(messageId: string) => void>(),

  onFileProgress: stream<{ id: string; peerId: string; received: number; size: number }>(),
  onFileUpdate: stream<FileChange>(),
};

/** What a message makes or changes for everyone in its conversation. */
export const sharedItems = {
  react: op<(chatId: string, refId: string, emoji: string, on: boolean) => StoredMessage | null>(),
  pinMessage: op<(messageId: string, on: boolean) => StoredMessage | null>(),
  getPins: op<(chatId: string) => StoredMessage[]>(),
  /** All of them, or those with the given ids as far as they are there. */
  getTasks: op<(only?: string[]) => TaskView[]>(),
  createTask: op<(chatId: string, task: TaskDraft) => StoredMessage | null>(),
  updateTask: op<(chatId: string, update: TaskChange) => StoredMessage | null>(),
  createPoll: op<(chatId: string, question: string, options: string[]) => StoredMessage | null>(),
  votePoll: op<(chatId: string, pollId: string, choice: number[]) => StoredMessage | null>(),
  createEvent:
    op<(chatId: string, event: { title: string; at: number; place?: string }) => StoredMessage | null>(),
  rsvpEvent: op<(chatId: string, eventId: string, status: string) => StoredMessage | null>(),
  getEvents: op<() => EventView[]>(),
  postAnnouncement: op<(text: string) => StoredMessage | null>(),
  markAnnounceRead: op<(foundId?: string) => void>(),
  getNote: op<(chatId: string) => NotebookView>(),
  lockNote: op<(chatId: string, on: boolean) => StoredMessage | null>(),
  /** What others have added to the text `before` stays; without it, theirs is replaced. */
  updateNote: op<(chatId: string, text: string, before?: string) => StoredMessage | null>(),

  onPinned: stream<PinChange>(),
};

/** Personal notes. */
export const notes = {
  listNotes: op<() => NoteSummary[]>(),
  searchNotes: op<(query: string) => StoredMessage[]>(),
  createNote: op<(name: string) => PersonalNote>(),
  renameNote: op<(id: string, name: string) => NoteSummary[]>(),
  deleteNote: op<(id: string) => NoteSummary[]>(),
};

export const calls = {
  sendCallSignal: op<(deviceId: string, signal: CallSignal) => boolean>(),
  logCall:
    op<
      (
        deviceId: string,
        out: boolean,
        log: { callId: string; status: CallStatus; duration?: number },
      ) => StoredMessage | null
    >(),
  getScreenSources: op<() => ScreenSource[]>(),

  onCallSignal: stream<CallSignal & { from: string }>(),
};

export const messages = {
  ...conversations,
  ...peers,
  ...groups,
  ...files,
  ...sharedItems,
  ...notes,
  ...calls,
};
