/** Colleagues of the demo who share folders, as slow and as moody as real computers. */
import type { Push } from '../../shared/bridge/entry.ts';
import type { RemoteJob, remote } from '../../shared/bridge/shares.ts';
import { extensionOf } from '../../shared/file-formats.ts';
import { type Answers, wait } from './answers.ts';
import { newId, refused } from './shares.ts';
import {
  DIRECTOR,
  PREVIEW_PARAGRAPHS,
  PREVIEW_TEXT,
  REMOTE_SHARES,
  SECRETARY,
  SHARING,
  sampleFolders,
} from './shares-sample.ts';

const PAGE = 500;
const FIRST_STEP_MS = 200;
const STEP_MS = 350;
const STEPS = 12;
const VERIFY_MS = 500;
const DOWNLOADS = 'C:\\Users\\demo\\Downloads\\talvero\\Tủ chung\\Máy Kế toán';

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

type Job = RemoteJob & { path: string };

export function remoteAnswers({ onProgress }: Push<typeof remote>): Answers<typeof remote> {
  const opened = Date.now();
  let folders: ReturnType<typeof sampleFolders> | undefined;
  /** How often the director was asked. */
  let asked = 0;
  let last = 0;
  const jobs = new Map<string, Job>();
  const previews = new Set<string>();

  const publicOf = ({ path, ...job }: Job): RemoteJob => job;
  function tell(job: Job, change: Partial<RemoteJob>, more: Partial<RemoteJob> = {}) {
    Object.assign(job, change);
    onProgress({ ...publicOf(job), ...more });
  }
  /** As the folder's list tells of it. */
  function factsOf(peerId: string, shareId: string, path: string) {
    const name = nameOf(path);
    const listed = folders?.get(`${peerId}/${shareId}`)?.get(path.slice(0, -name.length - 1));
    const { size = 4096, mtimeMs = opened } = listed?.find(entry => entry.name === name) ?? {};
    return { size, mtimeMs };
  }
  const isRunning = ({ state }: RemoteJob) => state === 'queued' || state === 'downloading';

  /** One step of a download after the other, until it ends or is cancelled. */
  async function run(job: Job) {
    const { name, total } = job;
    for (let ms = FIRST_STEP_MS; ; ms = STEP_MS) {
      await wait(ms);
      if (job.state === 'cancelled') return;
      if (job.received >= total) break;
      if (/Bang ke|Cu\./.test(name) && job.received > total * 0.4)
        return tell(job, { state: 'failed' }, { error: 'integrity' });
      tell(job, { state: 'downloading', received: Math.min(total, job.received + total / STEPS) });
    }
    tell(job, { state: 'verifying' });
    await wait(VERIFY_MS);
    if ((job.state as RemoteJob['state']) === 'cancelled') return;
    const file = {
      id: `dl-${job.jobId}`,
      path: `${DOWNLOADS}\\${name}`,
      name,
      ext: extensionOf(name),
      size: total,
      mtimeMs: Date.now(),
      cat: 'doc' as const,
      rootId: 'r3',
      dir: DOWNLOADS,
    };
    tell(job, { state: 'done' }, { file });
  }

  return {
    async peers() {
      await wait(150);
      return SHARING;
    },
    async shares(peerId) {
      await wait(250);
      if (peerId === SECRETARY) return refused('busy', 4000);
      if (peerId === DIRECTOR && ++asked <= 2) return refused('pending');
      const shares = REMOTE_SHARES[peerId];
      return shares ? { ok: true, shares, hidden: 0 } : refused('offline');
    },
    async list(peerId, shareId, folder, cursor) {
      await wait(180);
      folders ??= sampleFolders(opened);
      const tree = folders.get(`${peerId}/${shareId}`);
      if (!tree) return refused('denied');
      const entries = tree.get(folder ?? '');
      if (!entries) return refused('notFound');
      const from = Number(cursor ?? 0);
      const end = from + PAGE;
      return {
        ok: true,
        entries: entries.slice(from, end),
        hidden: folder === '' && !from ? 2 : 0,
        ...(end < entries.length && { next: String(end) }),
      };
    },
    stat: (...file) => ({ ok: true, ...factsOf(...file), sha256: '0'.repeat(64) }),

    async preview(peerId, shareId, path) {
      await wait(500);
      const name = nameOf(path);
      if (name.includes('Q2')) return refused('busy', 3000);
      if (name.includes('Alpha')) return refused('changed');
      const token = newId() + newId() + newId() + newId();
      previews.add(token);
      const about = factsOf(peerId, shareId, path);
      return { ok: true, token, jobId: `pv${++last}`, name, ext: extensionOf(name), ...about };
    },
    readText: token =>
      previews.has(token) ? { ok: true, text: PREVIEW_TEXT, mtimeMs: opened } : refused('denied'),
    readBinary: () => refused('failed'),
    readDocText: token =>
      previews.has(token)
        ? { ok: true, paragraphs: PREVIEW_PARAGRAPHS, mtimeMs: opened, truncated: false }
        : refused('denied'),
    closePreview: token => previews.delete(token),

    async download(peerId, _shareId, path) {
      await wait(120);
      const name = nameOf(path);
      if (name.includes('Beta')) return refused('noSpace');
      for (const job of jobs.values())
        if (job.peerId === peerId && job.path === path && isRunning(job))
          return { ok: true, jobId: job.jobId, existing: true };
      const n = ++last;
      const total = name.includes('Tong ket') ? 2_400_000 : 600_000 + (n % 5) * 90_000;
      const job: Job = {
        jobId: `dl${n}`,
        kind: 'download',
        peerId,
        path,
        name,
        state: 'queued',
        received: 0,
        total,
      };
      jobs.set(job.jobId, job);
      tell(job, {});
      void run(job);
      return { ok: true, jobId: job.jobId };
    },
    cancel(jobId) {
      const job = jobs.get(jobId);
      if (!job || !(isRunning(job) || job.state === 'verifying')) return false;
      tell(job, { state: 'cancelled' }, { error: 'cancelled' });
      return true;
    },
    jobs: () => [...jobs.values()].filter(isRunning).map(publicOf),
  };
}
