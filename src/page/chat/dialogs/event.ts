import { SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import { MINUTE_MS } from '../../../shared/units.ts';
import {
  codesOfNamesakes,
  hasColleagues,
  isPerson,
  nameApart,
  nameWithCode,
  takesWork,
} from '../../people.ts';
import { API, activeChat, type ChatRecord, findChat } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import {
  addDays,
  atTime,
  dateText,
  momentOf,
  momentText,
  nextFullHour,
  readMoment,
} from '../../ui/moment.ts';
import { enterText, lastMoment, momentField, unclearText } from '../../ui/moment-field.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { remindOfEvent } from '../event-answers.ts';
import { sortedChats } from '../list/order.ts';
import { showSent } from '../sent.ts';
import { destination, missing } from './fields.ts';

export interface EventPrefill {
  title?: string;
  at?: number;
  place?: string;
  /** Let the user choose where the event goes; else the open chat. */
  pickChat?: boolean;
  /** Shows where the event stands now. */
  created?: (at: number, chatId: string) => void;
}

const TIMES = ['09:00', '13:30', '15:00'];

/** Every chat that can have an event, the personal calendar first. */
function destinations() {
  const codes = codesOfNamesakes();
  const chats = sortedChats().filter(takesWork);
  // Behind the name, which is what the user types to find it.
  const nameOf = (chat: ChatRecord) => nameWithCode(chat, codes) + (chat.kind === 'group' ? ' 👥' : '');
  return [
    { id: SELF_CHAT_ID, name: t('calendar.personal') },
    ...chats.map(chat => ({ id: chat.id, name: nameOf(chat) })),
  ];
}

function whoSeesIt(chatId?: string): string {
  const chat = findChat(chatId);
  if (chat && isPerson(chat)) return t('event.modalHintPair', { name: nameApart(chat) });
  return t(hasColleagues(chat) ? 'event.modalHint' : 'event.modalHintOwn');
}

export function openEventModal(prefill: EventPrefill = {}) {
  const open = activeChat();
  // Tab leads to the next field: a blank that is typed there must not change the day.
  const preset = (kind: 'days' | 'time', value: string, text: string) =>
    html`<button type="button" class="filter-chip" tabindex="-1" data-${kind}="${value}">${text}</button>`;

  const { body } = openDialog({
    title: t('event.createLabel'),
    body: html`
      <p class="dialog-text">${whoSeesIt(prefill.pickChat ? SELF_CHAT_ID : open?.id)}</p>
      <label class="field">${t('event.nameLabel')}
        <input class="input" name="name" value="${prefill.title}" placeholder="${t('event.namePlaceholder')}"></label>
      <label class="field">${t('event.timeLabel')}
        ${momentField(html`name="at"`, momentText(prefill.at ?? nextFullHour()))}</label>
      <div class="presets">
        ${preset('days', '0', t('event.quickToday'))}${preset('days', '1', t('event.quickTomorrow'))}
        <span class="meta">${t('event.quickTimes')}</span>${TIMES.map(time => preset('time', time, time))}
      </div>
      <label class="field">${t('event.placeLabel')}
        <input class="input" name="place" value="${prefill.place}" placeholder="${t('event.placePlaceholder')}"></label>
      ${
        prefill.pickChat
          ? html`<label class="field">${t('event.chatLabel')}<select class="input" name="chat">${destinations().map(
              chat => html`<option value="${chat.id}">${chat.name}</option>`,
            )}</select></label>`
          : destination(open)
      }
      <p class="error" role="alert" hidden></p>
    `,
    actions: [{ text: t('event.cancel') }, { text: t('event.create'), look: 'solid', press: create }],
  });
  const field = (name: string) => body.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  const error = body.querySelector<HTMLElement>('.error')!;
  const at = () => momentOf(field('at').value);
  const tell = (why: string) => {
    error.hidden = !why;
    error.textContent = why;
  };
  on(body, 'change', {
    '[name="chat"]': () => {
      body.querySelector('.dialog-text')!.textContent = whoSeesIt(field('chat').value);
    },
  });
  on(body, 'click', {
    // The day that stands there may be any, such as the one that was chosen in the calendar.
    '[data-days]'({ dataset }) {
      const day = dateText(addDays(undefined, Number(dataset.days)));
      const held = momentText(lastMoment(field('at')) ?? undefined);
      enterText(field('at'), momentText(readMoment(day, { kind: 'moment' }, held)!));
    },
    '[data-time]': ({ dataset }) =>
      enterText(field('at'), momentText(atTime(lastMoment(field('at')), dataset.time!))),
  });

  async function create() {
    const title = typed(field('name')).trim();
    const time = at();
    const chatId = prefill.pickChat ? field('chat').value : open?.id;
    if (!title || !time || !chatId) {
      const isUnclear = !!title && time === null;
      return missing(
        field(!title ? 'name' : 'at'),
        isUnclear ? unclearText(field('at')) : t('event.validation'),
        tell,
      );
    }
    const place = typed(field('place')).trim() || undefined;
    const asked = API.createEvent(chatId, { title, at: time, place });
    if (!(await showSent(asked))) return false;
    const made = await asked;
    if (made?.kind === 'event') void remindOfEvent({ ...made.event, chatId, msgId: made.id });
    // Enter in the name takes the time that was proposed, which nobody may have looked at.
    const isOver = time + MINUTE_MS < Date.now();
    appToast(t(isOver ? 'event.createdOver' : 'event.created', { time: momentText(time) }));
    prefill.created?.(time, chatId);
    return true;
  }
}
