import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { keptAt } from '../../shared/maps.ts';
import { createTurns } from '../../shared/turns.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { askFar } from '../disk/far-folder.ts';
import { replaceFile } from '../disk/replace-file.ts';
import { trimFolder } from '../disk/trim-folder.ts';
import { pictureSizeOf } from '../picture-size.ts';
import type { MediaFile } from '../platform/types.ts';
import { mimeOf } from './file-types.ts';
import { isDrawable, shrinkPicture } from './pictures.ts';

/** Twice the width of a card, for fine screens. */
const FRAME = { width: 720, height: 960 };
/** Smaller pictures are shown as they are, moving ones too. */
const MAX_PIXELS = FRAME.width * FRAME.height;

/** Some 3,000 previews; whoever looks at an older picture waits a moment. */
const LIMITS = { maxBytes: 300 * MIB, maxAgeMs: 90 * DAY_MS };
const TRIMMED_EVERY = 200;

/** The picture itself; null for one that nobody should decode. */
export const drawable = async (path: string): Promise<MediaFile | null> =>
  isDrawable(await askFar(path, () => pictureSizeOf(path))) ? { path, type: mimeOf(path) } : null;

/**
 * What the timeline shows of pictures: a phone's photo would take 50 MB once it is decoded, and an album has a dozen.
 * Each preview is made when it is first asked for and kept in the folder, which may be emptied at any time.
 */
export function createPreviews(folder: string) {
  const making = new Map<string, Promise<MediaFile | null>>();
  const inTurn = createTurns(1);
  let count = 0;

  async function make(path: string, target: string): Promise<MediaFile | null> {
    const jpeg = await shrinkPicture(path, FRAME);
    if (!jpeg) return null;
    try {
      await mkdir(folder, { recursive: true });
      if (count++ % TRIMMED_EVERY === 0) await trimFolder(folder, LIMITS);
      await replaceFile(target, [jpeg]);
      return { path: target, type: 'image/jpeg' };
    } catch {
      return { path, type: mimeOf(path) }; // On a full disk the picture itself has to do.
    }
  }

  return {
    /** Null for what can't be drawn. */
    async of(path: string): Promise<MediaFile | null> {
      const size = await askFar(path, () => pictureSizeOf(path));
      if (!isDrawable(size)) return null;
      if (size.width * size.height <= MAX_PIXELS) return { path, type: mimeOf(path) };
      const { mtimeMs, size: bytes } = await askFar(path, () => stat(path));
      const name = hash('sha256', JSON.stringify([path, mtimeMs, bytes]));
      const target = join(folder, `${name.slice(0, 32)}.jpg`);
      if (existsSync(target)) return { path: target, type: 'image/jpeg' };
      // One at a time: an album would otherwise hold all its photos in memory at once.
      return keptAt(making, target, () =>
        inTurn(() => make(path, target)).finally(() => making.delete(target)),
      );
    },
  };
}
