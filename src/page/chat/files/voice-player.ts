/** The one player of the page. */
import { activeChat } from '../../state.ts';
import { fmtCallDur } from '../../ui/format.ts';
import { icon } from '../../ui/icons.ts';
import { mediaUrl } from '../../ui/media.ts';
import { render } from '../../ui/render.ts';
import { messageById } from '../log.ts';

let playing: { id: string; audio: HTMLAudioElement; seconds: number } | null = null;

/** True while this message plays and isn't paused. */
export const isVoicePlaying = (messageId: string): boolean =>
  playing?.id === messageId && !playing.audio.paused;

const part = (name: 'msg' | 'track' | 'dur', messageId: string) =>
  document.querySelector<HTMLElement>(`#messages [data-voice-${name}="${CSS.escape(messageId)}"]`);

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
  if (playing?.id === messageId) {
    const { audio } = playing;
    if (audio.paused) play(audio);
    else audio.pause();
    return;
  }
  const message = messageById(activeChat(), messageId);
  const address = mediaUrl(messageId, 'file');
  if (message?.kind !== 'voice' || !message.file || !address) return;
  stopVoicePlayback();
  const audio = new Audio(address);
  const seconds = message.file.duration ?? 0;
  playing = { id: messageId, audio, seconds };
  const ifCurrent = (react: () => void) => () => {
    if (playing?.audio === audio) react();
  };
  audio.addEventListener(
    'timeupdate',
    ifCurrent(() => {
      // What a browser recorded doesn't say its own length.
      const length = Number.isFinite(audio.duration) ? audio.duration : seconds;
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
  play(audio);
}

/** A file that can't be played also raises "error". */
const play = (audio: HTMLAudioElement) => void audio.play().catch(() => {});

/** Ends a message that was taken back or deleted. */
export function silenceVoice(messageId: string) {
  if (playing?.id === messageId) stopVoicePlayback();
}

export function stopVoicePlayback() {
  if (!playing) return;
  const { id, audio, seconds } = playing;
  playing = null;
  audio.pause();
  showProgress(id, 0, seconds);
  updatePlayIcon(id);
}
