/** A colleague's file, to be read here. It is a copy for a while; only a download stays. */

import { API, quietly } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { inTime } from '../../ui/in-time.ts';
import { signal } from '../../ui/signal.ts';
import type { Place, ViewerHandle } from '../../viewer/contract.ts';
import { isTooBig } from '../../viewer/formats.ts';
import { FileViewer } from '../../viewer/viewer.ts';
import {
  type Download,
  download,
  downloads,
  downloadsChanged,
  noteVersion,
  type RemoteFile,
  versionOf,
} from './downloads.ts';
import { folder, folderChanged } from './folder.ts';
import { pathTo, place } from './place.ts';
import { createRetries, hasEnded, type Refusal } from './refusals.ts';

export const preview = {
  file: null as RemoteFile | null,
  /** `big` and `unknown` are never asked for. */
  state: 'loading' as 'loading' | 'shown' | 'big' | 'unknown' | 'refused',
  percent: 0,
  /** Why it isn't shown, or why nobody knows whether what is shown is still the newest. */
  refusal: null as Refusal | null,
};
/** Another file was opened, or what is known of the open one has changed. */
export const previewChanged = signal();

/** What was opened last; whatever comes for an earlier one is dropped. */
let turn = 0;
let token: string | null = null;
let viewer: ViewerHandle | null = null;
/** Where the file was read before it is fetched again. */
let readAt: Place | undefined;
const retries = createRetries(() => fetchCopy(preview.file!));

/** The viewer knows a copy by its token only, and can do no more than read it. */
const { readText, readBinary, readDocText, closePreview: release } = API.fm.remote;
const reader = { readText, readBinary, readDocText };

export function followPreviews() {
  API.fm.remote.onProgress(({ kind, peerId, name, received, total }) => {
    const { file, state } = preview;
    if (kind !== 'preview' || file?.peerId !== peerId || file.name !== name) return;
    // A colleague who was busy has found the time.
    if (received && state === 'refused') Object.assign(preview, { state: 'loading', refusal: null });
    else if (state !== 'loading') return;
    preview.percent = total ? Math.min(99, Math.floor((100 * received) / total)) : 0;
    previewChanged();
  });
}

/** Ends the view. The copy is deleted by itself some time, so nobody waits for an answer. */
function drop() {
  turn++;
  retries.stop();
  readAt = viewer?.place() ?? readAt;
  viewer?.destroy();
  viewer = null;
  if (token) void quietly(release(token));
  token = null;
}

/** The file that is open already stays as it is, unless its colleague has saved it since. */
export async function openPreview(file: RemoteFile, { again = false } = {}) {
  const isSame = preview.file && versionOf(preview.file) === versionOf(file);
  if (!again && isSame && (preview.state === 'loading' || preview.state === 'shown')) return renewPreview();
  drop();
  if (!again) readAt = undefined;
  retries.begin();
  const { path, name, ext, size } = file;
  const isBig = isTooBig(ext, size);
  const isKnown = FileViewer.canView({ name, ext, path });
  Object.assign(preview, { file, percent: 0, refusal: null });
  preview.state = isBig ? 'big' : isKnown ? 'loading' : 'unknown';
  previewChanged();
  if (preview.state === 'loading') await fetchCopy(file);
}

async function fetchCopy(file: RemoteFile) {
  const mine = turn;
  const { peerId, shareId, path, ext } = file;
  const answer = await answered(API.fm.remote.preview(peerId, shareId, path));
  if (mine !== turn) return void (answer.ok && quietly(release(answer.token)));
  if (!answer.ok) return refuse(answer);
  token = answer.token;
  const { name, size, mtimeMs } = answer;
  // The colleague may have saved it since the folder was listed: what was downloaded before is another file then.
  Object.assign(preview, { state: 'shown', refusal: null, file: { ...file, size, mtimeMs } });
  listAnew(preview.file!);
  previewChanged();
  const options = {
    file: { name, ext, size, path: token, mtimeMs },
    api: reader,
    place: readAt,
    onRequestOpenExternal: () => void download(file),
  };
  const shown = await quietly(FileViewer.render(emptyHost(), options));
  if (mine !== turn) shown?.destroy();
  else if (shown) viewer = shown;
  else refuse({ ok: false, error: 'failed' });
}

/** The lists tell the same of a document as its head. */
function listAnew(file: RemoteFile) {
  noteVersion(file);
  const { peerId, shareId, path, size, mtimeMs } = file;
  if (place.peer?.deviceId !== peerId || place.share?.id !== shareId) return;
  const entry = folder.entries.find(({ name }) => pathTo(name) === path);
  if (!entry || (entry.size === size && entry.mtimeMs === mtimeMs)) return;
  Object.assign(entry, { size, mtimeMs });
  folderChanged({ isOther: false });
}

function refuse(refusal: Refusal) {
  Object.assign(preview, { state: 'refused', refusal });
  previewChanged();
  retries.after(refusal);
}

/** Each document gets a place of its own, so that nothing of the last one is left. */
function emptyHost(): HTMLElement {
  const host = document.createElement('div');
  host.className = 'document-host';
  document.querySelector('#remoteBody > .document-host')!.replaceWith(host);
  return host;
}

export const openAgain = () => void (preview.file && openPreview(preview.file, { again: true }));

export function closePreview() {
  drop();
  preview.file = null;
  previewChanged();
}
/** Nobody looks any more. Who was reading finds the document at the same place again. */
export const pausePreview = () => viewer || drop();
export const resumePreview = () => (viewer ? renewPreview() : openAgain());
/** To be called whenever the user turns to it again. What is still on its way comes as it is now. */
export function renewPreview() {
  const { file, state } = preview;
  if (place.isShown && file && (viewer || state === 'refused')) void lookAfter(file);
}

/** A computer that is silent for longer keeps nobody from what they have pressed. */
const PATIENCE_MS = 1_000;
const unlessSilent = <T>(asked: Promise<T>) => inTime(PATIENCE_MS, asked).catch(() => null);

/** What comes is what the colleague has now, and so is what stands beside it. */
export async function downloadShown() {
  const file = preview.file!; // another one may be shown by then, or none
  await unlessSilent(lookAfter(file));
  await download(file);
}

/** Whether what was downloaded is what the colleague has now; else that is shown, and offered. */
export async function isCurrent(job: Download): Promise<boolean> {
  const { source } = job;
  const now = source && (await unlessSilent(API.fm.remote.stat(source.peerId, source.shareId, source.path)));
  if (now?.ok) listAnew({ ...source!, size: now.size, mtimeMs: now.mtimeMs });
  const { isOutdated } = downloads.get(job.jobId) ?? job;
  if (!isOutdated) return true;
  downloadsChanged();
  renewPreview();
  return false;
}

/**
 * The colleague may have saved it since, or share it no longer, or again. While they are away, what was there is still
 * worth reading.
 */
async function lookAfter({ peerId, shareId, path }: RemoteFile) {
  const mine = turn;
  const now = await answered(API.fm.remote.stat(peerId, shareId, path));
  if (mine !== turn || !place.isShown) return;
  const { size, mtimeMs } = preview.file!;
  const isRefused = preview.state === 'refused';
  if (now.ok && (isRefused || now.size !== size || now.mtimeMs !== mtimeMs)) {
    Object.assign(preview.file!, { size: now.size, mtimeMs: now.mtimeMs });
    listAnew(preview.file!);
    return openAgain();
  }
  if (!now.ok && (isRefused || hasEnded(now))) {
    drop();
    retries.begin();
    return refuse(now);
  }
  preview.refusal = now.ok ? null : now;
  previewChanged();
}
