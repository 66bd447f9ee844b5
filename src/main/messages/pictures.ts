import { readFile, stat } from 'node:fs/promises';
import type { Image } from '@napi-rs/canvas';
import { pictureSize, type Size } from '../picture-size.ts';
import type { Platform } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';

/** A decoded pixel takes four bytes: a file of 100 kB can claim a gigabyte. */
const MAX_PIXELS = 64_000_000;
/** Whether a picture may be decoded at all. */
export const isDrawable = (size: Size | null): size is Size =>
  !!size && size.width * size.height <= MAX_PIXELS;
const MAX_BYTES = 100_000_000;

const THUMB_WIDTH = 320;
/** A long screenshot is taller than a message can carry. */
const MAX_THUMB_HEIGHT = 10_000;
const AVATAR_SIDE = 128;
/** Behind pictures without a ground of their own: the page's `--bg-clear`, on which it shows the large ones. */
const GROUND = '#d4d9d7';

/** The small picture that travels with the message, as a data URL; null when the file can't be drawn. */
export const makeThumbnail = async (path: string): Promise<string | null> =>
  asDataUrl(
    await draw(path, 70, ({ width, height }) => ({
      width: THUMB_WIDTH,
      height: Math.max(1, Math.round((THUMB_WIDTH * height) / width)),
      from: [0, 0, width, height],
    })),
  );

/** The whole picture within a frame, as JPEG; null when the file can't be drawn. */
export const shrinkPicture = (path: string, frame: Size): Promise<Buffer | null> =>
  draw(path, 80, ({ width, height }) => {
    const scale = Math.min(1, frame.width / width, frame.height / height);
    const scaled = (side: number) => Math.max(1, Math.round(side * scale));
    return { width: scaled(width), height: scaled(height), from: [0, 0, width, height] };
  });

/** The centre square of a picture, 128 pixels wide, as a data URL; null when the file can't be drawn. */
export const cropToAvatarDataUrl = async (path: string): Promise<string | null> =>
  asDataUrl(
    await draw(path, 80, ({ width, height }) => {
      const side = Math.min(width, height);
      const left = Math.floor((width - side) / 2);
      const top = Math.floor((height - side) / 2);
      return { width: AVATAR_SIDE, height: AVATAR_SIDE, from: [left, top, side, side] };
    }),
  );

const asDataUrl = (jpeg: Buffer | null) => jpeg && `data:image/jpeg;base64,${jpeg.toString('base64')}`;

interface Plan {
  width: number;
  height: number;
  from: [left: number, top: number, width: number, height: number];
}

async function draw(path: string, quality: number, plan: (image: Image) => Plan): Promise<Buffer | null> {
  try {
    if ((await stat(path)).size > MAX_BYTES) return null;
    const bytes = await readFile(path);
    if (!isDrawable(pictureSize(bytes))) return null;
    const { createCanvas, loadImage } = await import('@napi-rs/canvas');
    const image = await loadImage(bytes);
    const { width, height, from } = plan(image);
    if (!image.width || !image.height || height > MAX_THUMB_HEIGHT) return null;
    const canvas = createCanvas(width, height);
    const context = canvas.getContext('2d');
    // JPEG knows no transparency, and what is transparent would turn black.
    context.fillStyle = GROUND;
    context.fillRect(0, 0, width, height);
    context.imageSmoothingQuality = 'high';
    context.drawImage(image, ...from, 0, 0, width, height);
    return await canvas.encode('jpeg', quality);
  } catch {
    return null; // Damaged or gone: whoever asked goes on without a picture.
  }
}

/** Lets the user choose a picture for a person or a group; null when there is none in the end. */
export const createAvatarPicker =
  (deps: { pickFiles: Platform['pickFiles']; t: Translate }) => async (): Promise<string | null> => {
    const extensions = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'];
    const [path] = await deps.pickFiles({ filter: { name: deps.t('dialog.imageFilterName'), extensions } });
    return path ? cropToAvatarDataUrl(path) : null;
  };
