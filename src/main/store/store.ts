import { join } from 'node:path';
import type { PinChange } from '../../shared/bridge/messages.ts';
import type { Reminder } from '../../shared/bridge/shell.ts';
import { AI_ASSISTANT_PEER, ANNOUNCE_CHAT_ID, isNoteChat, noteChatId } from '../../shared/messages/chats.ts';
import {
  type DeliveryState,
  fileOf,
  type Message,
  type MessageKind,
  type StoredFile,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import { authorOf, latest } from '../../shared/messages/log.ts';
import { notebookChanges, notebookOf } from '../../shared/messages/notebook.ts';
import { isOpenTask } from '../../shared/messages/tasks.ts';
import {
  type AiChatInfo,
  type ChatSummary,
  type DailyActivity,
  type EventView,
  eventsOf,
  type MessagePage,
  type NotebookView,
  type NoteSummary,
  type PersonalNote,
  type TaskView,
  tasksOf,
} from '../../shared/messages/views.ts';
import { fpShort, type GroupInfo, type PeerInfo } from '../../shared/people.ts';
import { DAY_MS } from '../../shared/units.ts';
import type { SavedFile, SaveWatch } from '../disk/saved-file.ts';
import { isReceived } from './chat-log.ts';
import { type Data, openData, type PeerAvatar, pieces, type UnsentFile } from './data.ts';
import { Embeddings } from './embeddings.ts';
import type { Journal } from './journal.ts';
import { LeftFiles } from './left-files.ts';
import { moveSavedTexts, summarizeNotes } from './notes.ts';
import { searchIn, taskNow } from './search.ts';
import type { List, Table } from './sections.ts';
import { Thumbs } from './thumbs.ts';
import { UnreadChats } from './unread.ts';
import { upgradeGroups, upgradeLeftFiles, upgradeNames, upgradePins } from './upgrade.ts';
import { activityOf, recentTexts, textsOf } from './views.ts';
import { advance, isServed, type News, Waiting } from './waiting.ts';

type FileMessage = StoredMessage & { file: StoredFile };

const AI_CHAT_PREFIX = 'ai:chat:';

/** What each kind of section holds, by the section's name. */
type Tables = { [N in keyof Data]: Data[N] extends Table<infer V> ? V : never };
type Lists = { [N in keyof Data]: Data[N] extends List<infer T> ? T : never };

/** A copy of a message may arrive long after the first; of so many deleted ones that is noticed. */
const MAX_DELETED = 1_000;

/** Nobody is away for longer, or still waits for it. */
const TOLD_AGAIN_MS = 30 * DAY_MS;

/** Colleagues come and go all day, and after a restart they announce themselves again. */
const PRESENCE_WITHIN_MS = 600_000;
/** Until when the program is known to have run, in the time of this computer. */
const RUNNING_FLAG = 'running.until';
/** The journal has it at once. */
const PROGRESS_WITHIN_MS = 5_000;

/**
 * The one persistent store: every message, the peers and groups, and every setting. All of it is held in memory. Each
 * change goes to a journal at once, and shortly after it everything is saved as one file. Records are handed out live:
 * whoever changes a message in place calls `touch` with it.
 */
export class Store {
  /** The thumbnails of pictures stand here as files of their own. */
  readonly thumbsDir: string;
  /** What the user has taken back or changed lately in an older version; whoever was away never heard of it. */
  readonly toldOnce: readonly StoredMessage[];
  /** Finds messages by their meaning. */
  readonly embeddings: Embeddings;
  /** What has arrived in each chat since it was last seen. */
  readonly unread: UnreadChats;
  readonly leftFiles: LeftFiles;
  readonly #data: Data;
  readonly #journal: Journal;
  readonly #file: SavedFile;
  readonly #thumbs: Thumbs;
  readonly #waiting: Waiting;
  readonly #now: () => number;
  readonly #onError: (error: unknown) => void;
  #tasks: TaskView[] | undefined;

  constructor(folder: string, options: { now?: () => number; watch?: SaveWatch } = {}) {
    const path = join(folder, 'data.json');
    const opened = openData(path);
    const { watch } = options;
    if (opened.setAside) watch?.setAside(path, opened.setAside);
    this.#now = options.now ?? Date.now;
    this.#data = opened.data;
    this.#journal = opened.journal;
    this.thumbsDir = join(folder, 'thumbs');
    this.#thumbs = new Thumbs(this.thumbsDir, message => this.#messages.changed(message));
    this.embeddings = new Embeddings(join(folder, 'embeddings.json'), this.#messages);
    this.unread = new UnreadChats(this.#data, (chatId, now) => this.#put('unread', chatId, now));
    this.leftFiles = new LeftFiles(this.#data.leftFiles, (id, now) => this.#put('leftFiles', id, now));
    this.#waiting = new Waiting(this.#data, this.#now, (...change) => this.#save(...change));
    this.#onError = error => {
      console.error('[store] lỗi ghi file:', error);
      watch?.failed(path, error);
    };
    let isTidy = !!opened.setAside; // the messages may come back from colleagues, who don't send thumbnails again
    this.#file = this.#journal.createFile({
      delayMs: 300,
      share: 0.2, // the journal has what a large file lacks
      pieces: () => pieces(opened),
      prepare: async () => {
        if (!isTidy) await this.#thumbs.keepOnly(this.#pictures());
        isTidy = true;
        await this.#thumbs.moveOut();
      },
      onSaved: () => watch?.saved(path),
      onError: this.#onError,
    });
    this.#thumbs.addKnown(this.#messages.ofKind('image'));
    this.#failCutDownloads();
    upgradeNames(this);
    upgradeGroups(this);
    upgradePins(this.#messages);
    upgradeLeftFiles(this.#messages, this.leftFiles);
    this.#noteLastSeen();
    this.#waiting.tidyAll();
    this.toldOnce = opened.isOfTellingOnce ? this.#changedSince(this.#now() - TOLD_AGAIN_MS) : [];
    if (moveSavedTexts(this.#data, this.#now()) || opened.hasChanges) this.#file.changed();
  }

  /** Whether nothing is lost if the program ends now. What a peer sent may be acknowledged only then. */
  get isSafe(): boolean {
    return this.#journal.isWhole;
  }

  /** Saves a message that was changed in place. */
  touch(message: StoredMessage): void {
    const section = this.#sectionOf(message);
    this.#data[section].changed(message);
    if (this.#data[section].get(message.id) !== message) return;
    this.#save(section, message.id, message);
    if (section === 'outbox') this.#waiting.tidy(message);
  }
  /** Writes every change before it returns, and stops the timers. */
  flush(): void {
    this.#thumbs.moveOutNow();
    this.#file.flush();
    this.embeddings.flush();
  }

  get #messages() {
    return this.#data.messages;
  }
  #sectionOf({ id }: StoredMessage): 'messages' | 'outbox' {
    return this.#data.outbox.get(id) ? 'outbox' : 'messages';
  }
  #save(section: keyof Data, id: string, value: unknown, withinMs?: number): void {
    this.#changed(withinMs);
    try {
      this.#journal.add(section, id, value);
    } catch (error) {
      this.#file.changed(undefined, true);
      this.#onError(error);
    }
  }
  /** For what a crash may take away, since it is soon learnt again. */
  #changed(withinMs?: number): void {
    this.#tasks = undefined;
    this.#file.changed(withinMs);
  }
  #put<N extends keyof Data>(name: N, id: string, value: Tables[N] | undefined, withinMs?: number): void {
    (this.#data[name] as Table<Tables[N]>).apply(id, value ?? null);
    this.#save(name, id, value ?? null, withinMs);
  }
  #setItems<N extends keyof Data>(name: N, items: Lists[N][]): void {
    (this.#data[name] as List<Lists[N]>).items = items;
    this.#save(name, '', items);
  }
  /** A download that was under way when the program ended can be asked for again, and goes on from where it was. */
  #failCutDownloads(): void {
    for (const message of this.getFileMessages()) {
      if (message.out || message.file.fstate !== 'downloading') continue;
      message.file.fstate = 'failed';
      this.#messages.changed(message);
    }
  }

  /** Whatever may have a thumbnail. */
  *#pictures(): Generator<StoredMessage> {
    for (const log of [this.#messages, this.#data.outbox]) yield* log.ofKind('image', 'file');
  }

  /**
   * To be called from time to time, for a power cut, and at the end. Nothing is saved of colleagues who just stay, so this
   * tells until when they were there. The large file is in no hurry: the journal has it.
   */
  noteRunning(): void {
    this.#put('flags', RUNNING_FLAG, `${this.#now()}`, DAY_MS);
  }

  /** Whoever was there when the program ended was seen until then, and not only when they came. */
  #noteLastSeen(): void {
    const { peers } = this.#data;
    const ranUntil = Math.min(Number(this.getFlag(RUNNING_FLAG) ?? 0), this.#now()); // the clock may have been wrong
    const last = peers.values().reduce((latest, { lastSeen }) => Math.max(latest, lastSeen), ranUntil);
    for (const peer of peers.values())
      if (peer.online) peers.set(peer.deviceId, { ...peer, online: false, lastSeen: last });
  }

  #changedSince(time: number): StoredMessage[] {
    const log = [...this.#messages.chats.values()].flatMap(chat => [...chat.since(time)]);
    return log.filter(({ out, deleted, edited }) => out && (deleted || edited));
  }

  /** Whether colleagues know nothing yet of this device but that it is there. */
  get isUnused(): boolean {
    const { messages, groups, notes } = this.#data;
    const chats = [...messages.chats.values()].filter(({ id }) => id !== ANNOUNCE_CHAT_ID);
    return !groups.ids().length && !notes.items.length && !chats.some(chat => chat.last());
  }

  // People

  /** Merges the record over the stored one; a field given as undefined is removed. */
  upsertPeer(peer: PeerInfo): void {
    const known = this.getPeer(peer.deviceId);
    const now = merged(known, peer.online ? { ...peer, formerFp: undefined } : peer);
    this.#renameInReminders(peer.deviceId, known?.name, now.name);
    if (known?.name !== peer.name || known.bday !== peer.bday) this.#put('peers', peer.deviceId, now);
    else {
      this.#data.peers.set(peer.deviceId, now);
      this.#file.changed(PRESENCE_WITHIN_MS);
    }
  }
  /** Its messages stay. */
  deletePeer(deviceId: string): void {
    this.#put('avatars', deviceId, undefined);
    this.#put('peers', deviceId, undefined);
  }
  getPeer(deviceId: string): PeerInfo | undefined {
    return this.#data.peers.get(deviceId);
  }
  getPeers(): PeerInfo[] {
    return this.#data.peers.values();
  }
  getGroup(groupId: string): GroupInfo | undefined {
    return this.#data.groups.get(groupId);
  }
  getGroups(): GroupInfo[] {
    return this.#data.groups.values();
  }
  /** Merges like `upsertPeer`. */
  upsertGroup(group: GroupInfo): void {
    this.#renameInReminders(group.groupId, this.getGroup(group.groupId)?.name, group.name);
    this.#put('groups', group.groupId, merged(this.getGroup(group.groupId), group));
  }
  /** They begin with the name of their chat, behind "You → " where the user wrote the message. */
  #renameInReminders(chatId: string, was: string | undefined, name: string): void {
    const { items } = this.#data.reminders;
    const about = was === undefined || was === name ? [] : items.filter(one => one.chatId === chatId);
    for (const reminder of about) {
      const { text } = reminder;
      const at = [0, text.indexOf('→ ') + 2].find(place => text.startsWith(`${was}: `, place));
      if (at !== undefined) reminder.text = text.slice(0, at) + name + text.slice(at + was!.length);
    }
    if (about.length) this.#setItems('reminders', items);
  }
  /** With all that was written in it. */
  deleteGroup(groupId: string): void {
    for (const { id } of this.#messages.removeChat(groupId)) this.embeddings.delete(id);
    this.#save('messages', groupId, []);
    this.unread.forget(groupId);
    this.#put('groups', groupId, undefined);
  }
  setPeerAvatar(deviceId: string, hash: string, data: string): void {
    this.#put('avatars', deviceId, { hash, data });
  }
  getPeerAvatar(deviceId: string): PeerAvatar | undefined {
    return this.#data.avatars.get(deviceId);
  }
  getFingerprint(deviceId: string): string | undefined {
    return this.#data.fingerprints.get(deviceId);
  }
  /** What tells a device from others of its name; an old computer keeps it when the user forgets its key. */
  getCode(deviceId: string): string {
    return fpShort(this.getFingerprint(deviceId) ?? this.getPeer(deviceId)?.formerFp);
  }
  getFingerprints(): Map<string, string> {
    return new Map(this.#data.fingerprints.entries());
  }
  setFingerprint(deviceId: string, fingerprint: string): void {
    this.#put('fingerprints', deviceId, fingerprint);
  }
  /** The next contact with the device counts as the first. */
  deleteFingerprint(deviceId: string): void {
    const peer = this.getPeer(deviceId);
    const formerFp = this.getFingerprint(deviceId);
    if (peer && formerFp) this.#put('peers', deviceId, { ...peer, formerFp });
    this.#put('fingerprints', deviceId, undefined);
  }

  // Settings

  getFlag(key: string): string | undefined {
    return this.#data.flags.get(key);
  }
  setFlag(key: string, value: string): void {
    this.#put('flags', key, value);
  }
  getRemembered(): Record<string, string> {
    return Object.fromEntries(this.#data.remembered.entries());
  }
  /** Comes with nearly every word that is typed: the journal has it at once, and the large file is in no hurry. */
  remember(key: string, value: string): void {
    this.#put('remembered', key, value, PRESENCE_WITHIN_MS);
  }
  getFileFolder(chatId: string): string | undefined {
    return this.#data.fileFolders.get(chatId);
  }
  setFileFolder(chatId: string, folder: string | undefined): void {
    this.#put('fileFolders', chatId, folder);
  }
  isMuted(chatId: string): boolean {
    return this.#data.mutes.get(chatId) === true;
  }
  setMuted(chatId: string, muted: boolean): void {
    this.#put('mutes', chatId, muted || undefined);
  }
  getMutes(): Record<string, true> {
    return Object.fromEntries(this.#data.mutes.entries());
  }
  setChatPinned(chatId: string, pinned: boolean): void {
    this.#put('pinnedChats', chatId, pinned || undefined);
  }
  getPinnedChats(): Record<string, true> {
    return Object.fromEntries(this.#data.pinnedChats.entries());
  }
  /** Earliest first. */
  getReminders(): Reminder[] {
    return [...this.#data.reminders.items].sort((a, b) => a.at - b.at);
  }
  addReminder(reminder: Reminder): void {
    this.#setItems('reminders', [...this.#data.reminders.items, reminder]);
  }
  removeReminder(id: string): void {
    const { items } = this.#data.reminders;
    this.#setItems(
      'reminders',
      items.filter(reminder => reminder.id !== id),
    );
  }

  // Messages

  /** Also for one that the user deleted here: another copy of it must not bring it back. */
  hasMessage(id: string, author?: string): boolean {
    return this.#messages.get(id) !== undefined || this.wasDeleted(id, author);
  }
  /** Somebody else's message with the same id is another one. */
  wasDeleted(id: string, author?: string): boolean {
    const deleted = this.#data.deleted.get(id);
    return deleted === true || (deleted !== undefined && (author ?? deleted) === deleted);
  }
  getById(id: string): StoredMessage | undefined {
    return this.#messages.get(id);
  }
  /** The caller has made sure that the id is new. Answers what it pins, or the earlier pin that was waiting for it. */
  addMessage(message: StoredMessage): PinChange | undefined {
    this.#messages.add(message);
    this.#thumbs.add(message);
    this.embeddings.added(message);
    this.#save('messages', message.id, message);
    return this.#pin(message);
  }
  /** A pin marks its target, which must stand in the same chat. */
  #pin(message: StoredMessage): PinChange | undefined {
    const { peerId: chatId } = message;
    const isPin = message.kind === 'pin' && !message.deleted;
    // A colleague's message may come later than the pin that another one has put on it.
    if (!isPin && message.out) return;
    const refId = isPin ? message.pin.refId : message.id;
    // Nor does a pin that had to wait undo what was done since.
    const pin = latest(this.getPinsOf(refId).filter(({ peerId }) => peerId === chatId));
    if (!pin) return;
    const on = pin.pin.on === true;
    const target = this.getById(refId);
    if (target?.peerId === chatId) {
      target.pinned = on;
      this.touch(target);
    }
    return { chatId, refId, on };
  }
  /** A whole chat in its order; the operations below answer faster what is asked often. */
  getMessages(chatId: string): StoredMessage[] {
    return this.#messages.chat(chatId).all();
  }
  /** The messages of one kind in a chat, in its order. */
  getOfKind<K extends MessageKind>(chatId: string, kind: K): Message<K>[] {
    return this.#messages.chat(chatId).ofKind(kind);
  }
  /** The last messages of a chat, or those that stand before the one with the given id. */
  getMessagesPage(
    chatId: string,
    { before, limit = 300 }: { before?: string; limit?: number } = {},
  ): MessagePage {
    return this.#messages.page(chatId, before, limit);
  }
  deleteLocalMessage(id: string): boolean {
    const message = this.getById(id);
    if (!message) return false;
    this.leftFiles.add([message]);
    this.#messages.remove(id);
    this.embeddings.delete(id);
    this.#waiting.keep(message); // first: the program may end between the two
    this.#save('messages', id, null);
    if (!isReceived(message)) return true;
    const { deleted } = this.#data;
    this.#put('deleted', id, authorOf(message));
    for (const old of deleted.ids().slice(0, -MAX_DELETED)) this.#put('deleted', old, undefined);
    this.#keepDeleted(message.peerId, [[authorOf(message), message.ts]]);
    return true;
  }
  /** Deletes the history; what a group wrote into its notebook is none. */
  clearLocal(chatId: string): void {
    const notebook: StoredMessage[] = [
      notebookChanges(this.getOfKind(chatId, 'note-update')),
      latest(this.getOfKind(chatId, 'note-lock')) ?? [],
    ].flat();
    const authors = this.#messages.chat(chatId).newest();
    this.leftFiles.add(this.getOfKind(chatId, 'file'));
    const removed = this.#messages.removeChat(chatId);
    for (const { id } of removed) this.embeddings.delete(id);
    for (const message of removed) if (!notebook.includes(message)) this.#waiting.keep(message);
    this.#save('messages', chatId, []);
    if (authors.length) this.#keepDeleted(chatId, authors);
    for (const message of notebook) this.addMessage(message);
    this.unread.forget(chatId);
  }
  /** History sync would bring back whatever is newer than the newest message held here. */
  #keepDeleted(chatId: string, upTo: [author: string, ts: number][]): void {
    const known = new Map(this.#data.deletedUpTo.get(chatId));
    for (const [author, ts] of upTo) known.set(author, Math.max(ts, known.get(author) ?? 0));
    this.#put('deletedUpTo', chatId, [...known]);
  }

  // Delivery

  /** A message of this device's user, also one that they removed here before everybody had it. */
  getOwn(id: string): StoredMessage | undefined {
    const message = this.getById(id) ?? this.#data.outbox.get(id);
    return message?.out ? message : undefined;
  }
  /** Answers the message, or nothing for a step back. */
  setState(id: string, state: DeliveryState, readTs?: number): StoredMessage | undefined {
    const message = this.getById(id) ?? this.getOwn(id);
    const before = message?.state;
    if (!message || !advance(message, state, readTs)) return;
    if (message.state !== before || readTs) this.touch(message);
    return message;
  }
  /**
   * Own messages that arrived become read, and their ids are answered; the others are still to be sent, as is what was
   * changed in some.
   */
  markReadUpTo(chatId: string, upToTs: number, readTs: number): string[] {
    const untold = new Set(this.getUntold(chatId).map(({ id }) => id));
    const read = this.#messages
      .chat(chatId)
      .marked('unread')
      .filter(({ id, ts }) => ts <= upToTs && !untold.has(id));
    for (const { id } of read) this.setState(id, 'read', readTs);
    return read.map(message => message.id);
  }
  /** Notes in the message's delivery map that it was sent to this device, or has arrived there. */
  noteDelivery(message: StoredMessage, deviceId: string, hasIt: boolean): void {
    const section = this.#sectionOf(message);
    this.#data[section].noteDelivery(message, deviceId, hasIt);
    this.#changed(); // Without the receipt it is sent again, and acknowledged again.
    if (section === 'outbox') this.#waiting.tidy(message);
  }
  /**
   * Own messages of a chat that the peer hasn't acknowledged. Of a group, or the announcements, those that this reader
   * lacks, also from before they were there.
   */
  getPending(chatId: string, reader?: string): StoredMessage[] {
    return this.#waiting.messages(chatId, reader);
  }
  /** Whether a reader of a group has any own message of it. */
  hasReached(chatId: string, reader: string): boolean {
    return this.#messages.chat(chatId).hasReached(reader);
  }
  /** Notes that these devices, too, have yet to hear something. */
  addUntold(news: News, deviceIds: string[]): void {
    this.#waiting.addUntold(news, deviceIds);
  }
  /** What a device has yet to hear. */
  getUntold(deviceId: string): News[] {
    return this.#waiting.untold(deviceId);
  }
  wasTold(news: News, deviceId: string): void {
    this.#waiting.wasTold(news, deviceId);
  }
  /** The newest message received in a chat, of those up to a time: from its peer, or in a group from a member. */
  newestReceived(chatId: string, from = chatId, upToTs?: number): StoredMessage | undefined {
    return this.#messages.chat(chatId).newestFrom(from, upToTs);
  }
  /** Its time, also when it was deleted here. */
  newestReceivedTs(chatId: string, from = chatId): number {
    return Math.max(this.#deletedUpTo(chatId, from), this.newestReceived(chatId, from)?.ts ?? 0);
  }
  #deletedUpTo(chatId: string, from: string): number {
    return this.#data.deletedUpTo.get(chatId)?.find(([author]) => author === from)?.[1] ?? 0;
  }
  /** The time behind which somebody may have written what is missing here. */
  historyUpTo(chatId: string, from = chatId): number {
    const reached = this.#data.historyUpTo.get(historyOf(chatId, from));
    return reached === undefined
      ? this.newestReceivedTs(chatId, from)
      : Math.max(reached, this.#deletedUpTo(chatId, from));
  }
  /**
   * To be called with the time of the last message that came back at once. When some of them were missing here, more
   * may follow behind it, older than what is written meanwhile.
   */
  setHistoryUpTo(chatId: string, from: string, last: number | undefined, wereMissing: boolean): void {
    const id = historyOf(chatId, from);
    const reached = this.#data.historyUpTo.get(id);
    if (wereMissing) this.#put('historyUpTo', id, last);
    // The same answer may come twice, and says nothing of what follows it.
    else if (reached !== undefined && last !== reached) this.#put('historyUpTo', id, undefined);
  }
  hasWrittenIn(chatId: string): boolean {
    return this.#messages.chat(chatId).hasOwn;
  }
  /** What history sync hands over: own messages newer than `sinceTs`, oldest first. */
  getOwnSince(chatId: string, sinceTs: number, limit = 200): StoredMessage[] {
    return this.#messages.chat(chatId).ownSince(sinceTs, limit);
  }

  // Files

  getUnsent(): [id: string, file: UnsentFile][] {
    return this.#data.unsent.entries();
  }
  setUnsent(id: string, file: UnsentFile | undefined): void {
    this.#put('unsent', id, file);
  }
  /** Merges the patch over the message's file part; a field given as undefined is removed. */
  updateFile(id: string, patch: Partial<StoredFile>): StoredMessage | undefined {
    const message = this.getById(id) ?? this.getOwn(id);
    const file = fileOf(message);
    if (message && file) this.touch(Object.assign(message, { file: merged(file, patch) }));
    return message;
  }
  /** The small picture of a message, as it travels with it. */
  getThumb(message: StoredMessage): string | undefined {
    const file = fileOf(message);
    return file && this.#thumbs.read(file);
  }
  /** Notes how much of a file is here while it is being fetched. */
  setReceived(id: string, received: number): void {
    const message = this.getById(id);
    const file = fileOf(message);
    if (!message || !file) return;
    file.received = received;
    this.#messages.changed(message);
    this.#save('messages', id, message, PROGRESS_WITHIN_MS);
  }
  /** Every message with a file part, over all chats. */
  getFileMessages(): FileMessage[] {
    return [...this.#messages.ofKind('file', 'image', 'voice')].filter(
      (message): message is typeof message & FileMessage => !!fileOf(message),
    );
  }
  /** Own files on this computer that colleagues may fetch, also of messages that the user removed here. */
  getSentFiles(): FileMessage[] {
    return [...this.#data.outbox.ofKind('file', 'image', 'voice'), ...this.getFileMessages()].filter(
      (message): message is FileMessage => message.out && isServed(fileOf(message)),
    );
  }
  /** The messages by which this device's user has sent a file, also those that they removed here. */
  getSentAs(fileId: string): StoredMessage[] {
    return [this.#data.outbox, this.#messages]
      .flatMap(log => log.about(fileId).ofKind('file', 'image', 'voice'))
      .filter(({ out }) => out);
  }
  /** Whether somebody may still fetch the file of a message. */
  isFileAwaited(message: StoredMessage): boolean {
    return this.#waiting.isForFile(message);
  }

  // Views

  /** One list until the next change; callers only read it. Nobody can do open tasks of a group that they left. */
  getTasks(): TaskView[] {
    this.#tasks ??= this.#readTasks(this.#messages);
    return this.#tasks;
  }
  hasTask(taskId: string): boolean {
    return this.#messages.about(taskId).ofKind('task').length > 0;
  }
  /** One of them as it is now; hundreds may be changed one after the other. */
  getTask(taskId: string): TaskView | undefined {
    return this.#readTasks(this.#messages.about(taskId))[0];
  }
  /** What a task is called now, whatever it was called when it was given. */
  getTitle(message: Message<'task'>): string {
    return taskNow(this.#messages, message).title;
  }
  #readTasks(log: Parameters<typeof tasksOf>[0]): TaskView[] {
    return tasksOf(log).filter(task => !isOpenTask(task) || !this.getGroup(task.chatId)?.left);
  }
  /** Nobody is expected at what a group does after they left it, or would hear when it is called off. */
  getEvents(): EventView[] {
    const now = this.#now();
    return eventsOf(this.#messages, chatId => this.getGroup(chatId)?.members).filter(
      ({ at, chatId }) => at < now || !this.getGroup(chatId)?.left,
    );
  }
  getDailyActivity(start: number, end: number): DailyActivity {
    return activityOf(this.#messages, start, end);
  }
  /** The messages that pin one or take the pin off, in whatever chat they stand. */
  getPinsOf(refId: string): Message<'pin'>[] {
    return this.#messages.about(refId).ofKind('pin');
  }
  getAnswersTo(refId: string): Message<'text'>[] {
    return this.#messages.about(refId).ofKind('text');
  }
  getPinned(chatId: string): StoredMessage[] {
    return this.#messages.chat(chatId).marked('pinned');
  }
  getNote(chatId: string): NotebookView {
    const changes = [...this.getOfKind(chatId, 'note-update'), ...this.getOfKind(chatId, 'note-lock')];
    return notebookOf(chatId, changes, this.#now());
  }
  getSummary(): ChatSummary[] {
    const { messages, peers, groups } = this.#data;
    const chatIds = new Set([...messages.chats.keys(), ...peers.ids(), ...groups.ids()]);
    return [...chatIds].map(peerId => ({
      peerId,
      last: this.getLast(peerId),
      ...this.unread.of(peerId),
    }));
  }
  /** What the list shows of a chat where nothing waits. */
  getLast(chatId: string): StoredMessage | null {
    return this.#messages.chat(chatId).last() ?? null;
  }
  texts(): Iterable<StoredMessage> {
    return textsOf(this.#messages);
  }
  recentTexts(takes: (message: StoredMessage) => boolean, limit: number): StoredMessage[] {
    return recentTexts(this.#messages, takes, limit);
  }

  // Personal notes

  getNotes(): NoteSummary[] {
    return summarizeNotes(this.#data);
  }
  createNote(name: string, id: string, ts: number): PersonalNote {
    const note = { id, name: name.trim() || 'Ghi chú', ts };
    this.#setItems('notes', [...this.#data.notes.items, note]);
    return note;
  }
  renameNote(id: string, name: string): void {
    const { items } = this.#data.notes;
    const note = items.find(item => item.id === id);
    if (!note || !name.trim()) return;
    this.#renameInReminders(noteChatId(id), note.name, name.trim());
    note.name = name.trim();
    this.#setItems('notes', items);
  }
  deleteNote(id: string): void {
    const { items } = this.#data.notes;
    this.#setItems(
      'notes',
      items.filter(note => note.id !== id),
    );
    this.clearLocal(noteChatId(id));
  }

  // Assistant chats

  /** In the order of creation, the single chat of older versions last. */
  getAiChats(): AiChatInfo[] {
    const chats = this.#data.aiChats.items.map(chat => ({ ...chat, id: AI_CHAT_PREFIX + chat.id }));
    const [first] = this.getMessages(AI_ASSISTANT_PEER);
    return first ? [...chats, { id: AI_ASSISTANT_PEER, name: '', ts: first.ts }] : chats;
  }
  createAiChat(id: string, ts: number): AiChatInfo {
    const chat = { id, name: '', ts };
    this.#setItems('aiChats', [...this.#data.aiChats.items, chat]);
    return { ...chat, id: AI_CHAT_PREFIX + id };
  }
  renameAiChat(chatId: string, name: string): void {
    const chat = this.#aiChat(chatId);
    const wanted = name.trim().slice(0, 80);
    if (!chat || !wanted) return;
    chat.name = wanted;
    this.#setItems('aiChats', this.#data.aiChats.items);
  }
  aiChatHasName(chatId: string): boolean {
    return this.#aiChat(chatId)?.name !== '';
  }
  deleteAiChat(chatId: string): void {
    const { items } = this.#data.aiChats;
    this.#setItems(
      'aiChats',
      items.filter(chat => AI_CHAT_PREFIX + chat.id !== chatId),
    );
    this.clearLocal(chatId);
  }
  #aiChat(chatId: string): AiChatInfo | undefined {
    return this.#data.aiChats.items.find(chat => AI_CHAT_PREFIX + chat.id === chatId);
  }

  // Search

  /** In one chat, or in all. */
  searchMessages(query: string, chatId = ''): StoredMessage[] {
    return searchIn(
      this.#messages,
      chatId ? [this.#messages.chat(chatId)] : this.#messages.chats.values(),
      query,
    );
  }
  searchNotes(query: string): StoredMessage[] {
    const notes = [...this.#messages.chats.values()].filter(chat => isNoteChat(chat.id));
    return searchIn(this.#messages, notes, query);
  }
}

const historyOf = (chatId: string, author: string) => `${chatId} ${author}`;

/** Keeps every field as a plain one, whatever its name. */
const merged = <T extends object>(old: T | undefined, patch: Partial<T>): T =>
  Object.fromEntries(Object.entries({ ...old, ...patch }).filter(([, value]) => value !== undefined)) as T;
