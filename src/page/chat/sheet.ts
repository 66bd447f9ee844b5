/** Opens a received or own file. */
export async function openFile(_messageId: string) {}
