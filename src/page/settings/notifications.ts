import type { NotifySettings } from '../../shared/bridge/shell.ts';
import { API } from '../state.ts';
import { html } from '../ui/html.ts';
import type { IconName } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { settingRow, switchRow } from './row.ts';

const SWITCHES = [
  { id: 'notifyEnabled', field: 'enabled', icon: 'bell' },
  { id: 'notifySound', field: 'sound', icon: 'volume-2' },
  { id: 'notifyHideContent', field: 'hideContent', icon: 'eye-off' },
  { id: 'notifyBriefing', field: 'briefing', icon: 'sunrise' },
] as const satisfies { id: string; field: keyof NotifySettings; icon: IconName }[];

export async function notifySection(root: HTMLElement) {
  const settings = await API.getNotifySettings();
  const [from, to] = settings.dnd.split('-');
  const title = t('settings.notifyDnd');
  render(
    root,
    html`
      ${SWITCHES.map(({ id, field, icon }) => switchRow(id, { icon, title: t(`settings.${id}`) }, { on: settings[field] }))}
      ${settingRow(
        { icon: 'moon', title, note: t('settings.notifyDndHint') },
        html`<span class="quiet-hours">
          <input class="input" type="time" id="quietFrom" value="${from}" aria-label="${t('settings.notifyDndFrom')}">–<input
            class="input" type="time" id="quietTo" value="${to}" aria-label="${t('settings.notifyDndTo')}">
        </span>`,
      )}
    `,
  );
  const time = (id: string) => root.querySelector<HTMLInputElement>(id)!.value;
  on(root, 'change', {
    '.switch': field => {
      const { id, checked } = field as HTMLInputElement;
      const changed = SWITCHES.find(each => each.id === id)!;
      void API.setNotifySettings({ [changed.field]: checked });
    },
    '.quiet-hours': () => {
      const [from, to] = [time('#quietFrom'), time('#quietTo')];
      void API.setNotifySettings({ dnd: from && to ? `${from}-${to}` : '' });
    },
  });
}
