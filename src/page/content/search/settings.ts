/** Which folders the index of the documents' text covers, and how far it has come. */
import { type DocIndexStatus, MAX_INDEXED_BYTES } from '../../../shared/bridge/content.ts';
import type { FmRoot } from '../../../shared/bridge/library.ts';
import { MIB } from '../../../shared/units.ts';
import { rootLabel } from '../../documents/facts.ts';
import { library } from '../../documents/library.ts';
import { loadRoots } from '../../documents/roots.ts';
import { cancelDownload, loadModelStatus, models, modelsChanged } from '../../shell/ai-models.ts';
import { aiSettings } from '../../shell/ai-readiness.ts';
import { API } from '../../state.ts';
import { confirmModal, type Dialog, openDialog } from '../../ui/dialogs.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { switchRow, undoFields } from '../../ui/setting-row.ts';
import { t, textOf } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { modelProgress } from '../model-progress.ts';
import { getSearchModel, lacksModel } from './model.ts';
import { found, search } from './search.ts';
import {
  changed,
  docIndex,
  extentText,
  loadStatus,
  pauseReason,
  pauseText,
  reasonText,
  statusChanged,
} from './status.ts';
import './settings.css';

/**
 * Null while closed. It keeps a second dialog from opening and lets a late `draw` end without
 * doing anything.
 */
let dialog: Dialog | null = null;
/**
 * What the dialog shows beyond the index status. It lives here and not in the elements, so it
 * outlasts redraws; each opening resets it.
 */
const shown = {
  /** Why the index can't be turned on. */
  refusal: '',
  isClearing: false,
  hasProblems: false,
};

const drawSoon = everyFrame(draw);
export function followSettings() {
  statusChanged.on(drawSoon);
  modelsChanged.on(drawSoon);
}

export async function openIndexSettings() {
  if (dialog) return;
  // Must come before `openDialog`, whose body is drawn from these values by `settings`.
  Object.assign(shown, { refusal: '', isClearing: false, hasProblems: false });
  const own = openDialog({
    id: 'indexOverlay',
    width: 560,
    title: t('fm.idx.title'),
    body: settings(),
    foot: html`
      <button class="button danger" id="indexClear">${t('fm.idx.clear')}</button>
      <button class="button" id="indexAgain">${t('fm.idx.reindex')}</button>`,
    actions: [{ text: t('fm.idx.done'), look: 'solid', press: () => !shown.isClearing }],
    clickOutside: true,
    // `clear` reaches for `dialog!` after its wait, so the dialog has to stay open until the
    // deletion has ended.
    mayLeave: () => !shown.isClearing,
    closed() {
      dialog = null;
      // The index may have been turned on, turned off or cleared meanwhile. Searching again brings
      // results for the same query, or drops those that no longer hold.
      search(found.query);
      // The button that has led here is gone as soon as there is an index.
      if (document.activeElement === document.body) document.getElementById('filesSearch')!.focus();
    },
  });
  dialog = own;
  listenIn(own.element);
  own.element.querySelector<HTMLElement>('#indexSwitch')!.focus({ preventScroll: true });
  // The dialog is already open with what was known before. `followSettings` doesn't follow the
  // roots, so the draw after this wait is what brings freshly loaded folders in.
  await Promise.all([loadStatus(), loadModelStatus(), loadRoots()]);
  draw();
}

function listenIn(element: HTMLElement) {
  on(element, 'change', {
    '#indexSwitch': field => turn((field as HTMLInputElement).checked),
    '[data-root]': () => {
      // `setRoots` gets the whole choice, not the one box that changed; with the last tick gone
      // that is an empty list.
      const ticked = [...element.querySelectorAll<HTMLElement>('[data-root]:checked')];
      return follow(API.fm.index.setRoots(ticked.map(box => box.dataset.root!)));
    },
  });
  on(element, 'click', {
    '#indexModel': async () => {
      // `getSearchModel` may also switch AI on, without which turning on the index would be
      // refused again. After a failed or cancelled download the index is left as it is.
      if (await getSearchModel()) await turn(true);
    },
    '#indexModelStop': () => cancelDownload({ kind: 'embed' }),
    '[data-ai-settings]': () => aiSettings.open?.(),
    '#indexAgain': () => follow(API.fm.index.reindex()),
    '#indexClear': clear,
    '#indexProblems': () => {
      shown.hasProblems = !shown.hasProblems;
      draw();
    },
  });
}

async function turn(isOn: boolean) {
  // An old refusal must not outlive a new try.
  shown.refusal = '';
  const answer = await follow(API.fm.index.setEnabled(isOn));
  // `follow` has drawn before the refusal is noted, hence the second draw. 'aiOff' then leads to
  // the model offer, 'noUrl' to an error with the way to the settings. No answer at all leaves the
  // refusal empty.
  if (answer && !answer.ok) shown.refusal = answer.error;
  draw();
}

/**
 * The common way of changes to the index: `changed` takes the answer, the dialog is redrawn, and
 * the caller gets the answer to judge.
 */
async function follow(asked: ReturnType<typeof API.fm.index.reindex>) {
  const answer = await changed(asked);
  draw();
  // The browser has already flipped the switch or box that was clicked, so a change that was
  // refused or got no answer has to be undone in the fields too. The dialog may have closed during
  // the wait.
  if (!answer?.ok && dialog) undoFields(dialog.body);
  return answer;
}

async function clear() {
  const isSure = await confirmModal({
    title: t('fm.idx.clearConfirm'),
    desc: t('fm.idx.clearHint'),
    act: t('fm.idx.clear'),
    destroys: true,
  });
  if (!isSure) return;
  // From here on the dialog can't be left.
  shown.isClearing = true;
  const answer = await follow(API.fm.index.clear());
  shown.isClearing = false;
  // The draw in `follow` still saw `isClearing` and disabled both buttons in the foot; this one
  // gives back those that apply.
  draw();
  dialog!.element.querySelector<HTMLElement>('#indexSwitch')!.focus(); // there is nothing left to delete
  if (answer?.ok) appToast(t('fm.idx.cleared'));
}

function draw() {
  if (!dialog) return;
  // Only the body is rendered again. The foot was made once at opening, so its buttons are
  // switched by hand below.
  render(dialog.body, settings());
  const { status } = docIndex;
  const isOn = !!status?.enabled;
  // Chosen folders count as content: with the index off and no files, one chosen folder still
  // leaves something to clear. With the index on, clearing is possible even when it is empty.
  const isEmpty = !status || !(status.files || status.skipped || status.errors || status.roots.length);
  const disable = (id: string, isDisabled: boolean) => {
    dialog!.element.querySelector<HTMLButtonElement>(id)!.disabled = isDisabled || shown.isClearing;
  };
  disable('#indexAgain', !isOn);
  disable('#indexClear', !isOn && isEmpty);
}

function settings(): Html {
  const { status } = docIndex;
  const isOn = !!status?.enabled;
  const chosen = status?.roots ?? [];
  // When only the model is missing, the dialog offers it in place of the refusal.
  const needsModel = lacksModel(shown.refusal) || (isOn && lacksModel(status.paused));
  const refusal = lacksModel(shown.refusal) ? '' : shown.refusal;
  // The state is left out where the index is off and the model is missing, so that the offer
  // stands alone.
  return html`
    <div class="notice index-privacy">
      ${icon('shield-check', 18)}
      <div>
        <b>${t('fm.idx.privacyTitle')}</b>
        <p>${t('fm.idx.privacy')}</p>
        <p class="meta">${t('fm.idx.limitsNote', { mb: MAX_INDEXED_BYTES / MIB })}</p>
      </div>
    </div>
    ${switchRow('indexSwitch', { icon: 'database', title: t('fm.idx.enable') }, { on: isOn })}
    <section aria-label="${t('fm.idx.roots')}">
      <h3 class="section-label">${t('fm.idx.roots')}</h3>
      ${library.roots.map(root => folder(root, chosen.includes(root.id)))}
      ${!chosen.length && html`<p class="dialog-text">${t('fm.idx.rootsHint')}</p>`}
    </section>
    ${status && (isOn || !needsModel) && stateView(status)}
    ${
      (refusal || needsModel) &&
      html`<div class="index-lack">
        ${refusal && html`<p class="error" role="alert">${pauseReason(refusal)}${aiButton(refusal)}</p>`}
        ${needsModel && modelOffer()}
      </div>`
    }`;
}

/** What AI lacks is put right in its settings. */
const aiButton = (reason: string): Html | false =>
  reason !== 'diskFull' &&
  html` <button class="button text small" data-ai-settings>${t('fm.ai.offOpen')}</button>`;

/**
 * While the model is coming there is progress and a way to cancel; otherwise a button to fetch it,
 * with the error of the last try if there is one. The size is 0 until the model status is loaded.
 */
function modelOffer(): Html {
  const coming = models.coming.get('embed');
  const error = models.failures.get('embed');
  const mb = models.status.find(({ kind }) => kind === 'embed')?.sizeMB ?? 0;
  if (!coming)
    return html`
      <div class="index-model">
        <p role="alert">${t('fm.idx.needsModel')}</p>
        <button class="button solid" id="indexModel">${t('fm.idx.getModel', { mb })}</button>
        ${error && html`<span class="error" role="alert">${textOf(error)}</span>`}
      </div>`;
  return html`
    <div class="index-model">
      <span role="status">${t('fm.idx.gettingModel')}</span>
      <button class="button small" id="indexModelStop">${t('modal.cancel')}</button>
      ${modelProgress(coming, t('settings.aiModelEmbed'))}
    </div>`;
}

function folder(root: FmRoot, isChosen: boolean): Html {
  // A folder turned off in the library can't be changed here, but a chosen one keeps its tick. The
  // `:checked` query in `listenIn` finds disabled boxes too, so saving another folder doesn't drop
  // it.
  const off = !root.enabled && html` <span class="meta">${t('fm.idx.rootOff')}</span>`;
  return html`
    <label class="setting row" data-key="${root.id}" title="${root.path}">
      <input type="checkbox" class="check" data-root="${root.id}" ${isChosen && 'checked'} ${!root.enabled && 'disabled'}>
      <span class="row-text"><span>${rootLabel(root)}${off}</span><span class="meta ellipsis">${root.path}</span></span>
    </label>`;
}

function stateView(status: DocIndexStatus): Html {
  const { enabled, paused, running, done, total, skipped, errors, embedder, limitHit } = status;
  const facts = [extentText(status)];
  if (skipped) facts.push(t('fm.idx.skipped', { n: fmtCount(skipped) }));
  if (errors) facts.push(t('fm.idx.errors', { n: fmtCount(errors) }));
  // A pause outranks running, as in `stateText`, so spinner and bar never stand beside the reason
  // for a pause.
  const isRunning = enabled && !paused && running;
  // Live reading is off during a run, or each new count would be read out. The bar's `max` is at
  // least 1, since a total of 0 is no valid maximum. A pause for want of the model gets no
  // settings button, because `modelOffer` covers it.
  return html`
    <div class="index-state ${enabled && paused && 'warn'}">
      <p aria-live="${isRunning ? 'off' : 'polite'}">${isRunning && html`<span class="spinner"></span>`}<span>${stateText(status)}${enabled && paused && !lacksModel(paused) && aiButton(paused)}</span></p>
      ${isRunning && html`<progress class="progress" value="${done}" max="${Math.max(total, 1)}"></progress>`}
      <p class="meta">${facts.join(' · ')}</p>
      ${enabled && embedder && html`<p class="meta">${t(`fm.idx.engine.${embedder}`)}</p>`}
      ${limitHit && html`<p class="index-limit">${icon('triangle-alert', 16)}${t('fm.idx.limit')}</p>`}
      ${status.problems.length > 0 && problems(status)}
    </div>`;
}

/**
 * The order decides: an index that is off says so even if it is also paused, and a paused one
 * doesn't claim to be idle or running.
 */
function stateText({ enabled, paused, running, done, total, current }: DocIndexStatus): string {
  if (!enabled) return t('fm.idx.off');
  if (paused) return pauseText(paused);
  if (!running) return t('fm.idx.idle');
  return t('fm.idx.running', { done: fmtCount(done), total: fmtCount(total), name: current ?? '…' });
}

/**
 * Inside, `problems` is the list from the status, not this function. Whether it is unfolded is
 * kept in `shown`, so progress redraws don't fold it up.
 */
const problems = ({ problems }: DocIndexStatus): Html => html`
  <button class="index-problems" id="indexProblems" aria-expanded="${String(shown.hasProblems)}">
    ${icon('chevron-down', 16)}${t('fm.idx.problems')}</button>
  ${
    shown.hasProblems &&
    html`<ul>${problems.map(({ name, reason }) => html`<li><span class="ellipsis" title="${name}">${name}</span><span class="meta">${reasonText(reason)}</span></li>`)}</ul>`
  }`;
