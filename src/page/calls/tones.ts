/** What is heard while somebody has to answer. */
const TONES = {
  incoming: { file: 'assets/ringtone.wav', volume: 1 },
  outgoing: { file: 'assets/ringback.wav', volume: 0.6 },
};
type Tone = keyof typeof TONES;

const players = new Map<Tone, HTMLAudioElement>();

/** Plays one tone over and over from its start, or none. */
export function playTone(tone: Tone | null) {
  for (const [name, player] of players) {
    if (name === tone) continue;
    player.pause();
    player.currentTime = 0;
  }
  if (!tone) return;
  let player = players.get(tone);
  if (!player) {
    player = new Audio(TONES[tone].file);
    player.loop = true;
    player.volume = TONES[tone].volume;
    players.set(tone, player);
  }
  player.play().catch(() => {}); // without a loudspeaker the call can still be seen
}
