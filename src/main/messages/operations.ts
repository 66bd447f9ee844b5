import { randomUUID } from 'node:crypto';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { ToPage } from '../../shared/bridge/index.ts';
import type * as contract from '../../shared/bridge/messages.ts';
import { asText, asTexts, fields } from '../../shared/fields.ts';
import { readReply } from '../../shared/messages/bodies.ts';
import { isLocalChat } from '../../shared/messages/chats.ts';
import { fileOf, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import type { PeerEntry } from '../../shared/people.ts';
import { HOUR_MS } from '../../shared/units.ts';
import type { Chat } from '../lan/chat.ts';
import type { Discovery } from '../lan/discovery/discovery.ts';
import { correctQuote } from '../lan/messages/quotes.ts';
import type { Platform } from '../platform/types.ts';
import { CodedError } from '../refusal.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Notifications } from '../shell/notices/notifications.ts';
import type { Store } from '../store/store.ts';
import { isYetToArrive } from '../store/waiting.ts';
import type { Arrivals } from './arrivals.ts';
import { callOperations } from './call-operations.ts';
import type { Files } from './files.ts';
import { createForwarding } from './forward.ts';
import { groupOperations } from './group-operations.ts';
import type { Names } from './names.ts';
import type { SendStructured } from './send.ts';
import { sharedItemOperations } from './shared-items.ts';

const LONGEST_DAY_MS = 48 * HOUR_MS;

export interface MessageDeps {
  store: Store;
  chat: Chat;
  discovery: Pick<Discovery, 'peers' | 'probe' | 'sweep'>;
  files: Files;
  arrivals: Arrivals;
  send: SendStructured;
  names: Names;
  getSelf: () => { deviceId: string; name: string };
  platform: Pick<Platform, 'pickFiles' | 'openPath' | 'reveal' | 'captureSources'>;
  /** Lets the user choose a picture and answers it as a small square, or null. */
  pickAvatar: () => Promise<string | null>;
  notifications: Pick<Notifications, 'notifyMissedCall'>;
  t: Translate;
  toPage: Pick<ToPage, 'onMessageState'>;
  now: () => number;
}

/** Everything that the page asks of chats, groups, files, shared items, notes and calls. */
export function messageOperations(deps: MessageDeps): Handlers<typeof contract.messages> {
  return {
    ...conversationOperations(deps),
    ...peerOperations(deps),
    ...groupOperations(deps),
    ...fileOperations(deps),
    ...sharedItemOperations(deps),
    ...noteOperations(deps),
    ...callOperations(deps),
  };
}

function conversationOperations(deps: MessageDeps): Handlers<typeof contract.conversations> {
  const { store, chat, files } = deps;
  function recall(messageId: string): StoredMessage | undefined {
    const file = fileOf(store.getById(messageId));
    const message = chat.recall(messageId);
    if (file && message?.deleted) void files.offers.withdraw(file);
    return message;
  }
  return {
    getSummary: () => store.getSummary(),
    getLast: chatId => store.getLast(asText(chatId)),
    getMessages(chatId, page) {
      const { before, limit } = fields(page);
      const messages = store.getMessagesPage(asText(chatId), {
        before: typeof before === 'string' ? before : undefined,
        limit: typeof limit === 'number' ? limit : undefined,
      });
      // What they quote may have been taken back since they came.
      for (const message of messages.items) correctQuote(message, deps);
      return messages;
    },
    send: (chatId, text, reply, mentions) =>
      deps.send(asText(chatId), 'text', asText(text), {
        ...readReply(reply),
        ...(Array.isArray(mentions) && mentions.length && { mentions: asTexts(mentions) }),
      }),
    forwardMessage: createForwarding(deps),
    recall: messageId => recall(asText(messageId)),
    editMessage: (messageId, text) => chat.editMessage(asText(messageId), asText(text)),
    deleteForMe(messageId) {
      const message = store.getById(asText(messageId));
      const file = fileOf(message);
      // Else it would still arrive, with nothing left here to take back. What only tells of a change still goes out.
      if (message && traitsOf(message).notifies && isYetToArrive(message)) recall(message.id);
      const isDeleted = store.deleteLocalMessage(asText(messageId));
      if (message) deps.arrivals.deletedHere(message);
      if (file) void files.dropPart(file);
      return isDeleted;
    },
    clearLocalHistory(chatId) {
      const received = store.getMessages(asText(chatId)).flatMap(message => fileOf(message) ?? []);
      store.clearLocal(asText(chatId));
      for (const file of received) void files.dropPart(file);
      return true;
    },
    searchMessages: (query, chatId) => store.searchMessages(asText(query), asText(chatId ?? '')),
    markRead(chatId, foundId) {
      deps.arrivals.seen(asText(chatId), asText(foundId ?? ''));
      const { late } = store.unread.of(asText(chatId));
      if (late && !late.deleted) return; // its author would take it for read
      if (!isLocalChat(chatId) && !store.getGroup(asText(chatId))) chat.sendRead(asText(chatId));
    },
    sendTyping(id) {
      const chatId = asText(id);
      if (isLocalChat(chatId)) return;
      if (store.getGroup(chatId)) chat.sendGroupTyping(chatId);
      else chat.sendTyping(chatId);
    },
    setMute: (chatId, muted) => store.setMuted(asText(chatId), !!muted),
    getMutes: () => store.getMutes(),
    setChatPinned: (chatId, pinned) => store.setChatPinned(asText(chatId), !!pinned),
    getPinnedChats: () => store.getPinnedChats(),
    getDailyActivity(start, end) {
      const length = Number(end) - Number(start);
      // Longer than any day: the calendar never asks for it, and it would count the whole log.
      if (!(length > 0 && length <= LONGEST_DAY_MS)) return { chats: 0, messages: 0, calls: 0 };
      return store.getDailyActivity(Number(start), Number(end));
    },
  };
}

function peerOperations({ store, discovery, chat }: MessageDeps): Handlers<typeof contract.peers> {
  return {
    getPeers() {
      // The stored order, and everyone who isn't heard from counts as away.
      const peers = new Map<string, PeerEntry>();
      for (const peer of store.getPeers()) peers.set(peer.deviceId, { ...peer, online: false });
      for (const peer of discovery.peers.values()) peers.set(peer.deviceId, { ...peer });
      for (const [deviceId, peer] of peers) {
        peer.avatar = store.getPeerAvatar(deviceId)?.data;
        peer.code = store.getCode(deviceId);
        peer.keyChanged = chat.isKeyWarned(deviceId); // a page opened anew has missed the event
      }
      return [...peers.values()];
    },
    getPeerFingerprint: deviceId => store.getFingerprint(asText(deviceId)) ?? null,
    addManualIp: address => discovery.probe(asText(address).trim()),
    sweepNetwork: () => discovery.sweep(),
  };
}

function fileOperations({ files, platform }: MessageDeps): Handlers<typeof contract.files> {
  /** The user may have moved or deleted it. */
  const existing = async (messageId: unknown): Promise<string> => {
    const path = await files.pathOf(asText(messageId));
    if (!path) throw new CodedError<contract.FileRefusal>('notFound');
    return path;
  };

  return {
    pickFiles: async chatId => files.sendFiles(asText(chatId), await platform.pickFiles({ multiple: true })),
    sendFiles: async (chatId, paths) =>
      (await files.sendFiles(asText(chatId), asTexts(paths))).filter(message => message !== null),
    pasteImage: (chatId, png) => (isFilled(png) ? files.sendPicture(asText(chatId), png) : null),
    async sendVoice(chatId, recording, seconds) {
      if (typeof chatId !== 'string' || !isFilled(recording)) return null;
      return files.sendVoice(chatId, recording, Number(seconds) || 0).catch(error => {
        console.error('[file]', error.message);
        return null;
      });
    },
    acceptFile: messageId => files.acceptFile(asText(messageId)),
    async openFile(messageId) {
      const fault = await platform.openPath(await existing(messageId));
      if (!fault) return;
      console.error('[file]', fault);
      throw new CodedError<contract.FileRefusal>('openFailed');
    },
    showInFolder: async messageId => platform.reveal(await existing(messageId)),
  };
}
const isFilled = (bytes: unknown): bytes is Uint8Array => bytes instanceof Uint8Array && bytes.length > 0;

function noteOperations({ store, now }: MessageDeps): Handlers<typeof contract.notes> {
  return {
    listNotes: () => store.getNotes(),
    searchNotes: query => store.searchNotes(asText(query)),
    createNote: name => store.createNote(asText(name), randomUUID(), now()),
    renameNote(id, name) {
      store.renameNote(asText(id), asText(name));
      return store.getNotes();
    },
    deleteNote(id) {
      store.deleteNote(asText(id));
      return store.getNotes();
    },
  };
}
