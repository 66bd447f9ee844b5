import { stopStream } from '../ui/media.ts';
import type { Call } from './call.ts';

/**
 * Sends what the microphone hears. A headset may be pulled out during the call: then the next microphone takes over, or
 * the user is told that there is none, and doesn't go on talking unheard.
 */
export function sendSound(call: Call, openMicrophone: () => Promise<MediaStream | null>) {
  // It stays the same stream, since the other side knows sound and pictures by it.
  const stream = call.localStream!;

  function keepUp(sender: RTCRtpSender, lost: MediaStreamTrack) {
    lost.addEventListener('ended', async () => {
      if (call.over) return;
      const opened = await openMicrophone();
      const next = opened?.getAudioTracks()[0];
      if (!next || call.over) return stopStream(opened);
      stream.removeTrack(lost);
      stream.addTrack(next);
      next.enabled = !call.muted;
      keepUp(sender, next);
      await sender.replaceTrack(next).catch(() => {}); // it refuses only when the call has just ended
    });
  }
  for (const track of stream.getTracks()) keepUp(call.pc!.addTrack(track, stream), track);
}
