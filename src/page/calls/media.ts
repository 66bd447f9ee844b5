/** The screen or window that is shared. Whoever can't share one is told where to look. */
import { capture } from '../ui/devices.ts';
import type { Call } from './call.ts';
import { BROWSER_CHOOSES, pickScreenSource } from './source-picker.ts';

export async function openScreen(call: Call): Promise<MediaStream | null> {
  const id = await pickScreenSource(call);
  if (!id) return null;
  const opening = id === BROWSER_CHOOSES ? chooseInBrowser() : captureSource(id);
  return capture(opening, 'call.screenDeniedTitle', 'call.screenDeniedDesc');
}

/** The browser shows its own list, and closing it is an answer too. */
const chooseInBrowser = () =>
  navigator.mediaDevices.getDisplayMedia({ video: true }).catch(error => {
    if (error.name === 'NotAllowedError') return null;
    throw error;
  });

/** The desktop's own way to capture what was chosen from its list; the standard doesn't know these fields. */
const captureSource = (chromeMediaSourceId: string) =>
  navigator.mediaDevices.getUserMedia({
    video: { mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId } } as MediaTrackConstraints,
  });
