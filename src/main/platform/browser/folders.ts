import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Platform } from '../types.ts';

const home = homedir();
const isWindows = process.platform === 'win32';

/** Where programs keep their settings; each has a folder of its own in it. */
export const settingsFolder =
  (isWindows ? process.env.APPDATA : process.env.XDG_CONFIG_HOME) || join(home, '.config');

/** The user's own names of the standard folders, as Linux desktops write them. */
function userFolders(): Record<string, string> {
  try {
    const lines = readFileSync(join(settingsFolder, 'user-dirs.dirs'), 'utf8').matchAll(
      /^XDG_(\w+)_DIR="(\$HOME)?(\/?.*)"$/gm,
    );
    return Object.fromEntries(
      [...lines].map(([, name, own, path]) => [name, own ? join(home, path!) : path]),
    );
  } catch {
    return {}; // none written: the usual names hold
  }
}

export function findFolders(profile: string, application: string): Platform['folders'] {
  const own = userFolders();
  return {
    userData: join(settingsFolder, 'Talvero', ...(profile ? ['profiles', profile] : [])),
    home,
    documents: own.DOCUMENTS ?? join(home, 'Documents'),
    desktop: own.DESKTOP ?? join(home, 'Desktop'),
    downloads: own.DOWNLOAD ?? join(home, 'Downloads'),
    resources: join(application, 'assets'),
    exe: dirname(process.execPath),
  };
}
