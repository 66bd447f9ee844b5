import type { PinChange } from '../../shared/bridge/messages.ts';
import type { Reminder } from '../../shared/bridge/shell.ts';
import type {
  DeliveryState,
  Message,
  MessageKind,
  StoredFile,
  StoredMessage,
} from '../../shared/messages/kinds.ts';
import type {
  AiChatInfo,
  ChatSummary,
  DailyActivity,
  EventView,
  MessagePage,
  NotebookView,
  NoteSummary,
  PersonalNote,
  TaskView,
} from '../../shared/messages/views.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';

export interface PeerAvatar {
  hash: string;
  data: string;
}
/** A message found by meaning, its cosine score, its z-score, and how many messages were scored. */
export interface ScoredMessage {
  m: StoredMessage;
  s: number;
  z: number;
  n: number;
}
export type FileMessage = StoredMessage & { file: StoredFile };

const soon = (): never => {
  throw new Error('This part of the store is being built');
};

/**
 * The one persistent store: every message, the peers and groups, and every setting, held in memory and saved as one
 * file. Records are handed out live. Whoever changes a message in place calls `touch` with it.
 */
export class Store {
  constructor(folder: string, options: { now?: () => number } = {}) {
    void [folder, options];
  }

  /** Saves a message that was changed in place, and brings the indexes up to date. */
  touch(message: StoredMessage): void {
    void message;
    soon();
  }
  /** Writes every change before it returns, and stops the timers. */
  flush(): void {
    soon();
  }

  // People and settings

  /** Merges the record over the stored one; a field given as undefined is removed. */
  upsertPeer(peer: PeerInfo): void {
    void peer;
    soon();
  }
  getPeer(deviceId: string): PeerInfo | undefined {
    return soon() ?? deviceId;
  }
  getPeers(): PeerInfo[] {
    return soon();
  }
  getGroup(groupId: string): GroupInfo | undefined {
    return soon() ?? groupId;
  }
  getGroups(): GroupInfo[] {
    return soon();
  }
  /** Merges like `upsertPeer`. */
  upsertGroup(group: GroupInfo): void {
    void group;
    soon();
  }
  getFingerprint(deviceId: string): string | undefined {
    return soon() ?? deviceId;
  }
  setFingerprint(deviceId: string, fingerprint: string): void {
    void [deviceId, fingerprint];
    soon();
  }
  getFingerprints(): Map<string, string> {
    return soon();
  }
  deleteFingerprint(deviceId: string): void {
    void deviceId;
    soon();
  }
  getFlag(key: string): string | undefined {
    return soon() ?? key;
  }
  setFlag(key: string, value: string): void {
    void [key, value];
    soon();
  }
  getFileFolder(chatId: string): string | undefined {
    return soon() ?? chatId;
  }
  setFileFolder(chatId: string, name: string): void {
    void [chatId, name];
    soon();
  }
  isMuted(chatId: string): boolean {
    return soon() ?? chatId;
  }
  setMuted(chatId: string, muted: boolean): void {
    void [chatId, muted];
    soon();
  }
  getMutes(): Record<string, true> {
    return soon();
  }
  setChatPinned(chatId: string, pinned: boolean): void {
    void [chatId, pinned];
    soon();
  }
  getPinnedChats(): Record<string, true> {
    return soon();
  }
  setPeerAvatar(deviceId: string, hash: string, data: string): void {
    void [deviceId, hash, data];
    soon();
  }
  getPeerAvatar(deviceId: string): PeerAvatar | undefined {
    return soon() ?? deviceId;
  }
  /** Earliest first. */
  getReminders(): Reminder[] {
    return soon();
  }
  addReminder(reminder: Reminder): void {
    void reminder;
    soon();
  }
  removeReminder(id: string): void {
    void id;
    soon();
  }

  // Messages

  hasMessage(id: string): boolean {
    return soon() ?? id;
  }
  getById(id: string): StoredMessage | undefined {
    return soon() ?? id;
  }
  /** The caller has made sure that the id is new. */
  addMessage(message: StoredMessage): void {
    void message;
    soon();
  }
  /** A whole chat in the order of adding; the operations below answer faster what is asked often. */
  getMessages(chatId: string): StoredMessage[] {
    return soon() ?? chatId;
  }
  /** The messages of one kind in a chat, in the order of adding. */
  getOfKind<K extends MessageKind>(chatId: string, kind: K): readonly Message<K>[] {
    return soon() ?? [chatId, kind];
  }
  /** The newest messages before a time, in the order of adding. */
  getMessagesPage(chatId: string, page?: { before?: number; limit?: number }): MessagePage {
    return soon() ?? [chatId, page];
  }
  setState(id: string, state: DeliveryState, readTs?: number): StoredMessage | undefined {
    return soon() ?? [id, state, readTs];
  }
  /** Marks own delivered messages as read and answers their ids; what hasn't arrived yet stays to be sent. */
  markReadUpTo(chatId: string, upToTs: number, readTs: number): string[] {
    return soon() ?? [chatId, upToTs, readTs];
  }
  /** Notes in the message's delivery map that this device has it. */
  acknowledge(message: StoredMessage, deviceId: string): void {
    void [message, deviceId];
    soon();
  }
  /** Own messages of a one-to-one chat that the peer hasn't acknowledged. */
  getPending(chatId: string): StoredMessage[] {
    return soon() ?? chatId;
  }
  /** Own messages of a group that this member hasn't acknowledged, also those written before it joined. */
  getPendingGroupFor(groupId: string, memberId: string): StoredMessage[] {
    return soon() ?? [groupId, memberId];
  }
  /** Own announcements that this device hasn't acknowledged. */
  getPendingAnnouncesFor(deviceId: string): StoredMessage[] {
    return soon() ?? deviceId;
  }
  /** The time of the newest received message of a chat, from this author where one is given; 0 without any. */
  newestReceivedTs(chatId: string, from?: string): number {
    return soon() ?? [chatId, from];
  }
  /** What history sync hands over: own messages newer than `sinceTs`, oldest first, never cut between equal times. */
  getOwnSince(chatId: string, sinceTs: number, limit?: number): StoredMessage[] {
    return soon() ?? [chatId, sinceTs, limit];
  }
  /** Merges the patch over the message's file part; a field given as undefined is removed. */
  updateFile(id: string, patch: Partial<StoredFile>): StoredMessage | undefined {
    return soon() ?? [id, patch];
  }
  /** Every own file still known on this computer, to be offered again after a start. */
  getSentFiles(): { fileId: string; path: string; size: number }[] {
    return soon();
  }
  /** Every message with a file part, over all chats. */
  getFileMessages(): FileMessage[] {
    return soon();
  }
  /** What a message just added does to others: a pin marks its target. */
  applyMessageEffects(message: StoredMessage): { pinChanged?: PinChange } {
    return soon() ?? message;
  }
  deleteLocalMessage(id: string): boolean {
    return soon() ?? id;
  }
  clearLocal(chatId: string): void {
    void chatId;
    soon();
  }

  // Views

  /** One list until the next change; callers only read it. */
  getTasks(): TaskView[] {
    return soon();
  }
  getEvents(): EventView[] {
    return soon();
  }
  getDailyActivity(start: number, end: number): DailyActivity {
    return soon() ?? [start, end];
  }
  getPinned(chatId: string): StoredMessage[] {
    return soon() ?? chatId;
  }
  getNote(chatId: string): NotebookView {
    return soon() ?? chatId;
  }
  getSummary(): ChatSummary[] {
    return soon();
  }
  recentTexts(matches: (message: StoredMessage) => boolean, limit: number): StoredMessage[] {
    return soon() ?? [matches, limit];
  }
  getNotes(): NoteSummary[] {
    return soon();
  }
  searchNotes(query: string, limit?: number): StoredMessage[] {
    return soon() ?? [query, limit];
  }
  createNote(name: string, id: string, ts: number): PersonalNote {
    return soon() ?? [name, id, ts];
  }
  renameNote(id: string, name: string): void {
    void [id, name];
    soon();
  }
  deleteNote(id: string): void {
    void id;
    soon();
  }
  getAiChats(): AiChatInfo[] {
    return soon();
  }
  createAiChat(id: string, ts: number): AiChatInfo {
    return soon() ?? [id, ts];
  }
  renameAiChat(chatId: string, name: string): void {
    void [chatId, name];
    soon();
  }
  aiChatHasName(chatId: string): boolean {
    return soon() ?? chatId;
  }
  deleteAiChat(chatId: string): void {
    void chatId;
    soon();
  }

  // Search

  searchMessages(query: string, limit?: number): StoredMessage[] {
    return soon() ?? [query, limit];
  }
  setEmbedding(id: string, vector: number[]): void {
    void [id, vector];
    soon();
  }
  deleteEmbedding(id: string): void {
    void id;
    soon();
  }
  /** The next texts without a vector; they are handed out again until `setEmbedding` answers them. */
  pendingEmbeddings(recentLimit?: number, batch?: number): { id: string; text: string }[] {
    return soon() ?? [recentLimit, batch];
  }
  semanticSearch(query: number[], limit?: number, minScore?: number): StoredMessage[] {
    return soon() ?? [query, limit, minScore];
  }
  semanticSearchScored(query: number[], limit?: number, minScore?: number): ScoredMessage[] {
    return soon() ?? [query, limit, minScore];
  }
}
