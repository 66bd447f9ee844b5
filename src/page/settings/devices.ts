import { API, changeChat } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { settingRow } from './row.ts';

/** The devices whose security keys are remembered, each with a way to learn its key anew. */
export async function devicesSection(root: HTMLElement) {
  on(root, 'click', { '[data-forget]': ({ dataset }) => void forget(dataset.forget!) });

  async function forget(deviceId: string) {
    const question = { title: t('settings.forgetConfirmTitle'), desc: t('settings.forgetConfirmDesc') };
    if (!(await confirmModal(question))) return;
    await API.forgetFingerprint(deviceId);
    changeChat(deviceId, { keyChanged: false }); // its messages come through again
    await draw();
    // The focus was on the button that is gone.
    (root.querySelector<HTMLElement>('[data-forget]') ?? root).focus({ preventScroll: true });
  }

  async function draw() {
    const devices = await API.listTrustedDevices();
    render(
      root,
      devices.length
        ? html`${devices.map(({ deviceId, fp, name }) =>
            settingRow(
              { icon: 'fingerprint', title: name, note: fp.slice(0, 8) },
              html`<button class="button small" data-forget="${deviceId}" aria-label="${t('settings.forget')}: ${name}">${t('settings.forget')}</button>`,
            ),
          )}`
        : html`<p class="dialog-text">${t('settings.securityEmpty')}</p>`,
    );
  }
  await draw();
}
