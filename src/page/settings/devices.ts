import type { TrustedDevice } from '../../shared/bridge/shell.ts';
import { API, changeChat } from '../state.ts';
import { confirmModal, openDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { keepFocus } from '../ui/rows.ts';
import { buttonRow, settingRow } from '../ui/setting-row.ts';
import { t } from '../ui/texts.ts';

const none = () => html`<p class="dialog-text">${t('settings.securityEmpty')}</p>`;

/** How many devices' security keys are remembered. An office has dozens, so they stand in a dialog of their own. */
export async function devicesSection(root: HTMLElement) {
  async function draw() {
    const { length } = await API.listTrustedDevices();
    const line = { icon: 'fingerprint', title: t('settings.devicesLabel') } as const;
    keepFocus(root, () => render(root, length ? buttonRow('settingsDevices', line, length) : none()));
  }
  on(root, 'click', { '#settingsDevices': () => openDevices(draw) });
  await draw();
}

/** Each with a way to learn its key anew. */
async function openDevices(closed: () => unknown) {
  const { body } = openDialog({
    title: t('settings.devicesLabel'),
    width: 480,
    actions: [{ text: t('settings.close') }],
    closed: () => void closed(),
  });
  on(body, 'click', { '[data-forget]': ({ dataset }) => void forget(dataset.forget!, dataset.name!) });

  async function forget(deviceId: string, name: string) {
    const sure = await confirmModal({
      title: t('settings.forgetConfirmTitle', { name }),
      desc: t('settings.forgetConfirmDesc'),
      act: t('settings.forget'),
    });
    if (!sure) return;
    await API.forgetFingerprint(deviceId);
    changeChat(deviceId, { keyChanged: false, fingerprint: null }); // its messages come through again
    await draw();
    // The focus was on the button that is gone.
    body.closest('.dialog')!.querySelector<HTMLElement>('[data-forget], .dialog-actions > button')!.focus();
  }

  async function draw() {
    const devices = await API.listTrustedDevices();
    devices.sort((a, b) => a.name.localeCompare(b.name, 'vi'));
    render(body, devices.length ? html`${devices.map(deviceRow)}` : none());
  }
  await draw();
}

const deviceRow = ({ deviceId, fp, name }: TrustedDevice) =>
  settingRow(
    { icon: 'fingerprint', title: name, note: fp.slice(0, 8) },
    html`<button class="button small" data-forget="${deviceId}" data-name="${name}" aria-label="${t('settings.forget')}: ${name}">${t('settings.forget')}</button>`,
  );
