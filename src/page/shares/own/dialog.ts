/** What this computer shares, with whom, and who has looked. Every change is one request, whose answer is shown. */
import { MAX_LABEL, type ShareAccess, type SharedFolder } from '../../../shared/bridge/shares.ts';
import { createReload } from '../../../shared/turns.ts';
import { API, quietly } from '../../state.ts';
import { askModal, confirmModal, type Dialog, openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { renderRows } from '../../ui/rows.ts';
import { undoFields } from '../../ui/setting-row.ts';
import { recall, remember } from '../../ui/storage.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import {
  accessLog,
  accessLogChanged,
  accessRows,
  addAccess,
  clearAccessLog,
  readAccessLog,
  showOnlyDownloads,
} from './access-log.ts';
import { isForNobody, logSection, sharingSections } from './sections.ts';
import {
  changed,
  isAnyShared,
  loadFigures,
  loadFiguresSoon,
  loadSharing,
  sharing,
  sharingChanged,
} from './sharing.ts';
import './dialog.css';

let dialog: Dialog | null = null;

const { share } = API.fm;

export function setUpSharing() {
  const drawSoon = everyFrame(draw);
  for (const change of [sharingChanged, accessLogChanged]) change.on(drawSoon);
  share.onActivity(entry => {
    if (!dialog) return; // it is read with the others when the user looks
    addAccess(entry);
    loadFiguresSoon();
  });
}

export async function openSharing(closed?: () => unknown) {
  const own = openDialog({
    id: 'shareCfgOverlay',
    width: 620,
    title: t('share.cfgTitle'),
    body: html`<div class="sharing" tabindex="-1" autofocus><p class="meta" role="status">${t('share.log.loading')}</p></div>`,
    actions: [{ text: t('settings.close') }],
    clickOutside: true,
    closed() {
      dialog = null;
      sharing.isShown = false;
      const { config } = sharing;
      // The switch says that it's on, and what is still missing may not have been in view.
      if (config?.enabled && !isAnyShared(config)) appToast(t('share.folder.empty'));
      else if (config?.enabled && isForNobody(config.acl)) appToast(t('share.acl.nobody'));
      closed?.();
    },
  });
  dialog = own;
  listen(own.element);
  await loadSharing();
  if (dialog !== own) return;
  sharing.isShown = true;
  draw();
  void loadFigures();
  void readAccessLog();
}

function draw() {
  const body = dialog?.body.querySelector<HTMLElement>('.sharing');
  if (!body || !sharing.isShown) return;
  const { config } = sharing;
  if (!config) return render(body, html`<p class="dialog-text">${t('share.err.generic')}</p>`);
  render(body, html`${sharingSections(config)}${logSection()}`);
  renderRows(body.querySelector('.accesses')!, accessRows());
  if (document.activeElement === document.body) body.focus({ preventScroll: true }); // its button is gone
}

const showTruth = () => dialog && undoFields(dialog.body);

async function change(asked: ReturnType<typeof share.setEnabled>) {
  const isDone = await changed(asked);
  if (!isDone) {
    await loadSharing();
    draw();
    showTruth();
  }
  loadFiguresSoon();
  return isDone;
}

const INTRODUCED = 'talvero.shareIntro';
const SHARED_BEFORE = '1';

async function switchSharing(isOn: boolean) {
  if (isOn && recall(INTRODUCED) !== SHARED_BEFORE) {
    const isSure = await confirmModal({
      title: t('share.intro.title'),
      desc: t('share.intro.desc'),
      act: t('share.intro.act'),
    });
    if (!isSure) return showTruth();
    remember(INTRODUCED, SHARED_BEFORE);
  }
  await change(share.setEnabled(isOn));
}

/** Whoever has never shared anything takes a folder in this list for a shared one. */
async function addFolder(options: Parameters<typeof share.addFolder>[0]) {
  const isAdded = await change(share.addFolder(options));
  if (isAdded && !sharing.config?.enabled && recall(INTRODUCED) !== SHARED_BEFORE) await switchSharing(true);
}

async function renameFolder({ id, label }: SharedFolder) {
  const desc = t('share.folder.renameDesc');
  const name = await askModal({
    title: t('share.folder.rename'),
    desc,
    placeholder: desc,
    value: label,
    act: t('modal.save'),
  });
  if (name && name !== label) await change(share.setFolder(id, { label: name.slice(0, MAX_LABEL) }));
}

async function removeFolder({ id, label }: SharedFolder) {
  const isSure = await confirmModal({
    title: t('share.folder.removeTitle', { name: label }),
    desc: t('share.folder.removeDesc'),
    act: t('share.folder.remove'),
  });
  if (isSure) await change(share.removeFolder(id));
}

/** Chosen since the last request left. */
let nextAccess: ShareAccess | null = null;
const sendAccess = createReload(async () => {
  const sent = nextAccess!;
  nextAccess = null;
  await change(share.setAcl(sent));
  showNextAccess();
});

/** The next choice may come before the answer to the last one. It builds on that, so one request follows the other. */
function setAccess(acl: ShareAccess) {
  nextAccess = acl;
  showNextAccess();
  void sendAccess();
}
function showNextAccess() {
  if (!nextAccess || !sharing.config) return;
  sharing.config.acl = nextAccess;
  sharingChanged();
}

function pickAccess(list: HTMLElement) {
  const { acl } = sharing.config!;
  const ticked = [...list.querySelectorAll<HTMLInputElement>(':checked')].map(({ value }) => value);
  setAccess({ ...acl, [acl.mode]: ticked });
}

function setSpeed(field: HTMLInputElement) {
  const mbps = Number(field.value.trim().replace(',', '.'));
  if (mbps >= 0.1 && mbps <= 1000) return void change(share.setLimits({ mbps }));
  appToast(t('share.limit.invalid'));
  field.value = String(sharing.config!.limits.mbps); // what was drawn in it is older while somebody types there
}

async function decide(row: HTMLElement, decision: 'allow' | 'deny' | 'reset') {
  const { device, code } = row.dataset;
  if (await change(share.decide(device!, decision, code))) await loadFigures();
}

async function revoke(deviceId?: string) {
  const answer = await quietly(deviceId ? share.revoke(deviceId) : share.revoke());
  const said = deviceId ? t('share.dev.revoked') : t('share.dev.revokedAll');
  appToast(answer?.ok ? said : t('share.err.generic'));
  loadFiguresSoon();
}

async function clearLog() {
  const isSure = await confirmModal({
    title: t('share.log.clearTitle'),
    desc: t('share.log.clearDesc'),
    act: t('share.log.clear'),
    destroys: true,
  });
  if (!isSure) return;
  await clearAccessLog();
  await loadFigures(); // today's are counted from it
}

function listen(element: HTMLElement) {
  const folderOf = (inner: HTMLElement) => {
    const { folder } = inner.closest<HTMLElement>('[data-folder]')!.dataset;
    return sharing.config!.shares.find(({ id }) => id === folder)!;
  };
  const deviceOf = (inner: HTMLElement) => inner.closest<HTMLElement>('[data-device]')!;
  const checked = (field: HTMLElement) => (field as HTMLInputElement).checked;
  on(element, 'change', {
    '#shareMaster': field => switchSharing(checked(field)),
    '#shareApprove': field => change(share.setApprove(checked(field))),
    '#shareMbps': field => setSpeed(field as HTMLInputElement),
    '.sharing-folder .switch': field =>
      change(share.setFolder(folderOf(field).id, { enabled: checked(field) })),
    '.sharing-picks': pickAccess,
  });
  on(element, 'keydown', {
    '#shareMbps': (field, { key }) => {
      if (key !== 'Enter') return;
      field.blur(); // what was typed counts
      field.focus();
    },
  });
  on(element, 'click', {
    '[data-do="add"]': () => addFolder({ kind: 'folder' }),
    '[data-do="addTemplates"]': () =>
      addFolder({ kind: 'templates', label: t('share.folder.templatesLabel') }),
    '[data-do="rename"]': button => renameFolder(folderOf(button)),
    '[data-do="remove"]': button => removeFolder(folderOf(button)),
    '[data-mode]': ({ dataset }) => {
      const { acl } = sharing.config!;
      const mode = dataset.mode as ShareAccess['mode'];
      if (mode !== acl.mode) setAccess({ ...acl, mode });
    },
    '[data-do="allow"]': button => decide(deviceOf(button), 'allow'),
    '[data-do="deny"]': button => decide(deviceOf(button), 'deny'),
    '[data-do="reset"]': button => decide(deviceOf(button), 'reset'),
    '[data-do="revoke"]': button => revoke(deviceOf(button).dataset.device),
    '[data-do="revokeAll"]': () => revoke(),
    '[data-do="onlyDownloads"]': () => showOnlyDownloads(!accessLog.onlyDownloads),
    '[data-do="clear"]': clearLog,
    '[data-do="more"]': () => readAccessLog({ further: true }),
  });
}
