/** Downloads from colleagues, at the foot of the column: what runs, and what has become of the others. */
import type { RemoteJob } from '../../../shared/bridge/shares.ts';
import { done } from '../../documents/answers.ts';
import { canSend, sendFiles } from '../../documents/send.ts';
import { API } from '../../state.ts';
import { fileNameHtml } from '../../ui/file-name.ts';
import { fmtBytes } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import {
  cancelDownload,
  type Download,
  downloads,
  downloadsChanged,
  downloadsGrown,
  forgetDownload,
  forgetEnded,
  isRunning,
} from './downloads.ts';
import { nameOf } from './place.ts';
import { isCurrent } from './preview.ts';
import { ofFile, refusalText } from './refusals.ts';

/** The newest are listed. */
const LISTED = 40;

export function setUpTray(column: HTMLElement) {
  const onJob = (act: (job: Download) => unknown) => (button: HTMLElement) =>
    act(downloads.get(button.closest<HTMLElement>('[data-job]')!.dataset.job!)!);
  on(column, 'click', {
    '[data-do="clear"]': forgetEnded,
    '[data-job] [data-do="cancel"]': onJob(({ jobId }) => cancelDownload(jobId)),
    '[data-job] [data-do="dismiss"]': onJob(({ jobId }) => forgetDownload(jobId)),
    '[data-job] [data-do="reveal"]': onJob(reveal),
    '[data-job] [data-do="send"]': onJob(send),
  });
  for (const change of [downloadsChanged, downloadsGrown]) change.on(drawTray);
}

export const reveal = ({ file }: RemoteJob) => file && done(API.fm.reveal(file.path));

let isAsking = false;
export async function send(job: Download) {
  if (isAsking) return; // pressed again while a computer is silent, and then there would be two questions
  isAsking = true;
  const isStillSo = await isCurrent(job).finally(() => (isAsking = false));
  if (isStillSo) await sendFiles([job.file!]);
  else appToast(t('fmr.job.outdated'));
}

export function drawTray() {
  const tray = document.getElementById('remoteDownloads');
  if (!tray) return;
  const listed = [...downloads.values()].reverse().slice(0, LISTED);
  const hasEnded = [...downloads.values()].some(job => !isRunning(job));
  tray.hidden = !listed.length;
  render(
    tray,
    html`
      <header>
        ${icon('download', 16)}<h3>${t('fmr.tray.title')}</h3>
        ${hasEnded && html`<button class="button text small" data-do="clear">${t('fmr.tray.clear')}</button>`}
      </header>
      <div class="remote-jobs">${listed.map(jobRow)}</div>`,
  );
}

const act = (what: string, sign: IconName, text: string): Html =>
  iconButton(sign, text, html`data-do="${what}"`, { look: 'small', size: 16 });

function jobRow(job: Download): Html {
  const { jobId, name, file, isOutdated } = job;
  const text = stateText(job);
  return html`
    <div class="remote-job" data-key="${jobId}" data-job="${jobId}">
      <span class="file-facts">${fileNameHtml(name)}<span class="meta ellipsis" title="${text}">${text}</span></span>
      ${
        isRunning(job)
          ? act('cancel', 'circle-x', t('fmr.tray.cancel'))
          : html`
            ${file && act('reveal', 'folder-open', t('fmr.tray.reveal'))}
            ${file && canSend && !isOutdated && act('send', 'send-horizontal', t('fmr.tray.send'))}
            ${act('dismiss', 'x', t('fmr.tray.dismiss'))}`
      }
      ${isRunning(job) && progressOf(job)}
    </div>`;
}

/** Without a value nobody knows yet how long it takes. */
function progressOf({ state, received, total }: RemoteJob): Html {
  const value = state === 'verifying' ? 1 : state === 'downloading' && total ? received / total : null;
  return html`<progress class="progress" ${value !== null && html`value="${value}"`}></progress>`;
}

function stateText(job: Download): string {
  const { state, received, total, file, peerId, isOutdated } = job;
  const bytes = fmtBytes(received);
  switch (state) {
    case 'queued':
    case 'verifying':
    case 'cancelled':
      return t(`fmr.job.${state}`);
    case 'downloading':
      return total
        ? t('fmr.job.downloading', {
            pct: Math.min(99, Math.floor((100 * received) / total)),
            done: bytes,
            total: fmtBytes(total),
          })
        : t('fmr.job.downloadingNoTotal', { done: bytes });
    case 'done':
      if (isOutdated) return t('fmr.job.outdated');
      // Only the page that was there when it ended knows where it lies.
      return t(file ? 'fmr.job.done' : file === null ? 'fmr.job.doneNoRoot' : 'fmr.job.doneBefore');
    default:
      return refusalText(ofFile(job), nameOf(peerId));
  }
}
