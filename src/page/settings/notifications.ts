import type { NotifySettings } from '../../shared/bridge/shell.ts';
import type { TextKey } from '../../shared/texts.ts';
import { API, answerOf } from '../state.ts';
import { html } from '../ui/html.ts';
import type { IconName } from '../ui/icons.ts';
import { timeField } from '../ui/moment-field.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { settingRow, switchRow } from '../ui/setting-row.ts';
import { t } from '../ui/texts.ts';

type Switch = {
  [K in keyof NotifySettings]: NotifySettings[K] extends boolean ? K : never;
}[keyof NotifySettings];
/** In the order in which they stand there. */
const SWITCHES: Record<Switch, { icon: IconName; title: TextKey }> = {
  enabled: { icon: 'bell', title: 'settings.notifyEnabled' },
  sound: { icon: 'volume-2', title: 'settings.notifySound' },
  hideContent: { icon: 'eye-off', title: 'settings.notifyHideContent' },
  briefing: { icon: 'sunrise', title: 'settings.notifyBriefing' },
};

export async function notifySection(root: HTMLElement) {
  const settings = await API.getNotifySettings();
  const [from, to] = settings.dnd.split('-');
  const title = t('settings.notifyDnd');
  render(
    root,
    html`
      ${Object.entries(SWITCHES).map(([name, { icon, title }]) => switchRow(`notify.${name}`, { icon, title: t(title) }, { on: settings[name as Switch] }))}
      ${settingRow(
        { icon: 'moon', title, note: t('settings.notifyDndHint') },
        html`<span class="quiet-hours">
          ${timeField(html`id="quietFrom" aria-label="${t('settings.notifyDndFrom')}"`, from)}–${timeField(
            html`id="quietTo" aria-label="${t('settings.notifyDndTo')}"`,
            to,
          )}
        </span>`,
      )}
    `,
  );
  on(root, 'change', {
    '.switch': async field => {
      const input = field as HTMLInputElement;
      const name = input.id.slice('notify.'.length) as Switch;
      const saved = await answerOf(API.setNotifySettings({ [name]: input.checked }));
      input.checked = saved ? saved[name] : !input.checked;
    },
    '.quiet-hours': hours => {
      if (hours.querySelector('[aria-invalid]')) return; // it has said so itself
      const [from, to] = [...hours.querySelectorAll('input')].map(field => {
        field.defaultValue = field.value; // nothing that closing the settings could lose
        return field.value;
      });
      void API.setNotifySettings({ dnd: from && to ? `${from}-${to}` : '' });
    },
  });
}
