/** The line below the title strip that offers a newer version. */
import type { UpdateInfo, UpdateState } from '../../shared/bridge/shell.ts';
import { API, quietly } from '../state.ts';
import { html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { leaveScreen } from './modes.ts';

let update: UpdateInfo | null = null;
let progress: UpdateState | null = null;

export function setUpUpdateBanner() {
  const banner = document.getElementById('updateBanner')!;
  API.onUpdateAvailable(available => {
    if (!available) return;
    update = available;
    draw();
  });
  API.onUpdateProgress(now => {
    progress = now;
    draw();
  });
  const hide = () => {
    banner.hidden = true;
  };
  on(banner, 'click', {
    '#updateAction': act,
    '#updateSkip': () => {
      void API.skipUpdate(update!.version);
      hide();
    },
    '#updateClose': hide,
  });
}

async function act() {
  if (!update) return;
  if (progress?.status === 'ready') {
    // Else the program starts again.
    if ((await leaveScreen()) && !(await API.installUpdate())) appToast(t('update.notAllowed'));
    return;
  }
  progress = { status: 'downloading', percent: 0 };
  draw();
  progress = (await quietly(API.downloadUpdate(update.url))) ?? { status: 'error' };
  draw();
}

/** Also shows a banner that was closed: the state has changed since. */
function draw() {
  if (!update) return;
  const { version, mandatory } = update;
  const status = progress?.status;
  const isBusy = status === 'checking' || status === 'downloading';
  const text = isBusy
    ? t('update.downloading', { percent: progress?.percent ?? 0 })
    : status === 'ready'
      ? t('update.ready', { version: progress?.version ?? version })
      : status === 'error'
        ? t('update.failed')
        : t(mandatory ? 'update.mandatory' : 'update.available', { version });
  const banner = document.getElementById('updateBanner')!;
  banner.hidden = false;
  banner.classList.toggle('mandatory', mandatory);
  render(
    banner,
    html`
      <span>${text}</span>
      <button class="button solid small" id="updateAction" ${isBusy && 'disabled'}>${t(status === 'ready' ? 'update.restart' : 'update.action')}</button>
      ${!mandatory && status !== 'downloading' && html`<button class="button text small" id="updateSkip">${t('update.skip')}</button>`}
      ${!mandatory && iconButton('x', t('modal.close'), html`id="updateClose"`, { size: 16 })}
    `,
  );
}
