/** The controls on message cards. Whatever can be pressed in the timeline stands in one table here. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { API, activeChat, answerOf, type ChatRecord, state } from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { safeUrl } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { answerEvent } from '../event-answers.ts';
import { type FileAction, runFileAction } from '../files/files.ts';
import { tryOpenFileSheet } from '../files/sheet.ts';
import { openImageLightbox } from '../files/viewer.ts';
import { playVoice } from '../files/voice-player.ts';
import { answersTo, messageById, subjectMessage } from '../log.ts';
import { setUpSeenLists, showSeenList, showUnseenDialog } from '../menus/seen.ts';
import { sendReaction } from '../reactions.ts';
import { pushSentMessages } from '../sent.ts';
import { codeIn } from './format.ts';
import { findMessage } from './jump.ts';
import { showWhole } from './timeline.ts';

type Press = (chat: ChatRecord, data: DOMStringMap, element: HTMLElement) => unknown;

/** An answer travels as a message, and a group that was left takes none. */
const answering =
  (press: Press): Press =>
  (chat, ...pressed) =>
    chat.left ? appToast(t('composer.closedPlaceholder')) : press(chat, ...pressed);

/** Inner controls stand before the ones around them. */
const PRESSES: Record<string, Press> = {
  '.poll-act': answering((chat, { poll, opt }) => send(API.votePoll(chat.id, poll!, [Number(opt)]))),
  '[data-announce]': (_, { announce }) => showUnseenDialog(announce!),
  '[data-react-msg]': answering((chat, { reactMsg, emoji }, chip) =>
    sendReaction(chat.id, reactMsg!, emoji!, !chip.classList.contains('mine')),
  ),
  '.event-rsvp-act': answering((chat, { event, status }) => answer(chat, event!, status!)),
  '.task-act': answering((chat, { task, act }) => {
    const assignee = act === 'doing' ? state.me?.deviceId : undefined; // who takes a task has it
    return send(API.updateTask(chat.id, { taskId: task!, status: act, assignee }));
  }),
  '.file-act': (_, { act }, button) => {
    const id = messageIdAt(button);
    if (act !== 'open' || !tryOpenFileSheet(id)) return runFileAction(act as FileAction, id);
  },
  '[data-voice-msg]': (_, { voiceMsg }) => playVoice(voiceMsg!),
  '[data-seen-msg]': (chat, { seenMsg }, tick) => showSeenList(chat, seenMsg!, tick),
  '[data-unfold]': ({ id }, { unfold }) => showWhole(id, unfold!),
  '[data-copy-code]': (chat, { copyCode }, button) => {
    // Of a long text only the beginning is shown; an answer being written is no message yet.
    const text = messageById(chat, messageIdAt(button))?.text ?? '';
    const shown = button.closest('.code-block')!.querySelector('code')!.textContent;
    return copyText(codeIn(text, Number(copyCode)) ?? shown);
  },
  '[data-goto]': (chat, { goto }) => findMessage(chat, goto!),
  '[data-msg]': (chat, { msg }) => {
    const message = messageById(chat, msg);
    if (message) openImageLightbox(chat, message);
  },
};

/** Listens once on the timeline `#messages`. */
export function setUpCardActions() {
  setUpSeenLists();
  const timeline = document.getElementById('messages')!;
  // A mouse leaves the focus in the composer: the next blank typed there would press the button again.
  on(timeline, 'mousedown', {
    '.poll-act, [data-react-msg], .event-rsvp-act, .task-act, [data-act="accept"], [data-unfold]': (
      _,
      event,
    ) => event.preventDefault(),
  });
  const presses = Object.entries(PRESSES).map(([selector, press]) => [
    selector,
    (element: HTMLElement) => {
      const chat = activeChat();
      if (chat) void press(chat, element.dataset, element);
    },
  ]);
  on(timeline, 'click', {
    'a[href]': (link, event) => {
      event.preventDefault();
      const address = safeUrl(link.getAttribute('href'));
      if (address) void API.openExternal(address);
    },
    ...Object.fromEntries(presses),
  });
}

/** An album's tile names its own message, every other control belongs to the message of its row. */
const messageIdAt = (control: HTMLElement): string =>
  control.closest<HTMLElement>('[data-msg]')?.dataset.msg ??
  control.closest<HTMLElement>('.msg-row')?.dataset.id ??
  '';

/** A vote or a change of a task redraws the card that it is about. */
const send = async (answer: Promise<StoredMessage | null>) => pushSentMessages([await answerOf(answer)]);

async function answer(chat: ChatRecord, eventId: string, status: string) {
  const message = subjectMessage(chat, eventId);
  if (message?.kind !== 'event') return;
  const event = {
    ...message.event,
    chatId: chat.id,
    msgId: message.id,
    answers: answersTo(chat, message.event),
  };
  await answerEvent(event, status);
}
