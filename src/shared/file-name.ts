import { cut } from './cut.ts';

/** Lengths count UTF-16 units. */
const FILE_LIMIT = 200;
const EXTENSION_LIMIT = 16;
const FOLDER_LIMIT = 80;

// biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses exactly these characters.
export const BAD_NAME = /[\\/:*?"<>|\u0000-\u001f]/;
/** Windows takes these for devices, whatever extension follows. */
export const WIN_RESERVED = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/i;
const FORBIDDEN = new RegExp(BAD_NAME, 'g');
/** They show nothing, but can turn a name around so that an .exe reads like a .pdf. */
const INVISIBLE = /[\u007f\u061c\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;
const DEVICE = /^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)$/i;
const DEVICE_FOLDER = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

/** What tells one file from another stands at the end of its name, and there too what it is. */
const TAIL_SHOWN = 14;

/** A long name without a part of its middle. */
export function shortName(name: string, limit: number): string {
  if (name.length <= limit) return name;
  const end = name.slice(cut(name, name.length - TAIL_SHOWN).length);
  return `${cut(name, limit - end.length - 1)}…${end}`;
}

export const withoutInvisible = (text: string) => text.replace(INVISIBLE, '');
/** Also "con .txt": the blanks before the first dot don't count. */
export const isDeviceName = (name: string) => DEVICE.test(name.split('.', 1)[0]!.trimEnd());

/** A name from outside as one plain file name that every system accepts. Never fails. */
export function sanitizeFileName(name: unknown, fallback = 'file'): string {
  const segment = String(name ?? '')
    .split(/[\\/]/)
    .at(-1)!
    .normalize('NFC');
  const clean = withoutTail(withoutInvisible(segment.replace(FORBIDDEN, '_'))).trimStart();
  if (!clean) return fallback;
  const safe = isDeviceName(clean) ? `_${clean}` : clean;
  if (safe.length <= FILE_LIMIT) return safe;
  const { base, extension } = splitExtension(safe);
  const kept = extension.length <= EXTENSION_LIMIT ? extension : '';
  return withoutTail(cut(kept ? base : safe, FILE_LIMIT - kept.length) + kept) || fallback;
}

/** The folder name for a chat's files. People and groups may be called anything. */
export function sanitizeFolderName(name: string): string {
  const clean = withoutTail(name.replace(FORBIDDEN, '_').trim()) || 'Chat';
  return withoutTail(cut(DEVICE_FOLDER.test(clean) ? `${clean}_` : clean, FOLDER_LIMIT));
}

/**
 * Windows drops dots and blanks at the end, so the file would stand under another name than the one written down. A pattern
 * for them would try each blank anew, and a colleague may send a million.
 */
function withoutTail(name: string): string {
  let end = name.length;
  while (end && /[.\s]/.test(name[end - 1]!)) end--;
  return name.slice(0, end);
}

/** The extension begins with the last dot; a name like ".profile" has none. */
export function splitExtension(name: string): { base: string; extension: string } {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? { base: name.slice(0, dot), extension: name.slice(dot) } : { base: name, extension: '' };
}

/** Without the number that a name gets where it is taken. */
export function unnumbered(name: string): string {
  const { base, extension } = splitExtension(name.normalize());
  return base.replace(/ \(\d+\)$/, '') + extension;
}
