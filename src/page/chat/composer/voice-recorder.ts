/** Voice messages while they are spoken. */
import { takesFiles } from '../../people.ts';
import { tellUnsaved } from '../../shell/modes.ts';
import { API, activeChat, findChat, state } from '../../state.ts';
import { openMicrophone } from '../../ui/devices.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { firstNames, fmtCallDur } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { stopStream } from '../../ui/media.ts';
import { render } from '../../ui/render.ts';
import { passFocusOn } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { stopVoicePlayback } from '../files/voice-player.ts';
import { isChatSeen } from '../reading.ts';
import { showSent } from '../sent.ts';
import { composerText, field } from './writing.ts';

interface Recording {
  recorder: MediaRecorder;
  /** Sends what was said until now, as soon as the recorder has given it all. */
  send: () => Promise<void>;
  draw: () => void;
}
/** By chat. Where another one is open, what was said waits. */
const recordings = new Map<string, Recording>();
export const holdsVoice = () => recordings.size > 0;
const recordingsChanged = () => tellUnsaved('voice', holdsVoice());
const recordingHere = () => recordings.get(state.activeId ?? '');
const isSpeaking = () => recordingHere()?.recorder.state === 'recording';
let isOpening = false;

const CLOCK_EVERY_MS = 500;

export async function startVoiceRecording() {
  const chat = activeChat();
  if (recordingHere() || isOpening || !takesFiles(chat) || !('MediaRecorder' in globalThis)) return;
  const { id } = chat; // it never goes to the chat that happens to be open at its end
  isOpening = true; // who presses twice is told once that there is no microphone
  const stream = await openMicrophone();
  // Who has opened another chat, writes or is called isn't speaking.
  const isWanted = isOpening && activeChat() === chat && !composerText();
  isOpening = false;
  if (!stream) return;
  if (recordingHere() || !isWanted) return stopStream(stream);

  const mimeType = ['audio/webm;codecs=opus', 'audio/webm'].find(type => MediaRecorder.isTypeSupported(type));
  const recorder = new MediaRecorder(stream, { mimeType });
  const startedAt = performance.now();
  let endedAt: number | undefined;
  const seconds = () => ((endedAt ?? performance.now()) - startedAt) / 1000;
  const chunks: Blob[] = [];
  const isHere = () => recordingHere()?.recorder === recorder;
  const draw = () => drawRecordingBar(seconds(), recorder.state === 'recording');
  const clock = setInterval(draw, CLOCK_EVERY_MS);
  recorder.addEventListener('dataavailable', ({ data }) => {
    if (data.size) chunks.push(data);
  });
  // It also ends by itself, when a headset is pulled out. What it holds waits for the user's word then.
  const ended = new Promise<void>(settle => {
    recorder.addEventListener('stop', () => {
      stopStream(stream);
      clearInterval(clock);
      endedAt = performance.now();
      if (isHere()) {
        draw();
        if (!isChatSeen()) appToast(t('voice.stopped')); // who speaks on there would do so in vain
      }
      settle();
    });
  });
  async function send() {
    const duration = Math.round(seconds());
    await ended;
    if (!chunks.length || duration < 1) return;
    const bytes = new Uint8Array(await new Blob(chunks, { type: 'audio/webm' }).arrayBuffer());
    await showSent(API.sendVoice(id, bytes, duration), 'voice.sendFailed');
  }
  recordings.set(id, { recorder, send, draw });
  recordingsChanged();
  recorder.start();
  showRecording();
  document.getElementById('voiceSendBtn')!.focus();
  tellRecording();
}

/** Many look up what they speak about. Behind another screen nobody would know that it goes on. */
export function tellRecording() {
  if (!isSpeaking() || isChatSeen()) return;
  const place = t(activeChat()?.kind === 'note' ? 'rail.notesTitle' : 'rail.chatTitle');
  appToast(t('voice.goesOn', { place }));
}

export function stopVoiceRecording(cancel: boolean) {
  const recording = recordingHere();
  if (!recording) return;
  const { recorder, send } = recording;
  recordings.delete(state.activeId!);
  recordingsChanged();
  passFocusOn('#voiceRec', () => (recordingBar().hidden = true), field);
  if (!cancel) void send();
  if (recorder.state === 'recording') recorder.stop();
}

/** Whoever opens another chat isn't speaking any more. */
export function leaveVoice() {
  if (!isSpeaking()) return;
  appToast(t('voice.waits', { name: activeChat()!.name }));
  interruptVoice();
}
/** Whoever is back in a chat finds there what they have said, but for a text that they write first. */
export function showRecording() {
  const recording = recordingHere();
  recording?.draw();
  recordingBar().hidden = !recording || (!isSpeaking() && !!composerText());
}

/** Whoever writes isn't speaking any more, but may have thought that this keeps what was said. What waits goes on waiting. */
export function discardVoice() {
  recordingBar().hidden = true;
  if (!isSpeaking()) return;
  appToast(t('voice.discarded'));
  stopVoiceRecording(true);
}

/**
 * A call needs ears and microphone, or the window that shows them at work was closed. What was said until now waits for
 * the user's word.
 */
export function interruptVoice() {
  stopVoicePlayback();
  isOpening = false;
  for (const { recorder } of recordings.values()) if (recorder.state === 'recording') recorder.stop();
  document.getElementById('voiceSendBtn')?.blur(); // the next Enter is meant for whatever came between
}

/** Texts that were begun are there again after a restart. What was spoken isn't. */
export async function mayLoseVoice(): Promise<boolean> {
  const chats = [...recordings.keys()].flatMap(id => findChat(id) ?? []);
  if (chats.length) {
    interruptVoice();
    const desc = t('voice.unsent', { names: firstNames(chats, ', ') });
    const question = { title: t('voice.dropUnsent'), desc, act: t('modal.drop'), destroys: true };
    if (!(await confirmModal(question))) return false;
  }
  recordings.clear();
  recordingsChanged();
  showRecording();
  return true;
}

const recordingBar = () => document.getElementById('voiceRec')!;

/** Lies over the whole strip, whose other controls are out of reach meanwhile. */
function drawRecordingBar(seconds: number, isRecording: boolean) {
  const send = t(activeChat()?.kind === 'note' ? 'notes.voiceTitle' : 'voice.sendTitle');
  render(
    recordingBar(),
    html`
      ${iconButton('x', t('voice.cancelTitle'), html`id="voiceCancelBtn"`)}
      ${isRecording && html`<i class="dot"></i><span class="unseen">${t('voice.recording')}</span>`}
      <span id="voiceRecTime">${fmtCallDur(Math.floor(seconds))}</span>
      <span class="meta ellipsis">${t(isRecording ? 'voice.slideToCancel' : 'voice.stopped')}</span>
      ${iconButton('send-horizontal', send, html`id="voiceSendBtn"`, { look: 'solid' })}
    `,
  );
}
