export async function openPollModal() {}
