/** Who has looked at what: the newest entries, and older ones on demand. */

import type { ShareLogEntry } from '../../../shared/bridge/shares.ts';
import { two } from '../../../shared/clock.ts';
import { keptAt } from '../../../shared/maps.ts';
import { codesOfNamesakes } from '../../people.ts';
import { API, quietly } from '../../state.ts';
import { dayMonth, fmtBytes, fmtTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { signal } from '../../ui/signal.ts';
import { t, textOr } from '../../ui/texts.ts';
import { deviceName, sharing } from './sharing.ts';

const PAGE = 40;
const MOST = 600;

export const accessLog = {
  entries: [] as ShareLogEntry[],
  hasMore: false,
  isLoading: false,
  onlyDownloads: false,
};
export const accessLogChanged = signal();

/** An answer counts only while nothing else was asked for. */
let turn = 0;

/** From the newest entry, or further back. */
export async function readAccessLog({ further = false } = {}) {
  if (further && accessLog.isLoading) return;
  const mine = ++turn;
  accessLog.isLoading = true;
  if (!further) accessLog.entries = [];
  accessLogChanged();
  const before = accessLog.entries.at(-1)?.ts;
  const read = await quietly(
    API.fm.share.readLog({
      ...(further && before && { before }),
      ...(accessLog.onlyDownloads && { op: 'GET' }),
      limit: PAGE,
    }),
  );
  if (mine !== turn) return;
  accessLog.isLoading = false;
  accessLog.entries = further ? [...accessLog.entries, ...(read ?? [])] : (read ?? []);
  accessLog.hasMore = read?.length === PAGE && accessLog.entries.length < MOST;
  accessLogChanged();
}

export function showOnlyDownloads(onlyDownloads: boolean) {
  accessLog.onlyDownloads = onlyDownloads;
  void readAccessLog();
}

export function addAccess(entry: ShareLogEntry) {
  if (accessLog.onlyDownloads && entry.op !== 'GET') return;
  accessLog.entries = [entry, ...accessLog.entries].slice(0, MOST);
  accessLogChanged();
}

export async function clearAccessLog() {
  await API.fm.share.clearLog();
  Object.assign(accessLog, { entries: [], hasMore: false });
  accessLogChanged();
}

/** An entry keeps its row while newer ones come. */
const keys = new WeakMap<ShareLogEntry, string>();
let lastKey = 0;
const keyOf = (entry: ShareLogEntry): string => keptAt(keys, entry, () => `access-${++lastKey}`);

export function accessRows(): Map<string, Html> {
  const codes = codesOfNamesakes();
  const rows = new Map<string, Html>();
  accessLog.entries.forEach((entry, i, { [i + 1]: earlier }) => {
    if (!isAskedAgain(entry, earlier))
      rows.set(keyOf(entry), accessRow(entry, codes.get(entry.deviceId ?? '')));
  });
  return rows;
}

const hasAsked = ({ result }: ShareLogEntry): boolean => result === 'pending' || result === 'denied';

/**
 * Whoever waits for a decision asks every few seconds, and whoever was refused whenever they come back to that page. The
 * first time tells enough.
 */
const isAskedAgain = (entry: ShareLogEntry, earlier?: ShareLogEntry): boolean =>
  !!entry.deviceId &&
  hasAsked(entry) &&
  (['result', 'dir', 'deviceId', 'op', 'path'] as const).every(field => entry[field] === earlier?.[field]);

/** Several accesses fall into one minute. */
function toTheSecond(ts: number): string {
  const date = new Date(ts);
  const isToday = date.toDateString() === new Date().toDateString();
  return `${isToday ? '' : `${dayMonth(date)} `}${fmtTime(ts)}:${two(date.getSeconds())}`;
}

function accessRow(entry: ShareLogEntry, code?: string): Html {
  const { ts, dir, deviceId, name, ip, op, result, share, path, bytes, count = 1 } = entry;
  const who = name || (deviceId ? deviceName(deviceId) : ip) || t('share.log.unknown');
  const isOk = !result || result === 'ok';
  const deed = op === '?' ? 'AUTH' : hasAsked(entry) ? 'ASK' : op;
  const times = count > 1 && result !== 'pending' ? ` ×${count}` : '';
  const served = dir === 'served';
  // Of a colleague's folders only their computer knows what they are called.
  const folder = served && sharing.config?.shares.find(({ id }) => id === share)?.label;
  const where = [folder, path].filter(Boolean).join('/');
  const what = [!served && who, code, where, bytes !== undefined && fmtBytes(bytes)]
    .filter(Boolean)
    .join(' · ');
  // Whether somebody still waits is said above the log; here it would stand on after the decision.
  const outcome =
    result !== 'pending' &&
    html`<span class="${isOk ? 'meta' : 'chip seal'}">${textOr(`share.log.res.${result || 'ok'}`, result.slice(0, 20))}</span>`;
  return html`<li class="access" data-key="${keyOf(entry)}">
      <span title="${t(served ? 'share.log.served' : 'share.log.fetched')}">${icon(served ? 'upload' : 'download', 16)}</span>
      <span class="file-facts">
        <span class="ellipsis" title="${who}"><b>${served ? who : t('service.you')}</b> ${textOr(`share.log.op.${deed}`, op)}${times}</span>
        ${what && html`<span class="meta ellipsis" title="${what}">${what}</span>`}
      </span>
      <span class="access-end">${outcome}
        <time class="meta">${toTheSecond(ts)}</time></span>
    </li>`;
}
