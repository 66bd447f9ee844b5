import { rmSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_BIN } from '../../../shared/file-formats.ts';
import { extOf } from '../../library/paths.ts';
import { Refusal } from '../refusal.ts';
import { hex, type Jobs, type RemoteFile } from './jobs.ts';
import type { FetchInto } from './transfer.ts';

interface Preview {
  /** A folder of its own, with nothing but the copy. */
  folder: string;
  path: string;
  name: string;
  ext: string;
  size: number;
  peerId: string;
}

/** Copies of colleagues' documents to look at. The page knows each by a token only, and none outlives the program. */
export function createPreviews(deps: {
  jobs: Pick<Jobs, 'start' | 'cancel'>;
  fetchInto: FetchInto;
  folder: string;
  /** How many are there at a time. */
  keep: number;
}) {
  const previews = new Map<string, Preview>();
  let cleared = Promise.resolve();
  let lastJob: string | undefined;

  function close(token: unknown): boolean {
    const preview = previews.get(token as string);
    if (preview) void remove(preview.folder);
    return previews.delete(token as string);
  }

  return {
    /** Answers when the whole copy is there. */
    async preview(file: RemoteFile) {
      await cleared;
      const folder = join(deps.folder, hex(8));
      await mkdir(folder, { recursive: true, mode: 0o700 });
      // The user looks at one document at a time, and must not wait for those that were passed by.
      deps.jobs.cancel(lastJob);
      const { jobId, done } = deps.jobs.start('preview', file, job => deps.fetchInto(folder, MAX_BIN, job));
      lastJob = jobId;
      const copy = await done;
      if (!copy.ok) {
        await remove(folder);
        throw new Refusal(copy.error, copy.retryMs);
      }
      const { path, name, size, mtimeMs } = copy;
      const token = hex(16);
      const ext = extOf(name);
      previews.set(token, { folder, path, name, ext, size, peerId: file.peerId });
      for (const oldest of [...previews.keys()].slice(0, -deps.keep)) close(oldest);
      return { token, jobId, name, ext, size, mtimeMs };
    },

    /** For the back end alone. */
    previewPath: (token: unknown): string | null => previews.get(token as string)?.path ?? null,
    previewInfo(token: unknown): Pick<Preview, 'name' | 'ext' | 'size' | 'peerId'> | null {
      const preview = previews.get(token as string);
      if (!preview) return null;
      const { name, ext, size, peerId } = preview;
      return { name, ext, size, peerId };
    },
    closePreview: close,

    /** Also deletes what an earlier run had no time to. */
    clear(): Promise<void> {
      previews.clear();
      cleared = remove(deps.folder);
      return cleared;
    },
    /** The same before the program ends. */
    stop(): void {
      previews.clear();
      try {
        rmSync(deps.folder, { recursive: true, force: true });
      } catch {
        // Something still has a copy open. The next start deletes it.
      }
    },
  };
}

/** Where another program has the copy open, it stays until the next start. */
const remove = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
