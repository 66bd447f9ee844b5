/** What is being fetched from colleagues, and what was. The back end does it; the page follows, and tells. */
import type { RemoteJob } from '../../../shared/bridge/shares.ts';
import { shortName } from '../../../shared/file-name.ts';
import { addTo } from '../../../shared/maps.ts';
import { changeFiles } from '../../documents/library.ts';
import { API, quietly } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { nameOf } from './place.ts';
import { ofFile, refusalText } from './refusals.ts';

/** A file in a colleague's share. */
export interface RemoteFile {
  peerId: string;
  shareId: string;
  path: string;
  name: string;
  ext: string;
  size: number;
  mtimeMs?: number;
}

export interface Download extends RemoteJob {
  /** Where it comes from, if it was started on this page. */
  source?: RemoteFile;
  /** The colleague has saved the file again since. */
  isOutdated?: boolean;
}
/** By their ids, in the order in which they came. */
export const downloads = new Map<string, Download>();
/** A download is new, has ended or was taken off the list. */
export const downloadsChanged = signal();
/** More has arrived of some. */
export const downloadsGrown = signal();

/** The downloads that were started on this page, by the place of each file. */
const started = new Map<string, string[]>();
const placeOf = ({ peerId, shareId, path }: RemoteFile) => [peerId, shareId, path].join('|');
/** Once the colleague has saved it again, it is another file. */
export const versionOf = (file: RemoteFile): string => [placeOf(file), file.size, file.mtimeMs].join('|');
export const isRunning = ({ state }: RemoteJob): boolean =>
  state === 'queued' || state === 'downloading' || state === 'verifying';

const startedOf = (file: RemoteFile): Download[] =>
  (started.get(placeOf(file)) ?? []).flatMap(jobId => downloads.get(jobId) ?? []);
/** What has come may be newer than what the page knew at the start. */
const broughtBy = ({ source, total, mtimeMs }: Download): RemoteFile =>
  mtimeMs === undefined ? source! : { ...source!, size: total, mtimeMs };
const brings = (job: Download, file: RemoteFile) => versionOf(broughtBy(job)) === versionOf(file);

/** The last download of a file. One that failed takes nothing from whoever has it already. */
export function downloadOf(file: RemoteFile): Download | undefined {
  const jobs = startedOf(file).filter(job => brings(job, file));
  return jobs.findLast(job => isRunning(job) || job.state === 'done') ?? jobs.at(-1);
}

/** To be called with what a colleague has by now. */
export function noteVersion(file: RemoteFile) {
  for (const job of startedOf(file)) job.isOutdated = !brings(job, file);
}

/** Downloads go on while the page is loaded anew. */
export async function followDownloads() {
  API.fm.remote.onProgress(job => job.kind === 'download' && follow(job));
  const known = await quietly(API.fm.remote.jobs());
  for (const job of known ?? [])
    if (job.kind === 'download' && !downloads.has(job.jobId)) downloads.set(job.jobId, job);
  downloadsChanged();
}

function follow(job: RemoteJob) {
  const before = downloads.get(job.jobId);
  const now = { ...before, ...job, total: job.total || before?.total || 0 };
  downloads.set(job.jobId, now);
  if (before?.state === now.state) return growSoon();
  const name = shortName(now.name, 50);
  if (now.state === 'done') {
    if (now.source) noteVersion(broughtBy(now));
    if (now.file) changeFiles({ put: [now.file] });
    appToast(t('fmr.dlDone', { name }));
  } else if (now.state === 'failed')
    appToast(t('fmr.dlFail', { name, msg: refusalText(ofFile(now), nameOf(now.peerId)) }));
  downloadsChanged();
}

const GROW_MS = 140;
let growing: ReturnType<typeof setTimeout> | undefined;
/** Several downloads may tell of each piece that arrives. */
function growSoon() {
  if (growing) return;
  growing = setTimeout(() => {
    growing = undefined;
    downloadsGrown();
  }, GROW_MS);
}

export async function download(file: RemoteFile) {
  const { peerId, shareId, path, name, size } = file;
  const answer = await answered(API.fm.remote.download(peerId, shareId, path));
  if (!answer.ok)
    return appToast(
      t('fmr.dlFail', { name: shortName(name, 50), msg: refusalText(ofFile(answer), nameOf(peerId)) }),
    );
  const { jobId, existing } = answer;
  addTo(started, placeOf(file), jobId);
  const begun = { jobId, kind: 'download', peerId, name, state: 'queued', received: 0, total: size } as const;
  // The first news of it may have come before the answer.
  downloads.set(jobId, { ...(downloads.get(jobId) ?? begun), source: file });
  if (existing) appToast(t('fmr.dlExisting'));
  downloadsChanged();
}

/** The list changes when the back end says that it has ended. */
export const cancelDownload = (jobId: string) => void quietly(API.fm.remote.cancel(jobId));

export function forgetDownload(jobId: string) {
  downloads.delete(jobId);
  downloadsChanged();
}
export function forgetEnded() {
  for (const job of downloads.values()) if (!isRunning(job)) downloads.delete(job.jobId);
  downloadsChanged();
}
