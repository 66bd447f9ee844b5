/** Pinned messages and the bar above the timeline. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

/** Shows the newest pinned message of the open chat, or hides the bar. */
export async function updatePinBar(_chat: ChatRecord | undefined) {}
/** Pins or unpins a message of the open chat. */
export async function doPin(_message: StoredMessage, _on: boolean) {}
