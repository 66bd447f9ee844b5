/** The picture that this side sends: its camera, a screen, or none. */
import { stopStream } from '../ui/media.ts';
import type { Call, VideoMode } from './call.ts';

const MAX_BITRATE = { camera: 4_000_000, screen: 8_000_000 };

export interface VideoDeps {
  /** They answer null when nothing was chosen, or it can't be had; the user has been told. */
  open: Record<Exclude<VideoMode, 'off'>, (call: Call) => Promise<MediaStream | null>>;
  show: () => void;
}

export async function setVideoSource(call: Call | null, mode: VideoMode, deps: VideoDeps) {
  if (call?.state !== 'active' || call.togglingVideo) return;
  call.togglingVideo = true;
  try {
    if (mode === 'off') await stopVideo(call, deps);
    else await sendVideo(call, mode, deps);
  } finally {
    call.togglingVideo = false;
  }
}

async function stopVideo(call: Call, { show }: VideoDeps) {
  stopStream(call.videoStream);
  call.videoStream = null;
  call.videoMode = 'off';
  show();
  await put(call, null);
}

async function sendVideo(call: Call, mode: keyof typeof MAX_BITRATE, deps: VideoDeps) {
  const stream = await deps.open[mode](call);
  const track = stream?.getVideoTracks()[0];
  if (!stream || !track || call.over) return stopStream(stream);
  stopStream(call.videoStream);
  call.videoStream = stream;
  call.videoMode = mode;
  deps.show();
  // The system has a button of its own that ends a shared screen.
  track.addEventListener('ended', () => {
    if (!call.over && call.videoStream === stream) void stopVideo(call, deps);
  });
  if (call.videoSender) await put(call, track);
  else call.videoSender = call.pc!.addTrack(track, call.localStream!); // leads to a new offer, once in a call
  await applyBitrate(call, mode);
}

/** Changes the picture without a word to the other side. It refuses only when the call has just ended. */
const put = (call: Call, track: MediaStreamTrack | null) =>
  call.videoSender?.replaceTrack(track).catch(() => {});

/** Without the limit the call goes on all the same. */
async function applyBitrate({ videoSender }: Call, mode: keyof typeof MAX_BITRATE) {
  const parameters = videoSender!.getParameters();
  if (!parameters.encodings.length) parameters.encodings = [{}];
  parameters.encodings[0]!.maxBitrate = MAX_BITRATE[mode];
  await videoSender!.setParameters(parameters).catch(() => {});
}
