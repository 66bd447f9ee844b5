/** By message, how often another program may have changed the file since: the browser asks for each address only once. */
const changes = new Map<string, number>();
export const mediaChanged = (messageId: string) =>
  void changes.set(messageId, (changes.get(messageId) ?? 0) + 1);

/**
 * The address of the user's own picture, voice clip or thumbnail. The page names only the message; the back end knows
 * the file. Empty in the demo, which has no files.
 */
export function mediaUrl(messageId: string, part: 'file' | 'preview' | 'thumb'): string {
  // The bridge leaves the root here: it holds this start's own token where the page comes over the network.
  const root = document.documentElement.dataset.media;
  const change = changes.get(messageId);
  return root ? `${root}${part}/${encodeURIComponent(messageId)}${change ? `?${change}` : ''}` : '';
}

/** Gives microphone, camera or screen back. */
export function stopStream(stream: MediaStream | null | undefined) {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
