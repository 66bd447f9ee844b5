import { stopStream } from '../ui/media.ts';
import type { Call } from './call.ts';

/**
 * Sends what the microphone hears. A headset may be pulled out during the call: then the next microphone takes over, or
 * the user is told that there is none, and is heard again as soon as there is one.
 */
export function sendSound(call: Call, openMicrophone: () => Promise<MediaStream | null>) {
  // It stays the same stream, since the other side knows sound and pictures by it.
  const stream = call.localStream!;

  async function takeNext(sender: RTCRtpSender, lost: MediaStreamTrack) {
    call.findMicrophone = null;
    const opened = await openMicrophone();
    const next = opened?.getAudioTracks()[0];
    if (call.over) return stopStream(opened);
    if (!next) {
      call.findMicrophone = () => takeNext(sender, lost);
      return;
    }
    stream.removeTrack(lost);
    stream.addTrack(next);
    next.enabled = !call.muted;
    keepUp(sender, next);
    await sender.replaceTrack(next).catch(() => {}); // it refuses only when the call has just ended
  }
  const keepUp = (sender: RTCRtpSender, track: MediaStreamTrack) =>
    track.addEventListener('ended', () => takeNext(sender, track));

  for (const track of stream.getTracks()) keepUp(call.pc!.addTrack(track, stream), track);
}
