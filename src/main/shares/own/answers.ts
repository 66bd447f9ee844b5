import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import type { SharedFolder } from '../../../shared/bridge/shares.ts';
import { type Fields, fields } from '../../../shared/fields.ts';
import { closeFar } from '../../disk/far-file.ts';
import { encode } from '../../lan/connection/frames.ts';
import { norm } from '../../library/paths.ts';
import { relTooLarge } from '../names.ts';
import { isCount, isCursor, SHARE_LIST_MAX, type ShareAnswers, type ShareVersion } from '../protocol.ts';
import { Refusal } from '../refusal.ts';
import type { ShareConfig } from './config.ts';
import {
  bytesOf,
  checkShared,
  entersAny,
  type OpenedShareFile,
  openForRead,
  rootAt,
  type SharedPath,
} from './folder.ts';
import { createHashQueue } from './hash-queue.ts';
import { createPace, type ShareLimits } from './limits.ts';
import { createListing } from './listing.ts';
import type { Visit } from './visit.ts';

/** Looks up what colleagues ask for, who are allowed to ask. What is thrown is a `Refusal`. */
export function createAnswers(deps: {
  config: () => Readonly<ShareConfig>;
  isForbidden: (real: string) => boolean;
  chatFiles: () => Promise<string[]>;
  /** Whether the device may go on with what it was allowed to begin. */
  mayStay: (visit: Visit) => boolean;
  limits: ShareLimits;
}) {
  const { config, limits } = deps;
  const hashes = createHashQueue();
  const listDir = createListing();
  const pace = createPace(() => config().limits.mbps);

  /** Null for a folder that was moved, replaced by a link, or lies on a drive that isn't there. */
  async function rootOf(share: SharedFolder): Promise<string | null> {
    const real = await rootAt(share.path);
    return real !== null && norm(real) === norm(share.path) && !deps.isForbidden(real) ? real : null;
  }

  /** Goes into the share that is asked for. */
  async function enter(visit: Visit, id: unknown): Promise<string> {
    const share = config().shares.find(each => each.id === id && each.enabled);
    visit.share = share?.id;
    const root = share && (await rootOf(share));
    if (!root || visit.gone.aborted) throw new Refusal('denied');
    visit.root = root;
    return root;
  }

  /** Finds what is asked for. Files of chats look as if they weren't there. */
  async function find(
    visit: Visit,
    { share, path }: Fields,
    want: SharedPath['kind'],
  ): Promise<{ found: SharedPath; without: string[] }> {
    need(!relTooLarge(path));
    const root = await enter(visit, share);
    const found = await checkShared(root, path, want);
    const without = await deps.chatFiles();
    if (entersAny(without, root, found.real)) throw new Refusal('notFound');
    visit.path = found.rel;
    return { found, without };
  }

  /** Hands a file to the work, and closes it again. */
  async function withFile<T>(
    visit: Visit,
    request: Fields,
    expected: ShareVersion | undefined,
    work: (opened: OpenedShareFile) => Promise<T>,
  ): Promise<T> {
    const { found } = await find(visit, request, 'file');
    const opened = await openForRead(found, expected);
    try {
      return await work(opened);
    } finally {
      await closeFar(opened.real, opened.file);
    }
  }

  async function send(visit: Visit, opened: OpenedShareFile, offset: number): Promise<void> {
    const { socket, gone } = visit;
    need(offset <= opened.size);
    // Bytes that come in don't count: who takes nothing holds the place of somebody who would.
    const stalled = setTimeout(() => socket.destroy(), limits.idleMs);
    let unchecked = 0;
    visit.bytes = 0;
    socket.write(encode({ ok: true, length: opened.size - offset }));
    try {
      for await (const bytes of bytesOf(opened, offset)) {
        unchecked += bytes.length;
        if (unchecked >= limits.revCheckBytes) {
          if (!deps.mayStay(visit)) throw new Refusal('denied');
          unchecked = 0;
        }
        gone.throwIfAborted();
        if (!socket.write(bytes)) await once(socket, 'drain', { signal: gone });
        stalled.refresh();
        visit.bytes += bytes.length;
        const wait = pace(bytes.length);
        if (wait) await pause(wait, undefined, { signal: gone });
      }
      socket.end();
    } finally {
      clearTimeout(stalled);
    }
  }

  return {
    async SHARES(): Promise<ShareAnswers['SHARES']> {
      const published = config().shares.filter(share => share.enabled);
      const roots = await Promise.all(published.map(share => rootOf(share).catch(() => null)));
      const shares = published.filter((_, i) => roots[i]).map(({ id, label, kind }) => ({ id, label, kind }));
      return { shares };
    },

    async LIST(visit: Visit, request: Fields): Promise<ShareAnswers['LIST']> {
      const { share, path = '', cursor = '0', limit } = request;
      need(isCursor(cursor));
      need(limit === undefined || (isCount(limit) && limit >= 1 && limit <= SHARE_LIST_MAX));
      const { found, without } = await find(visit, { share, path }, 'dir');
      return listDir(found, { cursor: Number(cursor), limit: limit as number | undefined, without });
    },

    STAT: (visit: Visit, request: Fields): Promise<ShareAnswers['STAT']> =>
      withFile(visit, request, undefined, async opened => {
        const sha256 = await hashes.hash(opened, visit.deviceId);
        return { size: opened.size, mtimeMs: opened.mtimeMs, sha256 };
      }),

    /** Settles when the whole file was sent. */
    GET: (visit: Visit, request: Fields): Promise<void> => {
      const { offset } = request;
      const { size, mtimeMs } = fields(request.expect);
      need(isCount(offset) && isCount(size) && isCount(mtimeMs));
      return withFile(visit, request, { size, mtimeMs }, opened => send(visit, opened, offset));
    },
  };
}
export type Answers = ReturnType<typeof createAnswers>;

function need(isSound: boolean): asserts isSound {
  if (!isSound) throw new Refusal('badReq');
}
