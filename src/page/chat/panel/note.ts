/** The details of a personal note. */
import type { MessageKind } from '../../../shared/messages/kinds.ts';
import type { ChatRecord } from '../../state.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { factRow, messageLine } from './rows.ts';

export function noteFacts(chat: ChatRecord): Html {
  const { count, ts, updatedTs } = chat.note!;
  return html`
    <div class="fact">${icon('message-square', 18)}<span>${t('notes.infoMessages', { count })}</span></div>
    ${factRow('calendar', fmtDateTime(ts, ' · '), t('notes.infoCreated'))}
    ${factRow('clock', fmtDateTime(updatedTs, ' · '), t('notes.infoUpdated'))}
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
  const content = chat.messages?.filter(message => !message.deleted) ?? [];
  const recent = content.slice(-RECENT).reverse();
  return html`
    <h3 class="section-label">${t('notes.infoRecent')}</h3>
    ${recent.map(message => messageLine(message, ICONS[message.kind] ?? 'message-square'))}
    ${!recent.length && html`<p class="meta">${t('notes.infoEmpty')}</p>`}
  `;
}
