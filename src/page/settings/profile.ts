import { avatar, colorOf, formatBdayDisplay } from '../people.ts';
import { API, quietly, state } from '../state.ts';
import { copyText } from '../ui/copy.ts';
import { fmtFingerprint } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { changeBday, pickAvatar, rename } from './me.ts';
import './profile.css';

export async function profileSection(root: HTMLElement) {
  let fingerprint: string | null = null;
  const draw = () => render(root, profileView(fingerprint));
  const drawAfter = (change: () => Promise<unknown>) => () => void change().then(draw);
  on(root, 'click', {
    '#settingsName': drawAfter(rename),
    '#settingsBday': drawAfter(changeBday),
    '.avatar, #changeAvatar': drawAfter(pickAvatar),
    '[data-copy]': ({ dataset }) => copyText(dataset.copy!),
  });
  draw();
  fingerprint = await quietly(API.getMyFingerprint());
  draw();
}

function profileView(fingerprint: string | null) {
  const { me } = state;
  if (!me) return html``;
  const change = t('menu.avatar');
  return html`
    <div class="profile">
      ${avatar({ ...me, color: colorOf(me.deviceId) })}
      <div class="profile-who">
        <button id="settingsName" title="${t('rename.title')}"><b>${me.name}</b> ${icon('pencil', 16)}</button>
        <button id="settingsBday" class="meta" title="${t('menu.bday')}">${icon('cake', 14)} ${
          me.bday ? formatBdayDisplay(me.bday) : `${t('bday.title')}: ${t('settings.bdayNotSet')}`
        }</button>
      </div>
      <button class="button" id="changeAvatar">${change}</button>
    </div>
    <div class="device">
      <div>
        <span class="meta">${t('settings.deviceIdLabel')}</span>
        <code class="selectable">${me.deviceId}${fingerprint && ` · ${fmtFingerprint(fingerprint)}`}</code>
      </div>
      ${iconButton('copy', t('settings.copy'), html`data-copy="${fingerprint ?? me.deviceId}"`, { size: 18 })}
    </div>
  `;
}
