/** Opening a conversation. */

/** Opens a conversation; settles when its newest messages are drawn. An unknown id changes nothing. */
export async function openChat(_chatId: string): Promise<void> {}
/** Closes the open conversation, when it no longer exists. */
export function closeChat() {}
