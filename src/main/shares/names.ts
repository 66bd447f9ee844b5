/** Which names may pass between colleagues' computers, in either direction. */
import { cut } from '../../shared/cut.ts';
import { SHARE_EXTS } from '../../shared/file-formats.ts';
import { BAD_NAME, isDeviceName, sanitizeFileName, withoutInvisible } from '../../shared/file-name.ts';
import { extOf, isHiddenName, norm, SKIP_DIRS } from '../library/paths.ts';
import { SHARE_MAX_PATH, SHARE_MAX_SEG, SHARE_MAX_SEGS } from './protocol.ts';

const SYSTEM_FILES = ['desktop.ini', 'thumbs.db'];
const MAX_LABEL = 60;
// biome-ignore lint/suspicious/noControlCharactersInRegex: a tab or a line break parts words.
const CONTROLS = /[\u0000-\u001f]/g;

export const isShared = (name: string): boolean => SHARE_EXTS.has(extOf(name));

/** Whether it names exactly one entry of a folder, and the same one on every system. */
export const validSegment = (name: unknown): name is string =>
  typeof name === 'string' &&
  name !== '' &&
  name.length <= SHARE_MAX_SEG &&
  !BAD_NAME.test(name) &&
  name === withoutInvisible(name) &&
  // Windows drops dots and blanks at the end, which also leaves nothing of "." and "..".
  !/^ |[. ]$/.test(name) &&
  name === name.normalize('NFC') &&
  !isDeviceName(name);

/** Hidden, temporary and system files are never listed and never served. */
export function hiddenSegment(name: string): boolean {
  const lower = name.toLowerCase();
  return isHiddenName(name) || name.startsWith('$') || SYSTEM_FILES.includes(lower) || SKIP_DIRS.has(lower);
}

/**
 * What colleagues call an entry. Windows' own Vietnamese keyboard writes a letter and its mark apart, and so do Macs; there
 * and on Linux names may also hold signs that Windows refuses.
 */
export function publicName(name: string): string {
  const joined = name.normalize('NFC');
  return validSegment(joined) ? joined : sanitizeFileName(name.replaceAll('\\', '_'), '');
}

/** By what colleagues call them, on Windows without regard to case. Of several that are called the same they get one. */
export function inPublicOrder(names: string[]): string[] {
  const byName = new Map<string, string>();
  for (const name of names.toSorted()) {
    const called = publicName(name);
    if (name === called || !byName.has(norm(called))) byName.set(norm(called), name);
  }
  return [...byName.keys()].sort().map(called => byName.get(called)!);
}

/** Whether colleagues may see it, and ask for it. */
export const isVisible = (name: unknown): name is string => validSegment(name) && !hiddenSegment(name);

/** The names on the way from a shared folder; none for the folder itself, null for a way that nobody may go. */
export function validateRel(path: unknown): string[] | null {
  if (relTooLarge(path)) return null;
  if (path === '') return [];
  const names = (path as string).split('/');
  return names.every(isVisible) ? names : null;
}

/** The request is malformed then, whatever the folder holds. */
export const relTooLarge = (path: unknown): boolean =>
  typeof path !== 'string' || path.length > SHARE_MAX_PATH || path.split('/').length > SHARE_MAX_SEGS;

/** The name under which a colleague's document is stored here; null for anything but a document. */
export function safeLocalName(name: unknown): string | null {
  if (typeof name !== 'string' || name.length > SHARE_MAX_PATH) return null;
  const safe = sanitizeFileName(name, '');
  return isShared(safe) && !isHiddenName(safe) ? safe : null;
}

/** What a share is called on the screens of others. */
export const cleanLabel = (label: unknown, fallback: string): string =>
  cut(cleanText(label) || cleanText(fallback) || 'Share', MAX_LABEL).trimEnd();

const cleanText = (text: unknown): string =>
  typeof text === 'string' ? withoutInvisible(text.normalize('NFC').replace(CONTROLS, ' ')).trim() : '';
