/**
 * A group's notebook: one text that every member may replace. Whoever opens it to write holds a soft lock, so that two
 * people don't overwrite each other without knowing.
 */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { ME } from '../../shared/messages/log.ts';
import { MAX_NOTEBOOK } from '../../shared/messages/notebook.ts';
import type { NotebookView } from '../../shared/messages/views.ts';
import { nameNow, senderOf } from '../people.ts';
import { listen } from '../shell/events.ts';
import { API, type ChatRecord, quietly } from '../state.ts';
import { type Dialog, openDialog } from '../ui/dialogs.ts';
import { fmtSince } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import { drafts } from './composer/drafts.ts';
import { line, panelRow } from './panel/rows.ts';
import { pushSentMessages } from './sent.ts';
import './notebook.css';

const PREVIEW = 60;

const isLocked = (note: NotebookView) => !!note.lockedBy && note.lockedBy !== ME;
const lockerOf = (note: NotebookView) => nameNow(note.lockedBy, note.lockedByName);

/** The notebook's row in the right panel. */
export function notebookSection(chat: ChatRecord): Html | false {
  const note = chat.notebook;
  if (!note) return false;
  const text = note.text.trim().split('\n', 1)[0]!.slice(0, PREVIEW) || t('note.noContent');
  return html`
    <h3 class="section-label">${t('note.sectionTitle')}</h3>
    ${panelRow(html`id="rpNoteRow"`, 'notebook-text', line(text), hintOf(chat, note))}`;
}

function hintOf(chat: ChatRecord, note: NotebookView): string {
  if (chat.left) return t('note.leftGroupSub');
  if (isLocked(note)) return t('note.editingLock', { name: lockerOf(note) ?? t('note.someoneEditing') });
  return note.updatedTs
    ? fmtSince(note.updatedTs, 'note.updatedAgo', 'note.updatedNow')
    : t('note.clickToCreate');
}

let open: { chatId: string; dialog: Dialog } | null = null;
/** While its text can be changed here. */
let editing: { since: number; isLocked: boolean } | null = null;

export function setUpNotebook() {
  listen(API.onMessageNew, message => {
    yieldTo(message);
    void readOn(message);
  });
  addEventListener('pagehide', unlock);
}

/** What is being written is kept like an unsent message, behind the time of the text that it goes out from. */
const draftOf = (chatId: string) => `notebook:${chatId}`;

/** What was written when the window was closed. If the notebook was changed meanwhile, both stand there. */
function unsavedText(chatId: string, { text, updatedTs }: NotebookView): string {
  const [, since, unsaved] = /^(\d+) (.*)$/s.exec(drafts.get(draftOf(chatId)) ?? '') ?? [];
  if (!unsaved) return text;
  return Number(since) === updatedTs || !text ? unsaved : `${text}\n\n${unsaved}`;
}

export async function openNoteEditor(chat: ChatRecord) {
  const note = await API.getNote(chat.id);
  if (document.getElementById('noteOverlay')) return; // pressed again while it was read
  const isReadOnly = chat.left || isLocked(note);
  const name = lockerOf(note) ?? t('note.otherPersonDefault');
  const label = t('note.placeholder');
  const dialog = openDialog({
    id: 'noteOverlay',
    width: 560,
    title: t('note.title'),
    body: html`
      <p class="dialog-text" id="noteHint" role="status">${
        chat.left
          ? t('note.leftGroupHint')
          : isReadOnly
            ? t('note.lockedByOtherFull', { name })
            : t('note.hintDefault')
      }</p>
      <textarea class="input" id="noteText" rows="12" maxlength="${MAX_NOTEBOOK}" placeholder="${label}" aria-label="${label}"></textarea>
    `,
    actions: isReadOnly
      ? [{ text: t('note.cancel') }]
      : [{ text: t('modal.cancel') }, { text: t('note.save'), look: 'solid', press: save }],
    closed: () => {
      unlock();
      editing = open = null;
      if (!isReadOnly) drafts.delete(draftOf(chat.id));
    },
  });
  open = { chatId: chat.id, dialog };
  textOf(dialog).defaultValue = note.text;
  textOf(dialog).readOnly = isReadOnly;
  if (isReadOnly) return;
  textOf(dialog).value = unsavedText(chat.id, note);
  textOf(dialog).addEventListener('input', () =>
    drafts.set(draftOf(chat.id), `${note.updatedTs} ${typed(textOf(dialog))}`),
  );
  // The lock reaches everyone before it is answered, which takes a while when somebody is away.
  const own = { since: Date.now(), isLocked: true };
  editing = own;
  const lock = await quietly(API.lockNote(chat.id, true));
  if (lock) own.since = lock.ts;
}

const textOf = ({ body }: Dialog) => body.querySelector('textarea')!;
const say = ({ body }: Dialog, hint: string) => {
  body.querySelector('#noteHint')!.textContent = hint;
};

function unlock() {
  if (!editing?.isLocked) return;
  editing.isLocked = false;
  void quietly(API.lockNote(open!.chatId, false)); // one that gets lost ends by itself
}

/** Whatever comes of it, the others can write again; a text that wasn't saved stays in sight. */
async function save(): Promise<boolean> {
  const { chatId, dialog } = open!;
  const text = typed(textOf(dialog));
  if (text === textOf(dialog).defaultValue) return true; // nobody need hear of it
  textOf(dialog).readOnly = true;
  const saved = await quietly(API.updateNote(chatId, text));
  pushSentMessages([saved]);
  if (saved) return true;
  unlock();
  textOf(dialog).readOnly = !editing;
  if (editing) say(dialog, t('note.saveFailed'));
  return false;
}

/** Who only reads the notebook sees what the others save, and that they have finished. */
async function readOn(message: StoredMessage) {
  const isUnlocked = message.kind === 'note-lock' && !message.noteLock.on;
  if (message.peerId !== open?.chatId || editing || !(isUnlocked || message.kind === 'note-update')) return;
  const { dialog } = open;
  const note = await quietly(API.getNote(message.peerId));
  const field = textOf(dialog);
  if (!note || field.value !== field.defaultValue) return; // words of one's own that somebody else's lock has kept out
  field.value = field.defaultValue = note.text;
  if (!isLocked(note)) say(dialog, fmtSince(note.updatedTs, 'note.updatedAgo', 'note.updatedNow'));
}

/**
 * Two members may open the notebook at the same moment; the one who locked it later goes on. The other one sends no
 * unlock, which would free the lock that now belongs to somebody else.
 */
function yieldTo(message: StoredMessage) {
  if (message.kind !== 'note-lock' || !message.noteLock.on || message.out) return;
  if (!editing || message.peerId !== open?.chatId || message.ts < editing.since) return;
  const { dialog } = open;
  editing = null;
  const name = senderOf(message) ?? t('note.otherPersonDefault');
  say(dialog, t('note.reconcileHint', { name }));
  textOf(dialog).readOnly = true;
  const [cancel, saveButton] = dialog.element.querySelectorAll<HTMLElement>('.dialog-actions > button');
  cancel!.textContent = t('note.cancel');
  saveButton!.hidden = true;
}
