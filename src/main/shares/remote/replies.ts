/** Reads what colleagues' computers answer. Anyone may have written that, so whatever isn't as it must be is left out. */
import type { RemoteEntry, RemoteShare } from '../../../shared/bridge/shares.ts';
import { type Fields, fields } from '../../../shared/fields.ts';
import { extOf } from '../../library/paths.ts';
import { cleanLabel, isVisible, safeLocalName, validateRel } from '../names.ts';
import {
  isCount,
  isCursor,
  isShareId,
  MAX_SHARES,
  SHARE_LIST_MAX,
  SHARE_MAX_DIR_READ,
  SHARE_MAX_FILE,
  type ShareAnswers,
} from '../protocol.ts';

const MAX_OFFERED = 1_000;
const MAX_OFFERED_LABEL = 1_000;
const SHA256_RE = /^[0-9a-f]{64}$/;

const isAbsentOr = <T>(value: T | undefined, holds: (value: T) => boolean) =>
  value === undefined || holds(value);

export const okDir = (path: unknown): path is string => validateRel(path) !== null;
/** A document whose name can be kept here as it is. */
export function okFile(path: unknown): path is string {
  const name = validateRel(path)?.at(-1);
  return name !== undefined && safeLocalName(name) === name;
}

/** The cursor of a page, or null for one that leads nowhere. */
export function okCursor(cursor: unknown): number | null {
  if (cursor === undefined || cursor === null || cursor === '') return 0;
  const at = isCursor(cursor) ? Number(cursor) : SHARE_MAX_DIR_READ;
  return at < SHARE_MAX_DIR_READ ? at : null;
}

export function checkSharesRes({
  shares: offered,
}: Fields): { shares: RemoteShare[]; hidden: number } | null {
  if (!Array.isArray(offered) || offered.length > MAX_OFFERED) return null;
  const shares = new Map<string, RemoteShare>();
  for (const share of offered) {
    const { id, label, kind } = fields(share);
    if (shares.size === MAX_SHARES) break;
    if (!isShareId(id) || shares.has(id) || (kind !== 'folder' && kind !== 'templates')) continue;
    if (typeof label !== 'string' || label.length > MAX_OFFERED_LABEL) continue;
    shares.set(id, { id, label: cleanLabel(label, id), kind });
  }
  return { shares: [...shares.values()], hidden: offered.length - shares.size };
}

export function checkEntry(entry: unknown): RemoteEntry | null {
  const { n: name, t, s: size, m: mtimeMs, big } = fields(entry);
  if (!isVisible(name)) return null;
  if (t === 'd') return { name, kind: 'dir' };
  // What is shown, what is asked for and what is stored have one name.
  if (t !== 'f' || safeLocalName(name) !== name) return null;
  if (!isAbsentOr(size, isCount) || !isAbsentOr(mtimeMs, isCount) || !isAbsentOr(big, is => is === true))
    return null;
  return {
    name,
    kind: 'file',
    ext: extOf(name),
    ...(size !== undefined && { size: size as number }),
    ...(mtimeMs !== undefined && { mtimeMs: mtimeMs as number }),
    ...((big || (size as number) > SHARE_MAX_FILE) && { big: true }),
  };
}

/** `cursor` is the one that was asked with: a page that leads back to it would never end. */
export function checkListRes(
  { entries: offered, next, truncated }: Fields,
  cursor: number,
): { entries: RemoteEntry[]; hidden: number; next?: string; truncated?: true } | null {
  if (!Array.isArray(offered) || offered.length > SHARE_LIST_MAX) return null;
  if (!isAbsentOr(truncated, is => is === true)) return null;
  if (!isAbsentOr(next, at => isCursor(at) && Number(at) > cursor)) return null;
  // Two names that differ only in their case would be one file on Windows.
  const entries = new Map<string, RemoteEntry>();
  for (const entry of offered.map(checkEntry)) {
    const key = entry?.name.toLowerCase();
    if (entry && !entries.has(key!)) entries.set(key!, entry);
  }
  const hasMore = next !== undefined && Number(next) < SHARE_MAX_DIR_READ;
  return {
    entries: [...entries.values()],
    hidden: offered.length - entries.size,
    ...(hasMore && { next: String(Number(next)) }),
    ...((truncated || (next !== undefined && !hasMore)) && { truncated: true }),
  };
}

export function checkStatRes({ size, mtimeMs, sha256 }: Fields): ShareAnswers['STAT'] | null {
  const isSound = isCount(size) && isCount(mtimeMs) && typeof sha256 === 'string' && SHA256_RE.test(sha256);
  return isSound ? { size, mtimeMs, sha256 } : null;
}
