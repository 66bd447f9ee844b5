/** The strip under the timeline: what is written, and the buttons that add to it, send or record. */
import { takesFiles } from '../../people.ts';
import { listen } from '../../shell/events.ts';
import { askBeforeEnd, modeChanged } from '../../shell/modes.ts';
import { API, activeChat, drawWithState, isDemo, state } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { on, whenQuiet } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { walkRows } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { tellDemo } from '../../ui/toast.ts';
import { assistance } from '../assistance.ts';
import { openTaskModal } from '../dialogs/task.ts';
import { isChatSeen } from '../reading.ts';
import { attachFiles, pasteFiles } from './attachments.ts';
import { drawControls } from './controls.ts';
import { setUpDrafts } from './drafts.ts';
import { toggleEmojiPanel } from './emoji.ts';
import { hideMentionList } from './mention-list.ts';
import { unfinishedMention } from './mentions.ts';
import { sendMessage } from './send.ts';
import {
  discardVoice,
  holdsVoice,
  interruptVoice,
  leaveVoice,
  mayLoseVoice,
  showRecording,
  startVoiceRecording,
  stopVoiceRecording,
  tellRecording,
} from './voice-recorder.ts';
import {
  clearEdit,
  clearReply,
  composerText,
  field,
  focusComposer,
  insertAtEnd,
  isRewritten,
  keepDraft,
  signalTyping,
  textChanged,
  thenWrite,
  writing,
  writingChanged,
} from './writing.ts';
import './composer.css';

/** Draws the composer into `#chatComposer` and listens to it. */
export function setUpComposer() {
  const root = document.getElementById('chatComposer')!;
  render(
    root,
    html`
      <div id="composerBars"></div>
      <div class="composer-row">
        <div id="composerTools"></div>
        <div class="composer-well">
          <textarea id="msgInput" rows="1"></textarea><div id="mentionMarks" aria-hidden="true"></div>
        </div>
        <div id="mentionPop" role="group" aria-label="${t('mention.listLabel')}" hidden></div>
        <div id="composerSend"></div>
        <div id="voiceRec" hidden></div>
      </div>
    `,
  );
  on(root, 'click', {
    '#replyCancel': thenWrite(clearReply),
    '#editCancel': thenWrite(clearEdit),
    '#attachBtn': thenWrite(() => (isDemo ? tellDemo() : attachFiles())),
    '#emojiBtn': thenWrite(toggleEmojiPanel),
    '#taskBtn': thenWrite(() => openTaskModal()),
    '#composeAiBtn': button => assistance.compose?.open(button),
    '#sendBtn': thenWrite((_, { detail: clicks }) => {
      if (composerText().trim()) return isSamePress() || send();
      if (!clicks) record(); // by a key
    }),
    '[data-mention]': ({ dataset }) => {
      // No name has such a blank, so what follows doesn't make it a colleague's longer one.
      insertAtEnd(`@${dataset.mention}\u00a0`, unfinishedMention(field().value).length);
      hideMentionList();
    },
    '#voiceCancelBtn': () => stopVoiceRecording(true),
    '#voiceSendBtn': () => stopVoiceRecording(false),
  });
  // Many hold the button while they speak: nothing of that may be lost.
  on(root, 'mousedown', {
    '#sendBtn': (_, event) => {
      if (event.button !== 0 || composerText().trim()) return;
      event.preventDefault(); // writing goes on in the field, also when there is no microphone
      focusComposer();
      record();
    },
  });
  field().addEventListener('input', () => {
    textChanged();
    signalTyping();
  });
  field().addEventListener('keydown', event => {
    if (event.key === 'Escape' && !event.isComposing) return leaveOne();
    if (event.key === 'Tab' && !event.shiftKey && takeOnlyName()) return event.preventDefault();
    if (!isSendKey(event)) return;
    event.preventDefault();
    if (composerText().trim()) send();
  });
  field().addEventListener('paste', pasteFiles);
  addEventListener('keydown', writeOn);
  walkRows(document.getElementById('mentionPop')!, '[data-mention]');
  root.addEventListener('focusout', event => {
    if (!root.contains(event.relatedTarget as Node | null)) hideMentionList();
  });
  writingChanged.on(() => {
    sentAt = Number.NEGATIVE_INFINITY;
    drawControls();
    showRecording();
  });
  drawWithState(drawControls);
  drawWithState(showRecording);
  modeChanged.on(whenQuiet(tellRecording, OPENED_MS));
  listen(API.onWindowClosed, interruptVoice);
  askBeforeEnd(mayLoseVoice);
  addEventListener('beforeunload', event => holdsVoice() && event.preventDefault());
  setUpDrafts(() => state.activeId && keepDraft(state.activeId));
  markKeyboardFocus(field());
  field().addEventListener('scroll', () => {
    document.getElementById('mentionMarks')!.scrollTop = field().scrollTop;
  });
}

/** By then a screen has opened a chat of its own, where nobody speaks. */
const OPENED_MS = 200;

/** Reached with the keyboard, but not chosen yet: what is written is for it. */
const REACHED = '[data-mention], :is(#chatList, #notesColumn) [data-chat]';
const BESIDE = '#rail, #messages, #chatHead, #callBar, #pinBar, #rightPanel, #voiceRec';

/** Whoever writes or pastes beside the field means the next message, and isn't speaking. */
function writeOn({ key, ctrlKey, metaKey }: KeyboardEvent) {
  const isWritten = ctrlKey || metaKey ? key.toLowerCase() === 'v' : key.length === 1 && key !== ' ';
  if (!isWritten) return;
  const at = document.activeElement!; // the letter may have closed a menu
  const isNowhere = at === document.body && !document.getElementById('app')!.inert;
  if (at.matches(REACHED)) (at as HTMLElement).click();
  else if (!isChatSeen() || (!isNowhere && !at.closest(BESIDE))) return;
  discardVoice();
  focusComposer();
}

/** Many press Enter and then the button, too: that is neither to record nor to send the draft behind an edit. */
const SAME_PRESS_MS = 1500;
/** As long as nothing was written since. */
let sentAt = Number.NEGATIVE_INFINITY;
const isSamePress = () => performance.now() - sentAt < SAME_PRESS_MS;

function send() {
  void sendMessage();
  sentAt = performance.now();
}

/** What the button is for while nothing is written. */
function record() {
  if (isSamePress() || writing.edit || !takesFiles(activeChat())) return;
  if (isDemo) tellDemo();
  else void startVoiceRecording();
}

/** Among several, the Tab key only leads to the first. */
function takeOnlyName(): boolean {
  const [name, ...others] = document.querySelectorAll<HTMLElement>(
    '#mentionPop:not([hidden]) [data-mention]',
  );
  if (!name || others.length) return false;
  name.click();
  return true;
}

/** Escape closes what was opened last: the list of names, else the reply or the edit. A new text isn't thrown away. */
function leaveOne() {
  if (hideMentionList()) return;
  clearReply();
  if (!isRewritten()) clearEdit();
}

/** The field has the focus nearly always; only who came to it with the Tab key needs to see that. */
function markKeyboardFocus(input: HTMLElement) {
  const mark = (on: boolean) => input.parentElement!.classList.toggle('reached', on);
  input.addEventListener('keyup', event => event.key === 'Tab' && mark(true));
  for (const end of ['input', 'blur']) input.addEventListener(end, () => mark(false));
}

/** Enter sends; in a note it breaks the line, and Ctrl or Command with it adds the text. */
function isSendKey(event: KeyboardEvent): boolean {
  // Enter also ends a word that an input method is still composing, as in Vietnamese and Thai.
  if (event.key !== 'Enter' || event.isComposing) return false;
  return activeChat()?.kind === 'note' ? event.ctrlKey || event.metaKey : !event.shiftKey;
}

/** Before another chat opens: keeps what is being written, and ends reply, edit, recording and mention list. */
export function leaveComposer(chatId: string) {
  keepDraft(chatId);
  writing.reply = null;
  writing.edit = null;
  leaveVoice();
  hideMentionList();
}
