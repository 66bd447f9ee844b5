/** Chat ids: a peer's device id, a group id, or one of the reserved ids below. */

/** The company announcement channel. */
export const ANNOUNCE_CHAT_ID = 'announce';
/** The user's own tasks and events. */
export const SELF_CHAT_ID = 'self';
/** The single assistant chat of older versions. */
export const AI_ASSISTANT_PEER = 'ai:assistant';

/** Every assistant chat, the old single one included. */
export const isAiPeer = (chatId: unknown): boolean => typeof chatId === 'string' && chatId.startsWith('ai:');

/** Each personal note is a chat of its own. */
export const noteChatId = (noteId: string): string => `note:${noteId}`;
export const isNoteChat = (chatId: unknown): boolean =>
  typeof chatId === 'string' && chatId.startsWith('note:');

/** Chats that never leave this device: no packet, no read or typing mark. */
export const isLocalChat = (chatId: unknown): boolean =>
  chatId === SELF_CHAT_ID || isAiPeer(chatId) || isNoteChat(chatId);

/** Chats whose id is that of a device or group. */
export const isWithOthers = (chatId: unknown): boolean => chatId !== ANNOUNCE_CHAT_ID && !isLocalChat(chatId);
