import { withUsualDigits } from '../../../shared/fold.ts';

const MARKS = /[\u0300-\u036f]/g;
/** What each sign becomes, by its code; 0 as long as nobody has asked. */
const folded = new Uint16Array(0x10000);

/** One sign for one sign, or the sign itself when it would become several. */
function fold(code: number): number {
  const sign = String.fromCharCode(code);
  if (sign === 'đ' || sign === 'Đ') return 100; // "d"
  const isHalf = code >= 0xd800 && code < 0xe000;
  const plain = isHalf ? sign : withUsualDigits(sign).normalize('NFD').replace(MARKS, '').toLowerCase();
  if (plain.length === 1) return plain.charCodeAt(0);
  const lower = sign.toLowerCase();
  return lower.length === 1 ? lower.charCodeAt(0) : code;
}

/** Signs that become one text at a time: with two bytes each, and with one, which is enough for nearly all texts. */
const PIECE = 8192;
const wide = new Uint16Array(PIECE);
const narrow = Buffer.alloc(PIECE);

/**
 * Letters without their marks and all of them small, so that "da nang" finds "Đà Nẵng". The length stays the same, so a
 * place in the answer is the same place in the text.
 */
export function foldText(text: string): string {
  let whole = '';
  for (let start = 0; start < text.length; start += PIECE) {
    const length = Math.min(PIECE, text.length - start);
    let all = 0;
    for (let i = 0; i < length; i++) {
      const code = text.charCodeAt(start + i);
      folded[code] ||= fold(code);
      wide[i] = folded[code]!;
      narrow[i] = folded[code]!;
      all |= folded[code]!;
    }
    whole +=
      all < 0x100
        ? narrow.toString('latin1', 0, length)
        : Buffer.from(wide.buffer, 0, 2 * length).toString('utf16le');
  }
  return whole;
}
