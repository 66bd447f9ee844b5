import { createHash } from 'node:crypto';
import { keep } from '../../../shared/maps.ts';
import { createTurns } from '../../../shared/turns.ts';
import { norm } from '../../library/paths.ts';
import { Refusal } from '../refusal.ts';
import { askDisk, bytesOf, type OpenedShareFile, versionOf } from './folder.ts';
import { createSlots } from './limits.ts';

const FULL_RETRY_MS = 1_000;

/** Answers the SHA-256 of opened files: it reads one at a time, and each only once as long as it doesn't change. */
export function createHashQueue({ cacheMax = 256, queueMax = 8, perDevice = 3 } = {}) {
  const digests = new Map<string, string>();
  const inTurn = createTurns(1);
  const places = createSlots({ each: perDevice, total: queueMax });

  async function read(key: string, opened: OpenedShareFile): Promise<string> {
    const hash = createHash('sha256');
    for await (const bytes of bytesOf(opened)) hash.update(bytes);
    // Saved in the middle of it, the file is neither the old one nor the new.
    const stats = await askDisk(opened.real, () => opened.file.stat({ bigint: true }));
    const { mtimeMs } = versionOf(stats);
    if (mtimeMs !== opened.mtimeMs) throw new Refusal('changed');
    const digest = hash.digest('hex');
    keep(digests, key, digest, cacheMax);
    return digest;
  }

  return {
    /** Leaves the file open. Refuses with "busy" when too many wait already, or too many of one device. */
    async hash(opened: OpenedShareFile, deviceId: string): Promise<string> {
      const key = [norm(opened.real), opened.size, opened.mtimeMs, opened.ino].join('|');
      const known = digests.get(key);
      if (known) return known;
      const leave = places.take(deviceId);
      if (!leave) throw new Refusal('busy', FULL_RETRY_MS);
      try {
        // Whoever waited may have asked for the same file as the one before.
        return await inTurn(async () => digests.get(key) ?? (await read(key, opened)));
      } finally {
        leave();
      }
    },
  };
}
