/** The window's first column: one button for each mode, with what waits there. */
import { keysOf } from '../../shared/keys.ts';
import { avatar, colorOf } from '../people.ts';
import { drawWithState, state, type WindowMode } from '../state.ts';
import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { followText } from './left-texts.ts';
import { MODES, screenOf, setRail } from './modes.ts';
import { clearSearch } from './sidebar.ts';
import { toggleNight } from './theme.ts';
import './rail.css';

export function setUpRail() {
  draw();
  drawWithState(draw);
  addEventListener('focusin', followText);
  on(document.getElementById('rail')!, 'click', {
    '[data-shows]': ({ dataset }) => {
      const mode = dataset.shows as WindowMode;
      // Whoever is there already wants the whole list: what was found hides what is new.
      if (mode === state.railMode && screenOf(mode)?.list) clearSearch();
      return setRail(mode);
    },
    '#railNight': toggleNight,
  });
}

function draw() {
  const menu = t('rail.menuTitle');
  const night = t('rail.nightTitle');
  render(
    document.getElementById('rail')!,
    html`
      ${keysOf(MODES).map(modeButton)}
      <div class="rail-gap"></div>
      <button class="rail-button" id="railNight" title="${night}" aria-label="${night}">${icon('moon')}</button>
      <button class="rail-button" id="railAvatar" title="${menu}" aria-label="${menu}">${
        state.me && avatar({ ...state.me, color: colorOf(state.me.deviceId) })
      }</button>
    `,
  );
}

function modeButton(shows: WindowMode): Html {
  const { id, icon: name, title } = MODES[shows];
  const badge = screenOf(shows)?.badge?.();
  const label = badge?.count ? `${t(title)} (${badge.count})` : t(title);
  return html`
    <button class="rail-button" id="${id}" data-shows="${shows}" title="${t(title)}" aria-label="${label}"
      aria-current="${shows === state.railMode ? 'true' : 'false'}">
      ${icon(name)}${badge?.count && html`<span class="badge ${badge.isLate && 'seal'}">${badge.count}</span>`}
    </button>`;
}
