import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

export async function openForwardModal(_message: StoredMessage) {}

/** Lets the user choose chats. Always settles: with the chosen ids, or with null when cancelled. */
export async function pickChats(_options: {
  title: string;
  hint: string;
  action: string;
  chats: readonly ChatRecord[];
}): Promise<string[] | null> {
  return null;
}
