/** Sets or withdraws the user's reaction and redraws the message. */
export async function sendReaction(_chatId: string, _refId: string, _emoji: string, _on: boolean) {}
