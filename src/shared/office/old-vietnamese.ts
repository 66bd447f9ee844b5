/**
 * Before Unicode, Vietnamese offices typed with fonts such as .VnTime, which draw Vietnamese letters in the places of
 * other signs. Without such a font "SẮC LỆNH" reads "S¾C LÖNH".
 */

const FIRST = 0xa1;
/** From U+00A1 on; a blank where the fonts have nothing of their own. */
const LETTERS =
  'ĂÂÊÔƠƯĐăâêôơưđ      àảãáạ ằẳẵắ       ặầẩẫấậè ẻẽéẹềểễếệìỉ   ĩíịò ỏõóọồổỗốộờởỡớợù ủũúụừửữứựỳỷỹýỵ';

/** Whether text in this font has to be translated. */
const isOldVietnameseFont = (font: string): boolean => /^\.vn/i.test(font);

/** What such a font draws for a character of the text. Those whose name ends in H draw capitals only. */
function oldVietnameseLetter(character: string, font: string): string {
  const letter = LETTERS[character.charCodeAt(0) - FIRST]?.trim() || character;
  return /h$/i.test(font) ? letter.toUpperCase() : letter;
}

/** Fonts whose names begin with VNI have two signs for a vowel: the second one stands for its marks. */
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
const VNI_LETTERS: Record<string, string> = { ô: 'ơ', ö: 'ư', æ: 'ỉ', ó: 'ĩ', ò: 'ị', î: 'ỵ', ñ: 'đ' };

function fromVni(text: string) {
  const letter = (sign: string) => {
    const lower = sign.toLowerCase();
    const found = VNI_LETTERS[lower] ?? lower;
    return sign === lower ? found : found.toUpperCase();
  };
  return text
    .replace(
      /([aeouyôö])([øùûõïâàáåãäêèéúüë])|[ôöæóòîñ]/gi,
      (sign, vowel?: string, mark = '') => letter(vowel ?? sign) + (MARKS[mark.toLowerCase()] ?? ''),
    )
    .normalize('NFC');
}

/** Letters that only Unicode has. */
const TODAYS = /[\u0100-\u01b0\u1ea0-\u1ef9]/;
/** Signs that stand for Vietnamese letters only in these fonts. */
const FORMER = /(?![àáâãèéêìíòóôõùúý])[\u00a1-\u00ae\u00b5-\u00ff]/i;

export interface VietnameseFont {
  /** The text as Unicode. */
  decode(text: string): string;
  /** Whether it holds letters of both kinds, or begins with the marks of a letter that stands before it. */
  isUnclear(text: string): boolean;
  /** One of today's fonts that looks alike. */
  family: string;
}

/** Null for a font whose texts are Unicode. */
export function oldVietnameseFont(name: string): VietnameseFont | null {
  const isVni = /^vni-/i.test(name);
  if (!isVni && !isOldVietnameseFont(name)) return null;
  return {
    decode(text) {
      // Later writers typed Unicode into such documents, too.
      if (TODAYS.test(text)) return text;
      return isVni ? fromVni(text) : Array.from(text, letter => oldVietnameseLetter(letter, name)).join('');
    },
    isUnclear: text =>
      TODAYS.test(text) ? FORMER.test(text) : isVni && Object.hasOwn(MARKS, text.charAt(0).toLowerCase()),
    family: /arial|helve|avant|swiss|univers/i.test(name) ? 'Arial' : 'Times New Roman',
  };
}
