/** The settings: one dialog, filled anew from the back end whenever it opens. */
import { aiSection } from '../assistant/settings/section.ts';
import { sharesSection } from '../shares/own/section.ts';
import { API, state } from '../state.ts';
import { openDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import { advancedSection } from './advanced.ts';
import { devicesSection } from './devices.ts';
import { interfaceSection } from './interface.ts';
import { notifySection } from './notifications.ts';
import { profileSection } from './profile.ts';
import './settings.css';

const WEBSITE = 'http://talvero.lan';

/** From top to bottom; each draws itself into its place. */
const SECTIONS = [
  { title: 'settings.profileSection', fill: profileSection },
  { title: 'settings.notifySection', fill: notifySection },
  { title: 'settings.securitySection', fill: devicesSection },
  { title: 'settings.interfaceSection', fill: interfaceSection },
  { title: 'share.section', fill: sharesSection },
  { title: 'settings.aiSection', fill: aiSection },
  { title: 'settings.advancedSection', fill: advancedSection },
] as const;

export function openSettings() {
  const version = state.me?.version;
  const { element, body } = openDialog({
    id: 'settingsOverlay',
    width: 620,
    title: t('settings.modalTitle'),
    body: html`
      <div class="settings" tabindex="-1" autofocus>${SECTIONS.map(
        ({ title }) =>
          html`<section aria-label="${t(title)}"><h3 class="section-label">${t(title)}</h3><div tabindex="-1"></div></section>`,
      )}</div>
    `,
    foot: html`<p class="meta" id="settingsFoot">Talvero ${version && `v${version}`} · <a href="${WEBSITE}">${new URL(WEBSITE).host}</a></p>`,
    actions: [{ text: t('settings.close'), press: close }],
    mayLeave: close,
  });
  on(element, 'click', {
    '#settingsFoot a': (_, event) => {
      event.preventDefault();
      void API.openExternal(WEBSITE);
    },
  });
  /** What couldn't be taken as it was typed would be gone. */
  function close(): boolean {
    body.querySelector<HTMLElement>(':focus')?.blur(); // what is typed there counts first
    const refused = body.querySelector<HTMLElement>('[aria-invalid]');
    refused?.focus();
    return !refused;
  }
  const places = body.querySelectorAll<HTMLElement>('section > div');
  SECTIONS.forEach(({ fill }, i) => void fill(places[i]!));
}
