/** The short sections of the panel. */
import { hasColleagues } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messageLine } from './rows.ts';

/** The switch for notices of this chat, where there are any. */
export const notifySection = (chat: ChatRecord): Html | false =>
  hasColleagues(chat) &&
  html`<button class="row panel-line" id="rpNotifyRow" role="switch" aria-checked="${String(!chat.muted)}">
    ${icon('bell', 18)}<span>${t('rp.notifyLabel')}</span><i class="switch"></i></button>`;

export const pinsSection = ({ pins }: ChatRecord): Html | false =>
  !!pins?.length &&
  html`
    <h3 class="section-label">${t('rp.pinnedSection', { count: pins.length })}</h3>
    ${pins.map(pin => messageLine(pin, 'pin'))}`;

export const dangerSection = (chat: ChatRecord): Html | false =>
  chat.kind !== 'note' &&
  html`
    <button class="row panel-line danger" id="rpClearLocal">${icon('trash-2', 18)}<span>${t('rp.clearLocal')}</span></button>
    ${
      chat.kind === 'group' &&
      !chat.left &&
      html`<button class="row panel-line danger" id="rpLeaveGroupBtn">${icon('log-out', 18)}<span>${t('group.leave')}</span></button>`
    }`;
