/**
 * A group's notebook: one text that every member may replace. Whoever writes in it holds a soft lock, so that two people
 * don't overwrite each other without knowing.
 */
import { changedLines, followText } from '../../shared/messages/lines.ts';
import { ME } from '../../shared/messages/log.ts';
import { MAX_NOTEBOOK, NOTE_LOCK_TIMEOUT_MS } from '../../shared/messages/notebook.ts';
import type { Sought } from '../../shared/messages/search.ts';
import type { NotebookView } from '../../shared/messages/views.ts';
import { nameNow } from '../people.ts';
import {
  API,
  type ChatRecord,
  changeChat,
  drawWithState,
  findChat,
  messageChanged,
  quietly,
  state,
} from '../state.ts';
import { type Dialog, mayDropInput, openDialog } from '../ui/dialogs.ts';
import { fmtSince } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { whenQuiet } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import { drafts } from './composer/drafts.ts';
import { readDetails } from './details.ts';
import { line, panelRow } from './panel/rows.ts';
import { pushSentMessages } from './sent.ts';
import './notebook.css';

const PREVIEW = 60;

/** By somebody who is there: a computer that was shut down can't give its lock back. */
const isLocked = ({ lockedBy }: NotebookView) =>
  !!lockedBy && lockedBy !== ME && findChat(lockedBy)?.online !== false;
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
  if (chat.left) return t(chat.kicked ? 'group.kickedStatus' : 'note.leftGroupSub');
  if (isLocked(note)) return t('note.editingLock', { name: lockerOf(note) ?? t('note.someoneEditing') });
  return note.updatedTs
    ? fmtSince(note.updatedTs, 'note.updatedAgo', 'note.updatedNow')
    : t('note.clickToCreate');
}

/** The notebook on the screen. */
interface Open {
  chatId: string;
  dialog: Dialog;
  /** When the text was saved that the one being written goes out from. */
  since: number;
  isSaving: boolean;
  /** What stands above the text while it can be changed. */
  hint: string;
}
let open: Open | null = null;
/** When the own lock was last sent; 0 without one. */
let lockedAt = 0;

/** Who writes for longer locks it again before the lock ends by itself. */
const RENEW_MS = NOTE_LOCK_TIMEOUT_MS / 2;
/** Who has stopped writing keeps nobody waiting. */
const PAUSE_MS = 180_000;

export function setUpNotebook() {
  drawWithState(show);
  // A click on a notice opens another chat behind it.
  messageChanged.on(({ peerId }) => {
    if (peerId === open?.chatId && peerId !== state.activeId) void readDetails(findChat(peerId));
  });
  addEventListener('pagehide', unlock);
}

/** What is being written is kept like an unsent message, and so is the text that it goes out from. */
const draftOf = (chatId: string) => `notebook:${chatId}`;
const SEPARATOR = '\u{e000}';
/** Older versions kept the time of the earlier text in place of it. */
const DRAFT = new RegExp(`^(?:(.*)${SEPARATOR}|\\d+ )(.*)$`, 's');

/** Whoever has searched for words sees them marked. */
export async function openNoteEditor(chat: ChatRecord, words?: Sought | null) {
  const notebook = await API.getNote(chat.id);
  if (document.getElementById('noteOverlay')) return; // pressed again while it was read
  const label = t('note.placeholder');
  const dialog = openDialog({
    id: 'noteOverlay',
    width: 560,
    title: t('note.title'),
    body: html`
      <p class="dialog-text" id="noteHint" role="status"></p>
      <textarea class="input" id="noteText" rows="12" maxlength="${MAX_NOTEBOOK}" placeholder="${label}" aria-label="${label}"></textarea>
    `,
    actions: [{ text: t('modal.cancel') }, { text: t('note.save'), look: 'solid', press: save }],
    // Some of it may be from another day.
    mayLeave: () => !open?.isSaving && mayDropInput(dialog.element),
    closed() {
      unlock();
      // What somebody else's lock has kept out waits for the next time.
      if (!textOf(dialog).readOnly) drafts.delete(draftOf(chat.id));
      open = null;
    },
  });
  open = { chatId: chat.id, dialog, since: 0, isSaving: false, hint: t('note.hintDefault') };
  changeChat(chat.id, { notebook });
  show();
  if (words) markWords(textOf(dialog), words);
  textOf(dialog).addEventListener('input', () => {
    const field = textOf(dialog);
    const isWritten = field.value !== field.defaultValue;
    drafts.set(draftOf(chat.id), isWritten ? field.defaultValue + SEPARATOR + typed(field) : '');
    lock();
    unlockSoon();
  });
}

function markWords(field: HTMLTextAreaElement, words: Sought) {
  const found = words.placeIn(field.value).exec(field.value);
  if (!found) return;
  field.setSelectionRange(found.index, found.index);
  field.blur();
  field.focus(); // scrolls to the caret, which nothing else does
  field.setSelectionRange(found.index, found.index + found[0].length);
}

const textOf = ({ body }: Dialog) => body.querySelector('textarea')!;

/** Follows the notebook: whoever only reads it sees what the others save, and can write once they have finished. */
function show() {
  const chat = findChat(open?.chatId);
  if (!open || !chat?.notebook) return;
  const { notebook } = chat;
  const { dialog } = open;
  const field = textOf(dialog);
  const isReadOnly = !!chat.left || isLocked(notebook);
  const isWritten = field.value !== field.defaultValue;
  if (!isWritten) {
    if (open.since && open.since !== notebook.updatedTs)
      open.hint = fmtSince(notebook.updatedTs, 'note.updatedAgo', 'note.updatedNow');
    startFrom(notebook, isReadOnly);
  }
  if (isReadOnly) lockedAt = 0; // an unlock would free the lock that now belongs to somebody else
  field.readOnly = isReadOnly || open.isSaving;
  const [cancel, saveButton] = dialog.element.querySelectorAll<HTMLElement>('.dialog-actions > button');
  cancel!.textContent = t(isReadOnly ? 'note.cancel' : 'modal.cancel');
  saveButton!.hidden = isReadOnly;
  const name = lockerOf(notebook) ?? t('note.otherPersonDefault');
  const lockHint = isWritten ? 'note.reconcileHint' : 'note.lockedByOtherFull';
  const outHint = chat.kicked ? 'composer.closedPlaceholder' : 'note.leftGroupHint';
  const hint = chat.left ? t(outHint) : isReadOnly ? t(lockHint, { name }) : open.hint;
  render(dialog.body.querySelector('#noteHint')!, html`${hint}`);
}

/** What was written upon an earlier text is put into the one that somebody has saved since. */
function startFrom({ text, updatedTs, updatedBy, updatedByName }: NotebookView, isReadOnly = false) {
  const { chatId, dialog } = open!;
  const [, before = '', unsaved] = (!isReadOnly && DRAFT.exec(drafts.get(draftOf(chatId)) ?? '')) || [];
  const isLate = !!unsaved && before !== text;
  const field = textOf(dialog);
  field.defaultValue = text;
  field.value = isLate ? withBoth(before, text, unsaved) : unsaved || text;
  open!.since = updatedTs;
  const name = nameNow(updatedBy, updatedByName) ?? t('note.otherPersonDefault');
  if (unsaved) open!.hint = isLate ? t('note.changedMeanwhile', { name }) : t('note.unsaved');
}

function withBoth(before: string, ...texts: string[]): string {
  const write = followText(before);
  return texts.map(text => write(text, changedLines(before, text))).at(-1)!;
}

/** The times of all locks are compared, and the latest one counts. */
function lock() {
  if (isHeld(RENEW_MS)) return;
  lockedAt = Date.now();
  void quietly(API.lockNote(open!.chatId, true)); // answered late when somebody is away
  void readDetails(findChat(open!.chatId));
}
function unlock() {
  if (isHeld(NOTE_LOCK_TIMEOUT_MS)) void quietly(API.lockNote(open!.chatId, false)); // one that gets lost ends by itself
  lockedAt = 0;
}
const unlockSoon = whenQuiet(unlock, PAUSE_MS);
const isHeld = (ms: number) => Math.abs(Date.now() - lockedAt) < ms;

/** Nothing that somebody else has saved is overwritten unseen; a text that wasn't saved stays in sight. */
async function save(): Promise<boolean> {
  const own = open!;
  const { chatId, dialog } = own;
  const text = typed(textOf(dialog));
  if (text === textOf(dialog).defaultValue) return true; // nobody need hear of it
  // Two texts that came together; the rest would be cut off.
  if (text.length > MAX_NOTEBOOK) {
    own.hint = t('note.tooLong');
    show();
    return false;
  }
  own.isSaving = true;
  show();
  const notebook = await quietly(API.getNote(chatId));
  const isLate = !!notebook && notebook.updatedTs !== own.since;
  if (open !== own) return true; // cancelled
  if (notebook && !isLate && !isLocked(notebook)) {
    const saved = await quietly(API.updateNote(chatId, text, textOf(dialog).defaultValue));
    pushSentMessages([saved]);
    if (saved) drafts.delete(draftOf(chatId));
    if (saved || open !== own) return true;
  }
  own.isSaving = false;
  own.hint = t('note.saveFailed');
  if (isLate) startFrom(notebook);
  changeChat(chatId, notebook ? { notebook } : {});
  show();
  if (!isLate) unlock(); // the others can write again
  return false;
}
