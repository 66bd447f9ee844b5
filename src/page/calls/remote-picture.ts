import type { Call } from './call.ts';

const LOOK_EVERY_MS = 500;
/** A screen on which nothing moves is still sent once a second. */
const MAX_LOOKS_WITHOUT_FRAME = 4;

/**
 * Keeps `remoteVideoLive`. A peer that switches its video off sends no more frames; the track itself neither ends nor
 * reports it.
 */
export function watchPicture(
  { track, receiver }: Pick<RTCTrackEvent, 'track' | 'receiver'>,
  call: Call,
  { after, show }: { after: (ms: number, run: () => void) => unknown; show: () => void },
) {
  let lastFrame = 0;
  let looksWithout = 0;

  function check() {
    const isLive = track.readyState === 'live' && !track.muted && looksWithout < MAX_LOOKS_WITHOUT_FRAME;
    if (call.over || isLive === call.remoteVideoLive) return;
    call.remoteVideoLive = isLive;
    show();
  }
  function look() {
    if (call.over || track.readyState === 'ended') return;
    const frame = receiver.getSynchronizationSources()[0]?.timestamp ?? lastFrame;
    looksWithout = frame === lastFrame ? looksWithout + 1 : 0;
    lastFrame = frame;
    check();
    after(LOOK_EVERY_MS, look);
  }
  for (const change of ['mute', 'unmute', 'ended'] as const) track.addEventListener(change, check);
  look();
}
