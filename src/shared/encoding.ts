/** Texts that aren't UTF-8, as old programs and spreadsheets still write them: to be read, never to be written. */
import { TextDecoder } from './web.ts';

const decode = (bytes: Uint8Array, encoding: string) => new TextDecoder(encoding).decode(bytes);

/** How much of what isn't ASCII these signs make up. */
type Share = (signs: RegExp) => number;

/** Encodings of other scripts, and how their texts are known: by the signs that they are full of. */
const SCRIPTS: [
  encoding: string,
  /** `latin` asks the same of the text that Western programs would see. */
  isLikely: (share: Share, latin: Share) => boolean,
  looksLatin?: boolean,
][] = [
  ['euc-jp', share => share(/[\u3040-\u30ff]/g) > 0.3],
  // Half of a Japanese letter may look like an ASCII one.
  ['shift_jis', share => share(/[\u3040-\u30ff]/g) > 0.3, true],
  ['windows-1251', share => share(/[\u0430-\u044f]/g) > 0.6],
  // A Thai vowel above or below the line stands on a consonant.
  [
    'windows-874',
    share =>
      share(/[\u0e00-\u0e7f]/g) > 0.9 &&
      share(/[\u0e01-\u0e2e][\u0e31\u0e34-\u0e3a]/g) > 0.9 * share(/[\u0e31\u0e34-\u0e3a]/g),
  ],
  // Names and headings have no such letters, but their signs stand side by side, and begin with bytes that are rare.
  [
    'shift_jis',
    (share, latin) =>
      share(/(?<=[\u4e00-\u9fff])[\u4e00-\u9fff]|[\u4e00-\u9fff](?=[\u4e00-\u9fff])/g) > 0.8 &&
      latin(/[\u0080-\u009f\u0152-\u0192\u02c6-\u2122]/g) > 0.4,
    true,
  ],
  ['euc-kr', share => share(/[\uac00-\ud7a3]/g) > 0.8],
  ['gb18030', share => share(/[\u4e00-\u9fff]/g) > 0.7],
];
const VIETNAMESE = /[aeiouyâăêôơư][\u0300\u0301\u0303\u0309\u0323]/gi;
const FOREIGN = /[^\0-\x7f]/g;
/** Tried only where such signs begin: a picture that is called a text has a million of them in a row. */
const BESIDE_LETTER = /(?<=[a-z])[^\0-\x7f]+|(?<![^\0-\x7f])[^\0-\x7f]+(?=[a-z])/gi;

/** Without keeping them: a file of another kind may have millions. */
function count(text: string, signs: RegExp): number {
  let found = 0;
  signs.lastIndex = 0;
  while (signs.test(text)) found++;
  return found;
}

/** Where bytes aren't UTF-8, decoding them as such leaves one of these signs. */
export const isForeign = (text: string) => /[\ufffd\0]/.test(text);

export function decodeText(bytes: Uint8Array): string {
  const text = decodeWide(bytes) ?? decodeDamaged(bytes) ?? decodeScript(bytes) ?? decodeLatin(bytes);
  return text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
}

/** Two or four bytes for each sign: a mark says so, or the zeros in the bytes that most signs don't need. */
function decodeWide(bytes: Uint8Array): string | null {
  const zeros = [0, 0, 0, 0];
  const sample = bytes.subarray(0, 4000);
  sample.forEach((byte, i) => {
    if (!byte) zeros[i % 4]!++;
  });
  const mostly = zeros.map(found => found > sample.length / 10);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const isMarked = (mark: number) => bytes.length > 1 && view.getUint16(0) === mark;
  if (mostly[2] && (mostly[3] || mostly[1])) return decodeUtf32(view, mostly[3]!);
  if (isMarked(0xfffe) || mostly[1] || mostly[3]) return decode(bytes, 'utf-16le');
  if (isMarked(0xfeff) || mostly[0] || mostly[2]) return decode(bytes, 'utf-16be');
  return null;
}

function decodeUtf32(view: DataView, isLittleEndian: boolean): string {
  let text = '';
  for (let at = 0; at + 4 <= view.byteLength; at += 4) {
    const code = view.getUint32(at, isLittleEndian);
    text += code < 0x110000 ? String.fromCodePoint(code) : '\ufffd';
  }
  return text;
}

/** UTF-8 after all, with a few broken signs. */
function decodeDamaged(bytes: Uint8Array): string | null {
  const text = decode(bytes, 'utf-8');
  return count(text, /\ufffd/g) * 10 < count(text, FOREIGN) ? text : null;
}

const shareOf =
  (text: string): Share =>
  signs =>
    count(text, signs) / count(text, FOREIGN);

function decodeScript(bytes: Uint8Array): string | null {
  // In a Latin text the other letters stand beside ASCII ones, as in "café".
  const latin = decode(bytes, 'windows-1252');
  const isLatin = count(latin, BESIDE_LETTER) * 2 > count(latin, /[^\0-\x7f]+/g);
  for (const [encoding, isLikely, looksLatin] of SCRIPTS) {
    if (isLatin && !looksLatin) continue;
    const text = decode(bytes, encoding);
    if (!text.includes('\ufffd') && isLikely(shareOf(text), shareOf(latin))) return text;
  }
  return null;
}

/** The Vietnamese encoding writes letters and marks one after the other. */
function decodeLatin(bytes: Uint8Array): string {
  const vietnamese = decode(bytes, 'windows-1258');
  return count(vietnamese, VIETNAMESE) * 5 > count(vietnamese, FOREIGN)
    ? vietnamese.normalize()
    : decode(bytes, 'windows-1252');
}
