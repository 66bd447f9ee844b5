/** The menu that comes in from the left: the own device, and what isn't needed every day. */
import { openGroupModal } from '../chat/groups/members.ts';
import { avatar, colorOf } from '../people.ts';
import { openDiagnosis } from '../shell/diagnosis.ts';
import { isNight, toggleNight } from '../shell/theme.ts';
import { API, drawWithState, quietly, state } from '../state.ts';
import { html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { type Layer, openLayer } from '../ui/layers.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { pickAvatar } from './me.ts';
import { openSettings } from './settings.ts';
import './drawer.css';

interface Entry {
  id: string;
  icon: IconName;
  title: 'menu.newGroup' | 'menu.settings' | 'menu.diag';
  run: () => unknown;
}
/** The drawer closes before one of them opens. */
const ENTRIES: Entry[] = [
  { id: 'newGroupBtn', icon: 'users', title: 'menu.newGroup', run: () => openGroupModal() },
  { id: 'settingsBtn', icon: 'settings', title: 'menu.settings', run: openSettings },
  { id: 'diagBtn', icon: 'network', title: 'menu.diag', run: () => openDiagnosis() },
];

let drawer: Layer | null = null;

/** The own picture on the rail opens it. */
export function setUpDrawer() {
  on(document.getElementById('rail')!, 'click', { '#railAvatar': openDrawer });
  drawWithState(draw);
}

function openDrawer() {
  drawer = openLayer(
    html`<div id="drawer" role="dialog" aria-label="${t('rail.menuTitle')}" tabindex="-1"></div>`,
    {
      id: 'drawerVeil',
      clickOutside: true,
      closed: () => {
        drawer = null;
      },
    },
  );
  draw();
  void refreshAddresses();
  on(drawer.element, 'click', {
    '#nightToggle': async () => {
      await toggleNight();
      draw();
    },
    '#drawerAvatar': () => {
      closeDrawer();
      void pickAvatar();
    },
    '.drawer-entry': button => {
      closeDrawer();
      ENTRIES.find(({ id }) => id === button.id)?.run();
    },
  });
}

/** Colleagues type the address that stands here, and the computer may be in another network by now. */
async function refreshAddresses() {
  const me = await quietly(API.getMe());
  if (me && state.me) state.me.ips = me.ips;
  draw();
}

const closeDrawer = () => drawer?.close();

function draw() {
  const { me } = state;
  if (!drawer || !me) return;
  render(
    drawer.element.firstElementChild!,
    html`
      <div class="drawer-head">
        <button id="drawerAvatar" title="${t('menu.avatar')}" aria-label="${t('menu.avatar')}">${avatar({ ...me, color: colorOf(me.deviceId) })}</button>
        <div class="drawer-me">
          <h2>${me.name}</h2>
          <p class="meta selectable">${me.ips.join(' · ') || t('me.noNetwork')}</p>
        </div>
      </div>
      ${ENTRIES.map(
        ({ id, icon: name, title }) => html`
          <button class="drawer-entry" id="${id}">${icon(name, 18)}<span>${t(title)}</span></button>`,
      )}
      <button class="drawer-entry" id="nightToggle" role="switch" aria-checked="${isNight() ? 'true' : 'false'}">
        ${icon('moon', 18)}<span>${t('menu.night')}</span><i class="switch"></i>
      </button>
    `,
  );
}
