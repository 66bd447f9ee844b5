/**
 * Before Unicode, Vietnamese offices typed with fonts such as .VnTime, which draw Vietnamese letters in the places of
 * other signs. Without such a font "SẮC LỆNH" reads "S¾C LÖNH".
 */

const FIRST = 0xa1;
/** From U+00A1 on; a blank where the fonts have nothing of their own. */
const LETTERS =
  'ĂÂÊÔƠƯĐăâêôơưđ      àảãáạ ằẳẵắ       ặầẩẫấậè ẻẽéẹềểễếệìỉ   ĩíịò ỏõóọồổỗốộờởỡớợù ủũúụừửữứựỳỷỹýỵ';

/** Whether text in this font has to be translated. */
export const isOldVietnameseFont = (font: string): boolean => /^\.vn/i.test(font);

/** What such a font draws for a character of the text. Those whose name ends in H draw capitals only. */
export function oldVietnameseLetter(character: string, font: string): string {
  const letter = LETTERS[character.charCodeAt(0) - FIRST]?.trim() || character;
  return /h$/i.test(font) ? letter.toUpperCase() : letter;
}
