/**
 * Documents from before Unicode hold Vietnamese as other signs, which only their fonts draw as the right letters. Without
 * those fonts "SẮC LỆNH" reads "S¾C LÖNH".
 */

/** The codings begin at "¡"; a blank stands for a sign that isn't a letter. */
const TCVN = [
  ...'ĂÂÊÔƠƯĐăâêôơưđ      àảãáạ ằẳẵắ       ặầẩẫấậè ẻẽéẹềểễếệìỉ   ĩíịò ỏõóọồổỗốộờởỡớợù ủũúụừửữứựỳỷỹýỵ',
];

/** The sign behind a vowel stands for its marks, in upper case too. */
const MARKS: Record<string, string> = {
  ø: '\u0300',
  ù: '\u0301',
  û: '\u0309',
  õ: '\u0303',
  ï: '\u0323',
  â: '\u0302',
  à: '\u0302\u0300',
  á: '\u0302\u0301',
  å: '\u0302\u0309',
  ã: '\u0302\u0303',
  ä: '\u0302\u0323',
  ê: '\u0306',
  è: '\u0306\u0300',
  é: '\u0306\u0301',
  ú: '\u0306\u0309',
  ü: '\u0306\u0303',
  ë: '\u0306\u0323',
};
const LETTERS: Record<string, string> = { ô: 'ơ', ö: 'ư', æ: 'ỉ', ó: 'ĩ', ò: 'ị', î: 'ỵ', ñ: 'đ' };

const fromTcvn = (text: string) =>
  text.replace(/[¡-þ]/g, sign => {
    const letter = TCVN[sign.charCodeAt(0) - 0xa1];
    return letter && letter !== ' ' ? letter : sign;
  });

function fromVni(text: string) {
  const letter = (sign: string) => {
    const lower = sign.toLowerCase();
    const found = LETTERS[lower] ?? lower;
    return sign === lower ? found : found.toUpperCase();
  };
  return text
    .replace(
      /([aeouyôö])([øùûõïâàáåãäêèéúüë])|[ôöæóòîñ]/gi,
      (sign, vowel?: string, mark = '') => letter(vowel ?? sign) + (MARKS[mark.toLowerCase()] ?? ''),
    )
    .normalize('NFC');
}

export interface VietnameseFont {
  /** The text as Unicode. */
  decode(text: string): string;
  /** One of today's fonts that looks alike. */
  family: string;
}

/** Null for a font whose texts are Unicode. */
export function oldVietnameseFont(name: string): VietnameseFont | null {
  const [, kind] = /^(\.Vn|VNI-)./i.exec(name) ?? [];
  if (!kind) return null;
  const convert = kind === 'VNI-' || kind === 'vni-' ? fromVni : fromTcvn;
  const isCapital = convert === fromTcvn && name.endsWith('H');
  return {
    decode(text) {
      // Later writers typed Unicode into such documents, too.
      const unicode = /[\u0100-\u01b0\u1ea0-\u1ef9]/.test(text) ? text : convert(text);
      return isCapital ? unicode.toUpperCase() : unicode;
    },
    family: /arial|helve|avant|swiss|univers/i.test(name) ? 'Arial' : 'Times New Roman',
  };
}
