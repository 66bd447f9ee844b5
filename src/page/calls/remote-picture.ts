import type { Call } from './call.ts';

const LOOK_EVERY_MS = 500;
/** A screen on which nothing moves is still sent at least once a second. */
const MAX_LOOKS_WITHOUT_FRAME = 4;

/**
 * Keeps `remoteVideoLive`. Only the frames tell: when the other side switches its picture off, the track neither ends
 * nor is muted, and after two offers at the same moment it counts as muted all the time.
 */
export function watchPicture(
  { track, receiver }: RTCTrackEvent,
  call: Call,
  { after, show }: { after: (ms: number, run: () => void) => unknown; show: () => void },
) {
  let lastFrame: number | undefined;
  let looksWithout = MAX_LOOKS_WITHOUT_FRAME;
  function look() {
    if (call.over) return;
    const frame = receiver.getSynchronizationSources()[0]?.timestamp;
    looksWithout = frame === undefined || frame === lastFrame ? looksWithout + 1 : 0;
    lastFrame = frame;
    const isLive = track.readyState === 'live' && looksWithout < MAX_LOOKS_WITHOUT_FRAME;
    if (isLive !== call.remoteVideoLive) {
      call.remoteVideoLive = isLive;
      show();
    }
    after(LOOK_EVERY_MS, look);
  }
  look();
}
