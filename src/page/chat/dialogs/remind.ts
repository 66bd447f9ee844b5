import { isLocalChat } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { nameApart } from '../../people.ts';
import { API, activeChat, findChat, quietly } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { momentOf } from '../../ui/moment.ts';
import { momentField } from '../../ui/moment-field.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { previewText } from '../preview.ts';
import { showHeaderNotice } from '../standing.ts';
import { missing } from './fields.ts';

const MINUTES = [30, 60, 180] as const;

/**
 * Chooses when the desktop reminds of a message. What was chosen before stays, and is seen nowhere else. The field has the
 * focus: the first blank of "5/1 8:00" would press a button.
 */
export async function openRemindModal(message: StoredMessage) {
  const reminders = (await quietly(API.listReminders())) ?? [];
  const known = reminders.filter(({ msgId }) => msgId === message.id);
  const { body, close } = openDialog({
    title: t('remind.modalTitle'),
    body: html`
      <p class="dialog-text">${previewText(message)}</p>
      ${known.map(
        ({ id, at }) =>
          html`<p class="presets meta">${t('remind.setAt', { time: fmtDateTime(at) })} ${iconButton('trash-2', t('remind.remove'), html`data-remove="${id}"`, { look: 'small', size: 16 })}</p>`,
      )}
      <div class="presets">
        ${MINUTES.map(minutes => html`<button class="filter-chip" data-minutes="${minutes}">${t(`remind.min${minutes}`)}</button>`)}
        <button class="filter-chip" data-tomorrow>${t('remind.tomorrow')}</button>
      </div>
      <label class="field">${t('remind.orPick')}${momentField(html`autofocus`, '', { kind: 'moment', isAhead: true })}</label>
    `,
    actions: [
      { text: t('remind.cancel') },
      {
        text: t('remind.ok'),
        look: 'solid',
        press: () => {
          const field = body.querySelector('input')!;
          const at = momentOf(field.value);
          if (at && at > Date.now()) return setReminder(message, at);
          if (at) appToast(t('remind.isOver'));
          return missing(field);
        },
      },
    ],
  });
  const choose = (at: number) => {
    close();
    void setReminder(message, at);
  };
  on(body, 'click', {
    async '[data-remove]'(button) {
      await API.removeReminder(button.dataset.remove!);
      button.closest('p')!.remove();
      body.querySelector('input')!.focus();
    },
    '[data-minutes]': ({ dataset }) => choose(Date.now() + Number(dataset.minutes) * 60_000),
    '[data-tomorrow]': () => {
      const morning = new Date();
      morning.setDate(morning.getDate() + 1);
      choose(morning.setHours(8, 0, 0, 0));
    },
  });
}

async function setReminder(message: StoredMessage, at: number) {
  const chat = findChat(message.peerId);
  const name =
    chat &&
    (message.out && !isLocalChat(chat.id) ? t('remind.fromYou', { name: nameApart(chat) }) : nameApart(chat));
  const text = `${name ? `${name}: ` : ''}${previewText(message)}`;
  const reminders = await quietly(API.addReminder({ at, text, chatId: chat?.id, msgId: message.id }));
  if (!reminders) return appToast(t('composer.createFailed'));
  const told = t('remind.setAt', { time: fmtDateTime(at) });
  if (chat === activeChat()) showHeaderNotice(told);
  else appToast(told); // it would stand under another name
}
