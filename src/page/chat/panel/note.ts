/** The details of a personal note. */
import type { MessageKind } from '../../../shared/messages/kinds.ts';
import type { ChatRecord } from '../../state.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { factRow, messageLine } from './rows.ts';

const contentOf = (chat: ChatRecord) => (chat.messages ?? []).filter(message => !message.deleted);
const moment = (ts: number) => (ts ? fmtDateTime(ts, ' · ') : '—');

export function noteFacts(chat: ChatRecord): Html {
  const { note } = chat;
  const created = note?.ts ?? 0;
  const updated = note?.updatedTs ?? chat.messages?.at(-1)?.ts ?? created;
  return html`
    <div class="fact">${icon('message-square', 18)}<span>${t('notes.infoMessages', { count: note?.count ?? contentOf(chat).length })}</span></div>
    ${factRow('calendar', moment(created), t('notes.infoCreated'))}
    ${factRow('clock', moment(updated), t('notes.infoUpdated'))}
    <div class="note-actions">
      <button class="button" id="rpNoteRename">${t('notes.rename')}</button>
      <button class="button danger" id="rpNoteDelete">${t('notes.delete')}</button>
    </div>
  `;
}

const RECENT = 3;
const ICONS: Partial<Record<MessageKind, IconName>> = { image: 'image', file: 'file' };

export function recentSection(chat: ChatRecord): Html | false {
  if (chat.kind !== 'note') return false;
  const recent = contentOf(chat).slice(-RECENT).reverse();
  return html`
    <h3 class="section-label">${t('notes.infoRecent')}</h3>
    ${recent.map(message => messageLine(message, ICONS[message.kind] ?? 'message-square'))}
    ${!recent.length && html`<p class="meta">${t('notes.infoEmpty')}</p>`}
  `;
}
