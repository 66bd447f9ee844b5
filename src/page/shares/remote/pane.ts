/** The right pane: a colleague's file, with what can be done about it. */
import { categoryOf } from '../../../shared/file-formats.ts';
import { action } from '../../documents/pane/head.ts';
import { canSend } from '../../documents/send.ts';
import { emptyState } from '../../ui/empty.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtDate, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { element, render } from '../../ui/render.ts';
import { passFocusOn } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import {
  cancelDownload,
  type Download,
  downloadOf,
  downloadsChanged,
  isRunning,
  type RemoteFile,
} from './downloads.ts';
import { nameOf } from './place.ts';
import { closePreview, downloadShown, openAgain, preview, previewChanged } from './preview.ts';
import { button, ofFile, refusalText, refusedState } from './refusals.ts';
import { reveal, send } from './tray.ts';

/**
 * The skeleton is rendered once, and later draws fill only the head, the note and the state. The
 * document host is merely hidden or shown here, so a redraw leaves its contents alone. Clicks are
 * bound to the view rather than to the buttons, which draw replaces time and again.
 */
export function setUpPane(view: HTMLElement) {
  render(
    view,
    html`
      <header class="document-head" id="remoteHead" hidden></header>
      <p class="bar remote-note" id="remoteNote" hidden></p>
      <div id="remoteBody"><div id="remoteState"></div><div class="document-host"></div></div>`,
  );
  // The job is looked up at the click, not when the button was drawn. Both assertions hold because
  // actions offers cancel, reveal and send only for a file whose download was found.
  const onJob = (act: (job: Download) => unknown) => () => act(downloadOf(preview.file!)!);
  on(view, 'click', {
    '[data-do="download"]': () => downloadShown(),
    '[data-do="cancel"]': onJob(({ jobId }) => cancelDownload(jobId)),
    '[data-do="reveal"]': onJob(reveal),
    '[data-do="send"]': onJob(send),
    '[data-do="close"]': closePreview,
    '[data-do="retry"]': openAgain,
  });
  const list = () => document.getElementById('remoteList');
  // A redraw can remove the very button that has the focus; the list then takes it. The signal for
  // growing downloads is left out on purpose of cost: nothing drawn here depends on how much has
  // arrived.
  for (const change of [previewChanged, downloadsChanged])
    change.on(() => passFocusOn('#remoteHead, #remoteBody', draw, list));
  draw();
}

/**
 * Without a file, head and note are hidden and only the empty state remains. Otherwise either the
 * document host or the state element is visible, never both.
 */
function draw() {
  const { file, state, refusal } = preview;
  const isShown = !!file && state === 'shown';
  for (const id of ['remoteHead', 'remoteNote']) element(id).hidden = !file;
  if (file) {
    render(element('remoteHead'), html`${facts(file)}<div class="head-actions">${actions(file)}</div>`);
    const name = nameOf(file.peerId);
    // A refusal beside a shown document means that the text may be old but can still be read, so
    // it only changes the note. In the state "refused" it fills the body instead, and the note
    // stays the usual one.
    const doubt = isShown && refusal && refusalText(ofFile(refusal), name);
    const note = doubt ? t('fmr.maybeOld', { why: doubt }) : t('fmr.tempNote', { name });
    const sign = icon(doubt ? 'circle-alert' : 'shield-check', 16);
    render(element('remoteNote'), html`${sign}<span class="ellipsis" title="${note}">${note}</span>`);
  }
  element('remoteState').hidden = isShown;
  element('remoteBody').querySelector<HTMLElement>('.document-host')!.hidden = !isShown;
  if (!isShown) render(element('remoteState'), stateOf(file));
}

function facts({ name, ext, size, mtimeMs }: RemoteFile): Html {
  // A file without an extension gets ".?". Without mtimeMs the third part is undefined and is
  // filtered out before joining, so that no separator is left dangling.
  const about = [`.${ext || '?'}`, fmtBytes(size), mtimeMs && t('fmr.modified', { date: fmtDate(mtimeMs) })];
  return html`
    ${fileBadge(categoryOf(name) ?? 'text')}
    <div class="head-facts">
      <div class="head-name"><h2 class="ellipsis" title="${name}">${name}</h2></div>
      <div class="head-meta" title="${mtimeMs && stampOf(mtimeMs)}">${about.filter(Boolean).join(' · ')}</div>
    </div>`;
}

/**
 * The job found belongs to the very version on show: if size or mtimeMs has changed since,
 * downloadOf finds none and Download is offered again. The same button returns for a failed job,
 * and for one that is done but has no file.
 */
function actions(file: RemoteFile): Html {
  const job = downloadOf(file);
  let own: Html | null;
  if (job && isRunning(job))
    own = html`
      <button class="button" data-key="running" disabled title="${t('fmr.downloading')}"><span class="spinner"></span><span>${t('fmr.downloading')}</span></button>
      ${action('cancel', 'circle-x', t('fmr.tray.cancel'))}`;
  else if (job?.state === 'done' && job.file && preview.state === 'loading')
    own = null; // until it's known whether the colleague has saved another version since
  else if (job?.state === 'done' && job.file)
    own = html`
      ${action('reveal', 'folder-open', t('fmr.tray.reveal'))}
      ${canSend && action('send', 'send-horizontal', t('fmr.tray.send'), 'solid')}`;
  else own = action('download', 'download', t('fmr.download'), 'solid');
  return html`${own}${iconButton('x', t('fmr.closePreview'), html`data-key="close" data-do="close"`)}`;
}

/** What stands there while no file is shown. */
function stateOf(file: RemoteFile | null): Html {
  // Called only while no document is shown. A missing file is tested first, since the other cases
  // need one.
  const { state, percent, refusal } = preview;
  if (!file)
    return emptyState({ icon: 'folder-tree', title: t('fmr.mainEmpty'), text: t('fmr.mainEmptySub') });
  // A percentage of 0 counts as unknown, so the plain waiting text stands until there is something
  // to tell.
  if (state === 'loading')
    return html`<p class="remote-waiting" role="status"><span class="spinner"></span>${percent ? t('fmr.pvLoadingPct', { pct: percent }) : t('fmr.pvLoading')}</p>`;
  if (state === 'refused')
    return refusedState(
      ofFile(refusal!),
      nameOf(file.peerId),
      button('retry', t('fmr.retry')),
      button('download', t('fmr.download')),
    );
  // What remains is "big" or a kind that can't be previewed. The file itself can still be fetched,
  // hence the button.
  return emptyState({
    icon: 'file-type',
    text: t(state === 'big' ? 'fmr.pvTooBig' : 'fmr.pvUnsupported'),
    button: button('download', t('fmr.download')),
  });
}
