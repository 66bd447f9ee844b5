/** Which chats' events are shown; the personal calendar always stands first. */
import { SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import { chatNameOf } from '../people.ts';
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { openPopup } from '../ui/menu.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import { allEventsCache } from './events.ts';
import { calColorOf } from './labels.ts';
import { changeView, view } from './view.ts';

/** How many events each has. */
function sources() {
  const counts = new Map([[SELF_CHAT_ID, 0]]);
  for (const { chatId } of allEventsCache) counts.set(chatId, (counts.get(chatId) ?? 0) + 1);
  return counts;
}

/** "(2/3)", unless all are shown: whoever forgets that one is hidden believes that they are free. */
export function shownSources(): string {
  const all = [...sources().keys()];
  const shown = all.filter(chatId => !view.calHidden.has(chatId)).length;
  return shown < all.length ? `(${shown}/${all.length})` : '';
}

function calSourcesHtml(): Html {
  const row = ([chatId, count]: [string, number]) => html`
    <label class="menu-item cal-source" style="--source: ${calColorOf(chatId)}">
      <input class="check" type="checkbox" data-chat="${chatId}" ${!view.calHidden.has(chatId) && 'checked'}>
      <span class="cal-dot"></span>
      <span class="ellipsis" title="${chatNameOf(chatId)}">${chatNameOf(chatId)}</span>
      <span class="meta">${count > 0 && fmtCount(count)}</span>
    </label>`;
  return html`<p class="section-label">${t('cal.sources')}</p>${[...sources()].map(row)}`;
}

export function openSources(button: HTMLElement) {
  const popup = openPopup(calSourcesHtml(), button);
  if (!popup) return;
  popup.element.querySelector('input')!.focus();
  on(popup.element, 'change', {
    '[data-chat]': box => {
      const hidden = new Set(view.calHidden);
      if ((box as HTMLInputElement).checked) hidden.delete(box.dataset.chat!);
      else hidden.add(box.dataset.chat!);
      changeView({ calHidden: hidden });
    },
  });
}
