/** The menu of a message in the timeline. */
import { withoutSources } from '../../../shared/assistant.ts';
import { isAiPeer, isLocalChat } from '../../../shared/messages/chats.ts';
import { fileOf, type StoredFile, type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import { hasColleagues, nameApart, nameNow } from '../../people.ts';
import { aiCloudBadge, aiNeeded, aiState, aiUsable, aiVisionUsable } from '../../shell/ai-readiness.ts';
import {
  API,
  activeChat,
  type ChatRecord,
  messageChanged,
  quietly,
  state,
  stateChanged,
} from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { decideModal, tellModal } from '../../ui/dialogs.ts';
import { type MenuItem, menuPlace, openMenu, type Place } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { showLast } from '../add-message.ts';
import { assistance, textGone } from '../assistance.ts';
import { field, focusComposer, leaveMessage, setReply, startEdit } from '../composer/writing.ts';
import { openRemindModal } from '../dialogs/remind.ts';
import { isToCome, shelf } from '../files/documents.ts';
import { runFileAction } from '../files/files.ts';
import { showInLibrary } from '../files/sheet.ts';
import { silenceVoice } from '../files/voice-player.ts';
import { openForwardModal } from '../forward.ts';
import { albumOf, answersTo, messageById } from '../log.ts';
import { lostWith } from '../panel/clear-history.ts';
import { doPin } from '../pins.ts';
import { calledOffText } from '../preview.ts';
import { openReactionPicker } from '../reactions.ts';
import { taskStateOf } from '../task-changes.ts';
import { withoutMarks } from '../timeline/format.ts';
import { refreshAfterChange } from '../timeline/timeline.ts';
import { MESSAGE_MENU, type MessageEntry, shownEntries } from './rules.ts';

/** Right click and menu key on a message of the timeline `#messages`, or on a picture of an album. */
export function setUpMessageMenu() {
  const timeline = document.getElementById('messages')!;
  // Whoever is writing is in the field again after the menu, also for the next blank.
  timeline.addEventListener('mousedown', event => {
    if (event.button === 2 && document.activeElement === field()) event.preventDefault();
  });
  on(timeline, 'contextmenu', {
    '.msg-row[data-id], .album-tile': (row, event) => {
      const chat = activeChat();
      // Beside a message, which may stand at the far side. In a note, all of the line is its own.
      if (event.button === 2 && event.target === row && chat?.kind !== 'note') return;
      const id = row.dataset.id ?? row.dataset.msg;
      if (!chat || !id) return;
      event.preventDefault();
      const message = messageById(chat, id);
      if (message && !message.deleted)
        openMessageMenu(chat, message, menuPlace(event, row.firstElementChild!), {
          selected: selectedIn(row),
        });
    },
  });
  on(timeline, 'keydown', {
    '.msg-row[data-id]': (row, event) => {
      const isCopy = event.key.toLowerCase() === 'c' && (event.ctrlKey || event.metaKey);
      // What is marked is copied by the browser.
      if (!isCopy || event.altKey || event.shiftKey || String(getSelection())) return;
      const chat = activeChat();
      const message = chat && messageById(chat, row.dataset.id);
      if (message && !message.deleted && MESSAGE_MENU.copy({ message, chat }))
        void copyText(textToCopy(message));
    },
  });
}

/** What a colleague has written is copied as it is: its stars make words bold again in the next message. */
const textToCopy = ({ peerId, out, text }: StoredMessage): string =>
  isAiPeer(peerId) && !out ? withoutMarks(withoutSources(text)) : text;

/** Somebody wants an account number rather than everything around it. */
function selectedIn(row: HTMLElement): string {
  const selection = getSelection();
  return selection && row.contains(selection.anchorNode) && row.contains(selection.focusNode)
    ? selection.toString()
    : '';
}

/** `before` runs when an entry was chosen: whatever lies over the chat makes way for it. */
export function openMessageMenu(
  chat: ChatRecord,
  message: StoredMessage,
  at: Place,
  { selected = '', before = () => {} } = {},
) {
  const album = albumOf(chat, message);
  /** Pictures that were sent together look like one message. */
  const ofOne = (text: string) => (album ? `${text} (${t('ctx.onePhoto', { count: album.length })})` : text);
  const toFetch = isToCome(message) && t('ctx.toFetch');
  const items: Record<MessageEntry, MenuItem> = {
    reply: { icon: 'reply', text: t('ctx.reply'), run: () => setReply(message) },
    react: {
      icon: 'smile-plus',
      text: t('ctx.react'),
      run: () => openReactionPicker(chat.id, message.id, at),
    },
    pin: message.pinned
      ? { icon: 'pin-off', text: t('ctx.unpin'), run: () => doPin(message.id, false) }
      : { icon: 'pin', text: t('ctx.pin'), run: () => doPin(message.id, true) },
    remind: { icon: 'bell', text: t('ctx.remind'), run: () => openRemindModal(message) },
    copy: { icon: 'copy', text: t('ctx.copy'), run: () => copyText(selected || textToCopy(message)) },
    translate: {
      icon: 'languages',
      text: t('ctx.translate', { lang: t('lang.inText') }),
      disabled: !aiUsable('gen') && aiNeeded(),
      after: aiCloudBadge() || null,
      run: () => assistance.translate!(message),
    },
    readPicture: { icon: 'scan-text', text: t('ctx.ocr'), run: () => assistance.readPicture!(message) },
    transcribe: {
      icon: 'captions',
      text: t('ctx.transcribe'),
      disabled: !aiState.speech && !aiVisionUsable() && t('ai.err.transcribeUnsupported'),
      after: aiState.speech ? null : aiCloudBadge() || null,
      run: () => assistance.transcribe!(message),
    },
    forward: {
      icon: 'forward',
      text: t('ctx.forward'),
      disabled: toFetch,
      run: () => openForwardModal(message),
    },
    showInLibrary: {
      icon: 'folder-open',
      text: t('fm.sheet.reveal'),
      run: () => showInLibrary(message.id),
    },
    showInFolder: {
      icon: 'folder-open',
      text: t('file.openFolderTitle'),
      run: () => runFileAction('folder', message.id),
    },
    keepInFolder: {
      icon: 'folder-plus',
      text: t('fm.drag.pickRoot'),
      disabled: toFetch,
      run: () =>
        shelf.keep!(
          message.id,
          album?.map(({ id }) => id),
        ),
    },
    edit: { icon: 'pencil', text: t('ctx.edit'), run: () => startEdit(message) },
    recall: {
      icon: 'undo-2',
      text: ofOne(t('ctx.recall')),
      danger: true,
      run: () => recall(chat, message),
    },
    deleteForMe: {
      icon: 'trash-2',
      text: ofOne(deleteText(chat, message)),
      danger: true,
      run: () => deleteForMe(chat, message),
    },
  };
  const shown = shownEntries(MESSAGE_MENU, { message, chat, selected, isTile: !!album });
  openMenu(
    shown.map(entry => ({
      ...items[entry],
      run() {
        before();
        items[entry].run();
      },
    })),
    at,
  );
}

/** Somebody has it. */
const isElsewhere = ({ state }: StoredMessage): boolean => state === 'delivered' || state === 'read';

/** Of what only the user has nothing stays elsewhere, and what still waits to be sent never is. */
function deleteText(chat: ChatRecord, message: StoredMessage): string {
  if (isLocalChat(chat.id)) return t('notes.delete');
  const isUnsent = message.out && !isElsewhere(message) && traitsOf(message).notifies;
  return t(isUnsent ? 'ctx.deleteUnsent' : 'ctx.deleteForMe');
}

/** Takes an own message back from everyone who has it. This page learns of it the way the others do. */
async function recall(chat: ChatRecord, message: StoredMessage) {
  const left = hasColleagues(chat) && leftWithOthers(chat, message);
  if (!(await quietly(API.recall(message.id)))) appToast(t('ctx.recallFailed'));
  else if (left) {
    focusComposer(); // an apology or the reason follows, and nobody reads the notice before
    await tellModal(left);
  }
}

/** What can't be taken back: somebody has the file, or would come to an event or go on with a task in vain. */
function leftWithOthers(chat: ChatRecord, message: StoredMessage) {
  // Of a group nobody hears who has seen it.
  const isSeen = message.state === 'read' || (chat.kind === 'group' && message.state === 'delivered');
  if (message.kind === 'event') {
    const { counts, myStatus } = answersTo(chat, message.event);
    const declined = counts.no - Number(myStatus === 'no'); // to them it's a message like any other
    const holders = message.delivery ? Object.values(message.delivery).filter(Boolean).length : 1;
    const text = calledOffText(message);
    return (
      isSeen && declined < holders && { title: t('ctx.eventStays'), desc: t('ctx.eventStaysDesc', { text }) }
    );
  }
  if (message.kind === 'task') {
    const task = taskStateOf(message);
    const isTheirs = isOpenTask(task) && !!task.assignee && task.assignee !== state.me?.deviceId;
    const text = calledOffText(message);
    return isSeen && isTheirs && { title: t('ctx.taskStays'), desc: t('ctx.taskStaysDesc', { text }) };
  }
  const names = holdersOf(chat, fileOf(message));
  return names && { title: t('ctx.fileStays'), desc: t('ctx.fileStaysDesc', { names }) };
}

/** Who has downloaded an own file. Older versions didn't note who of a group it was. */
const holdersOf = (chat: ChatRecord, file: StoredFile | undefined): string =>
  file?.remoteDone ? file.fetchedBy?.map(id => nameNow(id, '?')).join(', ') || nameApart(chat) : '';

/**
 * Its entry stands right below "Recall", and afterwards nothing is left here to recall. With its card a task or an event is
 * gone, too.
 */
async function askWhere(chat: ChatRecord, message: StoredMessage): Promise<'here' | 'everywhere' | null> {
  const isRecallable = hasColleagues(chat) && isElsewhere(message) && MESSAGE_MENU.recall({ chat, message });
  const isShared = message.kind === 'task' || message.kind === 'event';
  const desc =
    (isRecallable ? t('ctx.deleteForMeDesc') : '') + (isShared ? await lostWith(chat, message) : '');
  if (!desc) return 'here';
  const text = deleteText(chat, message);
  const title = isLocalChat(chat.id) || !isElsewhere(message) ? text : t('ctx.deleteForMeTitle');
  return decideModal<'here' | 'everywhere'>({ title, desc: desc.trim() }, [
    { text: t('modal.cancel') },
    { text, look: 'danger', answer: () => 'here' },
    ...(isRecallable
      ? [{ text: t('ctx.recall'), look: 'solid' as const, answer: () => 'everywhere' as const }]
      : []),
  ]);
}

/** Removes a message from this device alone. */
async function deleteForMe(chat: ChatRecord, message: StoredMessage) {
  const where = await askWhere(chat, message);
  if (where === 'everywhere') return recall(chat, message);
  if (!where) return;
  if (!(await quietly(API.deleteForMe(message.id)))) return appToast(t('ctx.deleteFailed'));
  const at = chat.messages?.indexOf(message) ?? -1;
  if (at >= 0) chat.messages!.splice(at, 1);
  // The list must not go on showing what was deleted.
  if (chat.preview?.id === message.id) void showLast(chat);
  textGone(message.id);
  leaveMessage(message);
  silenceVoice(message.id);
  refreshAfterChange(chat, message);
  stateChanged();
  messageChanged(message);
}
