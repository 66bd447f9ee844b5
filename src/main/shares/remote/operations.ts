import type { Handlers } from '../../../shared/bridge/entry.ts';
import type { ToPage } from '../../../shared/bridge/index.ts';
import type { FmResult } from '../../../shared/bridge/library.ts';
import type { remote } from '../../../shared/bridge/shares.ts';
import { fpShort } from '../../../shared/people.ts';
import type { FilesManager } from '../../library/manager.ts';
import type { Store } from '../../store/store.ts';
import { createShareClient, type ShareClientDeps } from './client.ts';

/** What the page asks of colleagues' folders. It learns a path only of what was downloaded. */
export function createRemote({
  store,
  library,
  toPage,
  ...deps
}: Omit<ShareClientDeps, 'onProgress' | 'getFingerprint'> & {
  store: Pick<Store, 'getFingerprint' | 'getPeers'>;
  library: Pick<FilesManager, 'recv' | 'locate' | 'originsChanged'>;
  toPage: Pick<ToPage, 'fm'>;
}) {
  const tell = toPage.fm.remote.onProgress;
  const client = createShareClient({
    ...deps,
    getFingerprint: deviceId => store.getFingerprint(deviceId),
    // That a download is done is told together with what it has become.
    onProgress: job => (job.kind === 'download' && job.state === 'done') || tell(job),
  });

  async function tellWhenDone(jobId: string): Promise<void> {
    const result = await client.result(jobId);
    const job = client.jobs().find(each => each.jobId === jobId);
    if (!result?.ok || !job) return;
    const { path, name, mtimeMs } = result;
    tell({ ...job, name, mtimeMs, file: await library.locate(path) });
    library.originsChanged(); // the folder that it lies in may have come into being with it
  }

  /** The system's own words about a copy would name its path. */
  async function read<T>(
    reader: (path: unknown) => Promise<FmResult<T>>,
    token: unknown,
  ): Promise<FmResult<T>> {
    const result = await reader(client.previewPath(token));
    return result.ok ? result : { ok: false, error: result.error };
  }

  const operations: Handlers<typeof remote> = {
    peers: () =>
      store
        .getPeers()
        .filter(({ deviceId }) => client.usable(deviceId))
        .map(({ deviceId, name }) => ({ deviceId, name, fpShort: fpShort(store.getFingerprint(deviceId)) })),
    shares: client.shares,
    list: (peerId, shareId, folder, cursor) => client.list(peerId, shareId, folder ?? '', cursor),
    stat: client.stat,
    preview: client.preview,
    readText: token => read(library.recv.readText, token),
    readBinary: token => read(library.recv.readBinary, token),
    readDocText: token => read(library.recv.readDocText, token),
    closePreview: client.closePreview,
    async download(peerId, shareId, path) {
      const begun = await client.download(peerId, shareId, path);
      if (begun.ok && !begun.existing) void tellWhenDone(begun.jobId);
      return begun;
    },
    cancel: client.cancel,
    jobs: client.jobs,
  };
  return { operations, startSweeper: client.startSweeper, stop: client.stop };
}
