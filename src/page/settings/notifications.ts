import type { NotifySettings } from '../../shared/bridge/shell.ts';
import type { TextKey } from '../../shared/texts.ts';
import { API, answerOf } from '../state.ts';
import { html } from '../ui/html.ts';
import type { IconName } from '../ui/icons.ts';
import { isLeft } from '../ui/layers.ts';
import { momentOf } from '../ui/moment.ts';
import { timeField } from '../ui/moment-field.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { settingRow, switchRow } from '../ui/setting-row.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';

type Switch = {
  [K in keyof NotifySettings]: NotifySettings[K] extends boolean ? K : never;
}[keyof NotifySettings];
/** In the order in which they stand there. */
const SWITCHES: Record<Switch, { icon: IconName; title: TextKey; note?: TextKey }> = {
  enabled: { icon: 'bell', title: 'settings.notifyEnabled', note: 'settings.notifyEnabledHint' },
  sound: { icon: 'volume-2', title: 'settings.notifySound' },
  hideContent: {
    icon: 'eye-off',
    title: 'settings.notifyHideContent',
    note: 'settings.notifyHideContentHint',
  },
  briefing: { icon: 'sunrise', title: 'settings.notifyBriefing' },
};

export async function notifySection(root: HTMLElement) {
  const settings = await API.getNotifySettings();
  const [from, to] = settings.dnd.split('-');
  const title = t('settings.notifyDnd');
  render(
    root,
    html`
      ${Object.entries(SWITCHES).map(([name, { icon, title, note }]) => switchRow(`notify.${name}`, { icon, title: t(title), note: note && t(note) }, { on: settings[name as Switch] }))}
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
      const fields = [...hours.querySelectorAll('input')];
      for (const field of fields) if (momentOf(field.value) !== null) field.ariaInvalid = null;
      if (hours.querySelector('[aria-invalid]')) return; // it has said so itself
      const [from, to] = fields.map(field => {
        field.defaultValue = field.value; // nothing that closing the settings could lose
        return field.value;
      });
      void API.setNotifySettings({ dnd: from && to ? `${from}-${to}` : '' });
    },
  });
  on(root, 'focusout', {
    '.quiet-hours': (hours, { target, relatedTarget }) => {
      const isWithin = hours.contains(relatedTarget as Node | null) || !isLeft(target as HTMLElement);
      if (isWithin || hours.querySelector('[aria-invalid]')) return;
      const [from, to] = hours.querySelectorAll('input') as unknown as [HTMLInputElement, HTMLInputElement];
      const isHalf = !from.value !== !to.value;
      const isSame = !!from.value && from.value === to.value;
      if (!isHalf && !isSame) return;
      (from.value ? to : from).ariaInvalid = 'true';
      appToast(t(isHalf ? 'settings.notifyDndHalf' : 'settings.notifyDndSame'));
    },
  });
}
