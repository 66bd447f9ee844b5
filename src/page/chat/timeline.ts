/** The scrolling column of the open chat. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

/** Draws the whole timeline and goes to its end. */
export function renderMessages(_chat: ChatRecord) {}

/** Shows a message that was just added to the open chat; does nothing for other chats. */
export function appendMessage(_chat: ChatRecord, _message: StoredMessage) {}

/** Redraws one message of the open chat in place; its row goes when the message is no longer loaded. */
export function refreshBubble(_chatId: string, _messageId: string) {}
export function refreshPollBubble(_chat: ChatRecord | undefined, _pollId: string) {}
export function refreshEventBubble(_chat: ChatRecord | undefined, _eventId: string) {}
/** Redraws only the time and the delivery mark of a message. */
export function updateMessageDom(_message: StoredMessage) {}

/** Puts the page before the oldest loaded message on top; what is seen stays in place. */
export async function loadOlderMessages(_chat: ChatRecord) {}

/** The drawn row of a message, or the tile of an album picture. */
export const rowOf = (messageId: string): HTMLElement | null => document.getElementById(`m:${messageId}`);
/** Scrolls to a drawn message and highlights it; answers whether it is drawn. */
export function jumpToMsg(_messageId: string): boolean {
  return false;
}
