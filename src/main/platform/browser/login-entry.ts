import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { settingsFolder } from './folders.ts';

const file = join(settingsFolder, 'autostart/talvero.desktop');

/** An argument as desktop entries want it: quoted for its command line, then escaped for its file. */
const quoted = (text: string) =>
  `"${text
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

const entry = (args: string[]) => `[Desktop Entry]
Type=Application
Name=Talvero
Exec=${[process.execPath, process.argv[1] ?? '', ...args].map(quoted).join(' ')}
`;

/** Linux desktops start what lies in their folder for it; elsewhere this host has no login entry. */
export function hasLoginEntry(args: string[]): boolean {
  try {
    return readFileSync(file, 'utf8') === entry(args);
  } catch {
    return false;
  }
}

export function setLoginEntry(args: string[], on: boolean) {
  if (process.platform !== 'linux') return;
  if (on) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, entry(args));
  } else if (hasLoginEntry(args)) rmSync(file, { force: true });
}
