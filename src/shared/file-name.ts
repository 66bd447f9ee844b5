/** UTF-16 units. */
const LIMIT = 200;
const EXTENSION_LIMIT = 16;
const FORBIDDEN = /[\\/:*?"<>|\u0000-\u001f]/g;
/** They show nothing, but can turn a name around so that an .exe reads like a .pdf. */
const INVISIBLE = /[\u007f\u061c\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;
const DEVICE = /^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)$/i;
/** Windows drops them, so the file would stand under another name than the one written down. */
const TAIL = /[.\s]+$/;

/** A name from outside as one plain file name that every system accepts. Never fails. */
export function sanitizeFileName(name: unknown, fallback = 'file'): string {
  const segment = String(name ?? '')
    .split(/[\\/]/)
    .at(-1)!
    .normalize('NFC');
  const clean = segment.replace(FORBIDDEN, '_').replace(INVISIBLE, '').replace(TAIL, '').trimStart();
  if (!clean) return fallback;
  const safe = DEVICE.test(clean.split('.', 1)[0]!.trimEnd()) ? `_${clean}` : clean;
  if (safe.length <= LIMIT) return safe;
  const dot = safe.lastIndexOf('.');
  const extension = dot > 0 && safe.length - dot <= EXTENSION_LIMIT ? safe.slice(dot) : '';
  // Never half of a character.
  const base = safe.slice(0, LIMIT - extension.length).replace(/[\ud800-\udbff]$/, '');
  return (base + extension).replace(TAIL, '');
}
