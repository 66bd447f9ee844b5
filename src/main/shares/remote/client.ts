/** Looks into the folders that colleagues publish, and fetches documents from there. */
import { join, posix, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { RemoteJob, ShareLogEntry } from '../../../shared/bridge/shares.ts';
import type { Fields } from '../../../shared/fields.ts';
import { DAY_MS, HOUR_MS } from '../../../shared/units.ts';
import { freeBytes, SPARE_BYTES } from '../../disk/room.ts';
import { SHARES_FOLDER } from '../../messages/download-folder.ts';
import { isDeviceId, isShareId, listedTime, SHARE_MAX_FILE } from '../protocol.ts';
import { Refusal, refusalOf } from '../refusal.ts';
import { answer } from './answer.ts';
import { createDownloads } from './downloads.ts';
import { createExchange, type ExchangeDeps, type Question } from './exchange.ts';
import { createJobs, type RemoteFile } from './jobs.ts';
import { createPreviews } from './previews.ts';
import { checkListRes, checkSharesRes, checkStatRes, okCursor, okDir, okFile } from './replies.ts';
import { sweepParts } from './sweeper.ts';
import { createTransfer } from './transfer.ts';

const SWEEP_EVERY_MS = 6 * HOUR_MS;
/** A long folder is read page after page, faster than a colleague's computer answers one device. */
const SHORT_WAIT_MS = 1_000;
const SHORT_WAITS = 10;

const DEFAULT_CLIENT_LIMITS = {
  connectMs: 6_000,
  headerMs: 90_000,
  idleMs: 30_000,
  /** How long a colleague who refused is left alone. */
  deniedCooldownMs: 10_000,
  /** A download that breaks off is tried again so often, after at most this time. */
  resumeTries: 3,
  maxRetryWaitMs: 10_000,
  /** Others may be fetching large files, and leave no place for so long. */
  busyMs: 300_000,
  /** Documents that one colleague sends at a time. */
  perPeerGets: 2,
  previewKeep: 8,
  partMaxAgeMs: DAY_MS,
  spareBytes: SPARE_BYTES,
};

export interface ShareClientDeps extends ExchangeDeps {
  /** Empty for a device without a name. */
  peerName: (deviceId: string) => string;
  downloadDir: () => string;
  /** Previews lie here; all of it is deleted at the start and at the end. */
  tmpDir: string;
  log?: { add(entry: ShareLogEntry): void };
  onProgress?: (progress: RemoteJob) => void;
  limits?: Partial<typeof DEFAULT_CLIENT_LIMITS>;
  freeBytes?: (folder: string) => Promise<number | null>;
  /** Whether documents are marked as coming from another computer; by default where Windows reads that. */
  motw?: boolean;
}

export function createShareClient(deps: ShareClientDeps) {
  const limits = { ...DEFAULT_CLIENT_LIMITS, ...deps.limits };
  const exchange = createExchange(deps, limits);
  const jobs = createJobs({
    perPeer: limits.perPeerGets,
    onProgress: deps.onProgress,
    log: ({ peerId, shareId: share, path, received }, result) =>
      log(peerId, { op: 'GET', share, path }, result, received),
  });
  const fetchInto = createTransfer({
    exchange,
    jobs,
    limits,
    motw: deps.motw,
    content: ({ signal, ...file }) => contentOf(file, signal),
    freeBytes: deps.freeBytes ?? freeBytes,
  });
  const sharesFolder = () => join(resolve(deps.downloadDir()), SHARES_FOLDER);
  const download = createDownloads({ jobs, fetchInto, folder: sharesFolder, peerName: deps.peerName });
  const previews = createPreviews({ jobs, fetchInto, folder: deps.tmpDir, keep: limits.previewKeep });
  let sweeper: NodeJS.Timeout | undefined;

  function log(
    deviceId: string,
    { op, share, path }: { op: string; share?: string; path?: string },
    result: string,
    bytes?: number,
  ): void {
    const name = deps.peerName(deviceId);
    deps.log?.add({ ts: Date.now(), dir: 'fetched', deviceId, name, op, result, share, path, bytes });
  }

  /** Asks and reads the answer, which is null when it isn't as it must be. */
  async function request<T>(
    peerId: string,
    question: Question,
    read: (header: Fields) => T | null,
    signal?: AbortSignal,
  ): Promise<T> {
    try {
      const { header } = await askPatiently(peerId, question, signal);
      const content = read(header);
      if (!content) throw new Refusal('protocol');
      return content;
    } catch (error) {
      const { code } = refusalOf(error);
      if (code !== 'invalid' && code !== 'cancelled') log(peerId, question, code);
      throw error;
    }
  }

  async function askPatiently(...question: Parameters<typeof exchange.ask>) {
    for (let waits = 0; ; waits++)
      try {
        return await exchange.ask(...question);
      } catch (error) {
        const { code, retryMs } = refusalOf(error);
        // Without a time to wait another program holds the document, which nobody knows the end of.
        const isShort = code === 'busy' && !!retryMs && retryMs <= SHORT_WAIT_MS;
        if (!isShort || waits === SHORT_WAITS) throw error;
        await pause(retryMs);
      }
  }

  async function contentOf({ peerId, shareId: share, path }: Omit<RemoteFile, 'name'>, signal?: AbortSignal) {
    const content = await request(peerId, { op: 'STAT', share, path }, checkStatRes, signal);
    if (content.size > SHARE_MAX_FILE) throw new Refusal('tooBig');
    return content;
  }

  /** A document that may be asked for now. */
  function fileAt(peerId: unknown, shareId: unknown, path: unknown): RemoteFile {
    need(isDeviceId(peerId) && isShareId(shareId) && okFile(path));
    exchange.target(peerId);
    return { peerId, shareId, path, name: posix.basename(path) };
  }

  async function sweep(options: { previews?: boolean } = {}): Promise<void> {
    if (options.previews !== false) await previews.clear();
    await sweepParts(sharesFolder(), { maxAgeMs: limits.partMaxAgeMs, isFetching: jobs.isFetching });
  }

  return {
    shares: (peerId: unknown) =>
      answer(async () => {
        need(isDeviceId(peerId));
        const shares = await request(peerId, { op: 'SHARES' }, checkSharesRes);
        log(peerId, { op: 'SHARES' }, 'ok');
        return shares;
      }),

    /** One page of a folder; the empty text is the share itself. */
    list: (peerId: unknown, shareId: unknown, folder: unknown, cursor?: unknown) =>
      answer(async () => {
        const start = okCursor(cursor);
        need(isDeviceId(peerId) && isShareId(shareId) && okDir(folder) && start !== null);
        const question = {
          op: 'LIST' as const,
          share: shareId,
          path: folder,
          ...(start && { cursor: String(start) }),
        };
        const page = await request(peerId, question, header => checkListRes(header, start));
        log(peerId, question, 'ok');
        return page;
      }),

    stat: (peerId: unknown, shareId: unknown, path: unknown) =>
      answer(async () => {
        need(isDeviceId(peerId) && isShareId(shareId) && okFile(path));
        const content = await contentOf({ peerId, shareId, path });
        log(peerId, { op: 'STAT', share: shareId, path }, 'ok');
        return { ...content, mtimeMs: listedTime(content.mtimeMs) };
      }),

    download: (peerId: unknown, shareId: unknown, path: unknown) =>
      answer(() => download(fileAt(peerId, shareId, path))),
    cancel: jobs.cancel,
    /** Settles with what became of a job, and never fails. */
    result: jobs.result,
    jobs: jobs.list,

    preview: (peerId: unknown, shareId: unknown, path: unknown) =>
      answer(() => previews.preview(fileAt(peerId, shareId, path))),
    previewPath: previews.previewPath,
    previewInfo: previews.previewInfo,
    closePreview: previews.closePreview,

    sweep,
    startSweeper(): void {
      void sweep();
      sweeper ??= setInterval(() => void sweep({ previews: false }), SWEEP_EVERY_MS).unref();
    },
    stop(): void {
      clearInterval(sweeper);
      jobs.stop();
      previews.stop();
    },
    /** Whether a colleague can be asked now. */
    usable(peerId: string): boolean {
      try {
        return !!exchange.target(peerId);
      } catch {
        return false; // `target` says no by its error.
      }
    },
  };
}

function need(isSound: boolean): asserts isSound {
  if (!isSound) throw new Refusal('invalid');
}
