/** The one player of the page. */
import type { Message } from '../../../shared/messages/kinds.ts';
import { activeChat } from '../../state.ts';
import { mediaUrl } from '../../ui/media.ts';
import { signal } from '../../ui/signal.ts';
import { messageById } from '../log.ts';

let playing: { id: string; audio: HTMLAudioElement } | null = null;

/** The message with this id plays, pauses, has come further or has ended. */
export const playerMoved = signal<string>();

/** How far a voice message has been played, and how many seconds are left of it. */
export function playedOf({ id, file }: Message<'voice'>) {
  const audio = playing?.id === id ? playing.audio : null;
  // What a browser recorded doesn't say its own length.
  const length = audio && Number.isFinite(audio.duration) ? audio.duration : (file?.duration ?? 0);
  const at = Math.min(audio?.currentTime ?? 0, length);
  return { isRunning: !!audio && !audio.paused, percent: length && (at / length) * 100, left: length - at };
}

/** Plays a voice message of the open chat, or pauses and resumes it. */
export function playVoice(messageId: string) {
  if (playing?.id === messageId) {
    const { audio } = playing;
    if (audio.paused) play(audio);
    else audio.pause();
    return;
  }
  const address = mediaUrl(messageId, 'file');
  if (messageById(activeChat(), messageId)?.kind !== 'voice' || !address) return;
  stopVoicePlayback();
  const audio = new Audio(address);
  playing = { id: messageId, audio };
  const ifCurrent = (react: () => void) => () => {
    if (playing?.audio === audio) react();
  };
  for (const change of ['play', 'pause', 'timeupdate'] as const)
    audio.addEventListener(
      change,
      ifCurrent(() => playerMoved(messageId)),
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
  const { id, audio } = playing;
  playing = null;
  audio.pause();
  playerMoved(id);
}
