/**
 * The address of the user's own picture, voice clip or thumbnail. The page names only the message; the back end knows
 * the file. Empty in the demo, which has no files.
 */
export function mediaUrl(messageId: string, part: 'file' | 'preview' | 'thumb'): string {
  // The bridge leaves the root here: it holds this start's own token where the page comes over the network.
  const root = document.documentElement.dataset.media;
  return root ? `${root}${part}/${encodeURIComponent(messageId)}` : '';
}

/** Gives microphone, camera or screen back. */
export function stopStream(stream: MediaStream | null | undefined) {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
