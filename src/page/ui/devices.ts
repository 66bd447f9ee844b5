/** Microphone and camera. Whoever can't have one is told where to look. */
import type { TextKey } from '../../shared/texts.ts';
import { tellModal } from './dialogs.ts';
import { t } from './texts.ts';

/** The notice isn't waited for: the other side learns at once that nothing comes. */
export async function capture(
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

/** Calls back whenever devices came or went, and a microphone is there. */
export function watchMicrophones(isThere: () => unknown) {
  const { mediaDevices } = navigator;
  mediaDevices?.addEventListener('devicechange', async () => {
    const devices = await mediaDevices.enumerateDevices();
    if (devices.some(({ kind }) => kind === 'audioinput')) isThere();
  });
}

export const openCamera = () =>
  capture(
    navigator.mediaDevices.getUserMedia({ video: { width: { ideal: 1280 }, height: { ideal: 720 } } }),
    'call.cameraDeniedTitle',
    'call.cameraDeniedDesc',
  );
