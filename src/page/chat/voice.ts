/** The one player and the one recorder of the page. */
import { stopStream } from '../calls/call.ts';
import { openMicrophone } from '../calls/media.ts';
import { API, activeChat, state } from '../state.ts';
import { fmtCallDur } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { mediaUrl } from '../ui/media.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { takesFiles } from './attachments.ts';
import { focusComposer } from './composer.ts';
import { messageById } from './log.ts';
import { answerOf, pushSentMessages } from './sent.ts';

/**
 * A paused message stays here, so not being null doesn't mean that anything sounds. `seconds` is
 * the length the message itself states, to which the label returns when playback stops.
 */
let playing: { id: string; audio: HTMLAudioElement; seconds: number } | null = null;

/** True while this message plays and isn't paused. */
export const isVoicePlaying = (messageId: string): boolean =>
  playing?.id === messageId && !playing.audio.paused;

/**
 * Looked up anew each time, because the timeline replaces its rows; null while the message isn't
 * drawn, which callers must allow for. The escaping keeps an id with quotes or backslashes from
 * breaking the selector.
 */
const part = (name: 'msg' | 'track' | 'dur', messageId: string) =>
  document.querySelector<HTMLElement>(`#messages [data-voice-${name}="${CSS.escape(messageId)}"]`);

/**
 * The time left can fall below zero when the stated length was rounded down: 7 stated and 7.8
 * played gives -0.8, shown as 0.
 */
function showProgress(messageId: string, percent: number, secondsLeft: number) {
  const bar = part('track', messageId)?.firstElementChild as HTMLElement | null | undefined;
  if (bar) bar.style.width = `${percent}%`;
  const label = part('dur', messageId);
  if (label) label.textContent = fmtCallDur(Math.max(0, Math.round(secondsLeft)));
}

function updatePlayIcon(messageId: string) {
  const button = part('msg', messageId);
  if (button) render(button, icon(isVoicePlaying(messageId) ? 'pause' : 'play', 18));
}

/** Plays a voice message of the open chat, or pauses and resumes it. */
export function playVoice(messageId: string) {
  // The same audio element is kept, so it resumes where it was paused. The icon isn't drawn here:
  // it follows from the "play" and "pause" events.
  if (playing?.id === messageId) {
    const { audio } = playing;
    if (audio.paused) void audio.play();
    else audio.pause();
    return;
  }
  const message = messageById(activeChat(), messageId);
  const address = mediaUrl(messageId, 'file');
  // Checked before the old playback is stopped, so a message that can't be played leaves the
  // current one running.
  if (message?.kind !== 'voice' || !message.file || !address) return;
  stopVoicePlayback();
  const audio = new Audio(address);
  const seconds = message.file.duration ?? 0;
  playing = { id: messageId, audio, seconds };
  // Events arrive late: the "pause" of a stopped message may come when another one already plays.
  // The audio element is compared and not the id, since the same message may have been started
  // again.
  const ifCurrent = (react: () => void) => () => {
    if (playing?.audio === audio) react();
  };
  audio.addEventListener(
    'timeupdate',
    ifCurrent(() => {
      // What a browser recorded doesn't say its own length.
      const length = Number.isFinite(audio.duration) ? audio.duration : seconds;
      // With 3 of 12 seconds played the bar stands at 25 percent and the label at 9. A length of 0
      // would divide by zero, so the bar then stays empty.
      const percent = length ? Math.min(100, (audio.currentTime / length) * 100) : 0;
      showProgress(messageId, percent, length - audio.currentTime);
    }),
  );
  for (const change of ['play', 'pause'] as const)
    audio.addEventListener(
      change,
      ifCurrent(() => updatePlayIcon(messageId)),
    );
  for (const end of ['ended', 'error'] as const) audio.addEventListener(end, ifCurrent(stopVoicePlayback));
  audio.play().catch(() => {}); // a file that can't be played also raises "error"
}

export function stopVoicePlayback() {
  if (!playing) return;
  const { id, audio, seconds } = playing;
  // Cleared before the icon is drawn, which asks `isVoicePlaying` and must get a no. The "pause"
  // event that follows is then ignored too.
  playing = null;
  audio.pause();
  showProgress(id, 0, seconds);
  updatePlayIcon(id);
}

interface Recording {
  /** Fixed at the start: a recording never goes to the chat that happens to be open at its end. */
  chatId: string;
  recorder: MediaRecorder;
  startedAt: number;
  cancelled: boolean;
}
let recording: Recording | null = null;

export const canRecordVoice = (): boolean => !!activeChat() && takesFiles(state.activeId);

const CLOCK_EVERY_MS = 500;

export async function startVoiceRecording() {
  if (recording || !canRecordVoice() || !('MediaRecorder' in globalThis)) return;
  const chatId = state.activeId!;
  const stream = await openMicrophone();
  if (!stream) return;
  // While the microphone was being opened, another recording may have begun or the chat changed.
  // The stream is already live by then and has to be released.
  if (recording || state.activeId !== chatId) return stopStream(stream);

  const mimeType = ['audio/webm;codecs=opus', 'audio/webm'].find(type => MediaRecorder.isTypeSupported(type));
  const recorder = new MediaRecorder(stream, { mimeType });
  const current: Recording = { chatId, recorder, startedAt: performance.now(), cancelled: false };
  const seconds = () => (performance.now() - current.startedAt) / 1000;
  const chunks: Blob[] = [];
  const clock = setInterval(() => drawClock(seconds()), CLOCK_EVERY_MS);
  recorder.addEventListener('dataavailable', ({ data }) => {
    if (data.size) chunks.push(data);
  });
  // Every end passes here, also when the microphone itself goes away, which counts as not
  // cancelled. The recorder hands over its last data before this event, so `chunks` is complete.
  recorder.addEventListener('stop', () => {
    stopStream(stream);
    clearInterval(clock);
    recording = null;
    hideRecordingBar();
    const duration = Math.round(seconds());
    // The length is rounded first: 0.4 seconds become 0 and are dropped, 0.6 become 1 and are
    // sent.
    if (!current.cancelled && chunks.length && duration >= 1) void sendRecording(chatId, chunks, duration);
  });
  recording = current;
  recorder.start();
  showRecordingBar();
}

export function stopVoiceRecording(cancel: boolean) {
  // The recorder turns inactive as soon as it is told to stop, before its "stop" event. A second
  // press in between therefore can't turn a sent recording into a cancelled one, or the reverse.
  if (!recording || recording.recorder.state === 'inactive') return;
  recording.cancelled = cancel;
  recording.recorder.stop();
}

async function sendRecording(chatId: string, chunks: Blob[], duration: number) {
  const bytes = new Uint8Array(await new Blob(chunks, { type: 'audio/webm' }).arrayBuffer());
  const sent = await answerOf(API.sendVoice(chatId, bytes, duration));
  if (sent) pushSentMessages([sent]);
  else appToast(t('voice.sendFailed'));
}

const recordingBar = () => document.getElementById('voiceRec')!;
/**
 * Counts whole seconds that have passed, so 1.9 shows as 1, although the message would be sent
 * with 2. The element exists once `showRecordingBar` has run, which is before the first tick.
 */
const drawClock = (seconds: number) => {
  document.getElementById('voiceRecTime')!.textContent = fmtCallDur(Math.floor(seconds));
};

/** Lies over the whole strip, whose other controls are out of reach meanwhile. */
function showRecordingBar() {
  const cancel = t('voice.cancelTitle');
  const send = t(activeChat()?.saved ? 'notes.voiceTitle' : 'voice.sendTitle');
  render(
    recordingBar(),
    html`
      <button class="icon-button" id="voiceCancelBtn" title="${cancel}" aria-label="${cancel}">${icon('x')}</button>
      <i class="dot"></i><span class="unseen">${t('voice.recording')}</span>
      <span id="voiceRecTime">${fmtCallDur(0)}</span>
      <span class="meta ellipsis">${t('voice.slideToCancel')}</span>
      <button class="icon-button solid" id="voiceSendBtn" title="${send}" aria-label="${send}">${icon('send-horizontal')}</button>
    `,
  );
  // Must come before the focus, which a hidden button can't take.
  recordingBar().hidden = false;
  document.getElementById('voiceSendBtn')!.focus();
}

function hideRecordingBar() {
  // Asked before hiding, as what is hidden loses the focus.
  const hadFocus = recordingBar().contains(document.activeElement);
  recordingBar().hidden = true;
  if (hadFocus) focusComposer();
}
