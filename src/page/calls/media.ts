/** Microphone, camera and screen. Whoever can't have one is told where to look. */
import type { TextKey } from '../../shared/texts.ts';
import { tellModal } from '../ui/dialogs.ts';
import { t } from '../ui/texts.ts';
import type { Call } from './call.ts';
import { BROWSER_CHOOSES, pickScreenSource } from './source-picker.ts';

/** The notice isn't waited for: the other side learns at once that nothing comes. */
async function capture(
  opening: Promise<MediaStream | null>,
  title: TextKey,
  desc: TextKey,
): Promise<MediaStream | null> {
  try {
    return await opening;
  } catch (error) {
    console.warn('[call]', (error as Error).name);
    void tellModal({ title: t(title), desc: t(desc) });
    return null;
  }
}

export const openMicrophone = () =>
  capture(
    navigator.mediaDevices.getUserMedia({
      audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
    }),
    'call.micDeniedTitle',
    'call.micDeniedDesc',
  );

export const openCamera = () =>
  capture(
    navigator.mediaDevices.getUserMedia({ video: { width: { ideal: 1280 }, height: { ideal: 720 } } }),
    'call.cameraDeniedTitle',
    'call.cameraDeniedDesc',
  );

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
