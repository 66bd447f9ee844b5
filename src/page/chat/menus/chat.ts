import type { ChatRecord } from '../../state.ts';

/** The header's "more" menu of the open chat, below its button. */
export function openChatMenu(_button: HTMLElement) {}
/** The menu of a row in the chat list, by right click or the menu key. */
export function openChatItemMenu(_chat: ChatRecord, _event: Event) {}
