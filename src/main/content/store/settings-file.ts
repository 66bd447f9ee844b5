import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fields, list } from '../../../shared/fields.ts';
import { replaceFileSync, retryHeldSync } from '../../disk/replace-file.ts';

/** Whether the index is on, and which of the library's roots it covers. */
export interface IndexSettings {
  enabled: boolean;
  roots: string[];
}

const ROOT_ID_RE = /^[A-Za-z0-9_-]{1,64}$/;
export const MAX_ROOTS = 64;
export const isRootId = (value: unknown): value is string =>
  typeof value === 'string' && ROOT_ID_RE.test(value);

const pathIn = (folder: string) => join(folder, 'settings.json');

/** Off when there is no file, or none that can be read. */
export function readSettings(folder: string): IndexSettings {
  let stored = {};
  try {
    stored = JSON.parse(retryHeldSync(() => readFileSync(pathIn(folder), 'utf8')));
  } catch {
    // The user turns it on again.
  }
  const { enabled, roots } = fields(stored);
  return {
    enabled: enabled === true,
    roots: list(roots).filter(isRootId).slice(0, MAX_ROOTS),
  };
}

export function writeSettings(folder: string, { enabled, roots }: IndexSettings): void {
  mkdirSync(folder, { recursive: true });
  replaceFileSync(pathIn(folder), JSON.stringify({ version: 1, enabled, roots }, null, 2));
}

export const deleteSettings = (folder: string): void =>
  retryHeldSync(() => rmSync(pathIn(folder), { force: true }));
