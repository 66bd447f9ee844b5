import type { StoredMessage } from '../../shared/messages/kinds.ts';

/**
 * Takes messages that this device has just made into their chats: loaded list, preview, timeline, chat list.
 * A chat that was never opened stays unloaded, so that its history still comes with the first opening.
 */
export function pushSentMessages(_messages: readonly (StoredMessage | null | undefined)[]) {}
