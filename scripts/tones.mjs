// Makes the two tones of calls. Each begins and ends in silence, so that it can be repeated without a click.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const RATE = 16_000;

/** Like a wooden bar struck softly: the overtone two octaves up fades first. */
function strike(frequency, seconds) {
  const wave = Math.sin(2 * Math.PI * frequency * seconds) * Math.exp(-seconds * 5);
  const overtone = 0.35 * Math.sin(8 * Math.PI * frequency * seconds) * Math.exp(-seconds * 16);
  return (wave + overtone) * Math.min(1, seconds / 0.004);
}

/** A falling and rising figure of notes: when each begins, and its frequency. */
const FIGURE = [
  [0, 659.3],
  [0.16, 784],
  [0.32, 1046.5],
  [0.64, 784],
  [0.8, 1046.5],
];
const ringtone = at =>
  0.4 * FIGURE.reduce((sum, [start, frequency]) => sum + (at < start ? 0 : strike(frequency, at - start)), 0);

/** The tone that telephones of the region use while it rings at the other end, with soft edges. */
const ringback = at => {
  const edge = Math.min(at, 1 - at) / 0.04;
  return edge <= 0 ? 0 : 0.35 * Math.sin(2 * Math.PI * 425 * at) * Math.min(1, edge);
};

/** A sound file of one channel with 16 bits for each sample. */
function wav(seconds, tone) {
  const file = Buffer.alloc(44 + 2 * seconds * RATE);
  file.write('RIFF', 0);
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20); // not compressed
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(2 * RATE, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(file.length - 44, 40);
  for (let i = 0; i < seconds * RATE; i++) file.writeInt16LE(Math.round(32767 * tone(i / RATE)), 44 + 2 * i);
  return file;
}

export function makeTones(folder) {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'ringtone.wav'), wav(3, ringtone));
  writeFileSync(join(folder, 'ringback.wav'), wav(4, ringback));
}
