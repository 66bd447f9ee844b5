/** The conversation list in the second column. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

/** One line for a message, in lists and quotes. */
export function previewText(_message: StoredMessage | null | undefined): string {
  return '';
}

/** Every conversation in the order of the list. */
export function sortedChats(): ChatRecord[] {
  return [];
}

/** Redraws the list in the next frame; with a text, it also becomes the filter for names. */
export function renderChatList(_filter?: string) {}
