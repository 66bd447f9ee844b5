import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

/** Draws the composer into `#chatComposer` and listens to it. */
export function setUpComposer() {}

/** Before another chat opens: keeps the text as a draft, ends reply, edit, recording and mention list. */
export function leaveComposer(_chatId: string) {}
/** After a chat became the open one: its labels and its draft. */
export function enterComposer(_chat: ChatRecord) {}
export function focusComposer() {}

/** Placeholder and button titles for the open chat, a note, or an edit. */
export function updateComposerContext(_chat: ChatRecord | undefined) {}

export function setReply(_message: StoredMessage) {}
export function clearReply() {}
export function startEdit(_message: StoredMessage) {}
export function clearEdit() {}

export async function sendMessage() {}
export async function postAnnounceMessage() {}
