import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { cut } from '../../../shared/cut.ts';
import { sanitizeFileName } from '../../../shared/file-name.ts';
import { askFar } from '../../disk/far-folder.ts';
import { norm } from '../../library/paths.ts';
import { hiddenSegment, validSegment } from '../names.ts';
import { SHARE_MAX_FILE } from '../protocol.ts';
import type { Jobs, RemoteFile, Started } from './jobs.ts';
import type { FetchInto } from './transfer.ts';

const MAX_FOLDER = 60;

/** Keeps colleagues' documents, in a folder for each of them. */
export function createDownloads(deps: {
  jobs: Pick<Jobs, 'start'>;
  fetchInto: FetchInto;
  /** Holds the colleagues' folders. */
  folder: () => string;
  peerName: (deviceId: string) => string;
}) {
  /** The job of each document that is on its way; at first the folder for it is still being made. */
  const running = new Map<string, Promise<Started>>();

  async function begin(file: RemoteFile, earlier?: Promise<Started>): Promise<Started> {
    const last = await earlier;
    if (last && !last.signal.aborted) return last;
    const folder = join(deps.folder(), peerFolderName(deps.peerName(file.peerId), file.peerId));
    await askFar(folder, () => mkdir(folder, { recursive: true }));
    await last?.done; // a cancelled job may still be deleting what it had, under the same name
    return deps.jobs.start('download', file, job => deps.fetchInto(folder, SHARE_MAX_FILE, job));
  }

  /** Answers as soon as the download has begun. Asked for twice, a document still comes once. */
  return async function download(file: RemoteFile): Promise<{ jobId: string; existing?: true }> {
    const key = [file.peerId, file.shareId, norm(file.path)].join('|');
    const last = running.get(key);
    const wanted = begin(file, last);
    running.set(key, wanted);
    const forget = () => void (running.get(key) === wanted && running.delete(key));
    wanted.then(({ done }) => done.then(forget), forget);
    const { jobId } = await wanted;
    return { jobId, ...((await last)?.jobId === jobId && { existing: true }) };
  };
}

/** People may call themselves anything. */
export function peerFolderName(name: unknown, fallback: string): string {
  const own = short(typeof name === 'string' ? name.slice(0, 200) : '', '');
  const folder = validSegment(own) ? own : short(fallback, 'peer');
  // The library passes hidden and system folders by.
  return hiddenSegment(folder) || folder.startsWith('~') ? `_${folder}` : folder;
}

const short = (text: string, fallback: string) =>
  cut(sanitizeFileName(text, fallback), MAX_FOLDER).replace(/[.\s]+$/, '');
