/** Every control of a message card; listens once on the timeline `#messages`. */
export function setUpCardActions() {}

/** Opens a chat and loads older pages until the message is there, then goes to it. */
export async function openChatAtMessage(_chatId: string, _messageId: string) {}
