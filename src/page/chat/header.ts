/** The head of the open chat. */
import type { ChatRecord } from '../state.ts';

/** Avatar, name and status line. */
export function drawChatHeader(_chat: ChatRecord) {}
/** Only the status line; nothing when another chat is open. */
export function updateHeaderStatus(_chat: ChatRecord) {}
/** An error in place of the status line, for four seconds. */
export function showHeaderError(_text: string) {}
