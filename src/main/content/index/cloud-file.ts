import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isElsewhere } from '../../disk/room.ts';
import { isInside } from '../../library/paths.ts';

/**
 * Whether only OneDrive or the like holds a document: to read it would download it, and all others after it. Windows tells
 * that by attributes that Node doesn't know, but what isn't here takes no room on the disk. On servers the same is true of
 * what is stored twice, so this is asked only of the user's own folder.
 */
export async function isOnlyInCloud(
  path: string,
  { platform = process.platform, home = homedir() } = {},
): Promise<boolean> {
  if (platform !== 'win32' || !isInside(home, path)) return false;
  const { size, blocks } = await stat(path);
  return isElsewhere(size, blocks);
}
