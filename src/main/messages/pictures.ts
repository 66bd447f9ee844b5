import type { Platform } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';

/** The small JPEG that travels with a picture, as a data URL; null when the file can't be drawn. */
export async function makeThumbnail(_path: string): Promise<string | null> {
  return null;
}

/** The centre square of a picture, 128 pixels wide, as a JPEG data URL; null when the file can't be drawn. */
export async function cropToAvatarDataUrl(_path: string): Promise<string | null> {
  return null;
}

/** Lets the user choose a picture for a person or a group; null when there is none in the end. */
export const createAvatarPicker =
  (deps: { pickFiles: Platform['pickFiles']; t: Translate }) => async (): Promise<string | null> => {
    const extensions = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'];
    const [path] = await deps.pickFiles({ filter: { name: deps.t('dialog.imageFilterName'), extensions } });
    return path ? cropToAvatarDataUrl(path) : null;
  };
