/** Personal notes: each is a chat of its own that never leaves this device. */
import { noteChatId, SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { linksIn } from '../../shared/messages/links.ts';
import type { NoteSummary, PersonalNote } from '../../shared/messages/views.ts';
import type { Data } from './data.ts';

/** Oldest first. */
export const summarizeNotes = ({ notes, messages }: Data): NoteSummary[] =>
  notes.items
    .map(note => summarize(note, messages.chat(noteChatId(note.id)).all()))
    .sort((a, b) => a.ts - b.ts);

function summarize(note: PersonalNote, log: StoredMessage[]): NoteSummary {
  // Deleted messages drop out first, so they neither add to a count nor move updatedTs. An empty
  // chat gives zero counts and an updatedTs equal to the note's own ts.
  const messages = log.filter(message => !message.deleted);
  const count = (test: (message: StoredMessage) => boolean) => messages.filter(test).length;
  return {
    ...note,
    count: messages.length,
    updatedTs: messages.reduce((newest, m) => Math.max(newest, m.editedTs ?? m.ts), note.ts),
    mediaCount: count(m => m.kind === 'image' && m.file?.fstate === 'done'),
    fileCount: count(m => m.kind === 'file'),
    taskCount: count(m => m.kind === 'task'),
    eventCount: count(m => m.kind === 'event'),
    linkCount: messages
      .filter(m => m.kind === 'text' || m.kind === 'announce')
      .reduce((sum, m) => sum + linksIn(m.text).length, 0),
  };
}

const OLD_TEXTS_NOTE = 'migrated-saved-messages';
const MOVED_FLAG = 'migration.savedMessagesToNotes.v1';

/** Once, texts that older versions saved in the personal chat move into a note; its tasks and events stay. */
export function moveSavedTexts({ messages, notes, flags }: Data, now: number): boolean {
  const texts = messages
    .chat(SELF_CHAT_ID)
    .ofKind('text')
    .filter(message => message.text);
  // With no text to move, the flag stays unset, so a later call can still do the move; once it is
  // done, the flag stops another one.
  if (!texts.length || flags.get(MOVED_FLAG)) return false;
  // The first text in chat order dates the note, not the oldest: texts timed 9 and then 5 give ts
  // 9. now steps in when that ts is missing or 0.
  if (!notes.items.some(note => note.id === OLD_TEXTS_NOTE))
    notes.items.push({ id: OLD_TEXTS_NOTE, name: 'Ghi chú cũ', ts: texts[0]!.ts || now });
  const chatId = noteChatId(OLD_TEXTS_NOTE);
  // The texts leave the log before they are added again under their new peerId. What the note's
  // chat already holds is taken out as well, so that both sets go back in together, sorted by ts.
  for (const { id } of texts) messages.remove(id);
  const all = [...messages.removeChat(chatId), ...texts].sort((a, b) => a.ts - b.ts);
  for (const message of all) messages.add(Object.assign(message, { peerId: chatId }));
  flags.set(MOVED_FLAG, '1');
  return true;
}
