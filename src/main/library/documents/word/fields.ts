const BEGIN = 0x13;
const RESULT = 0x14;
const END = 0x15;

/** A field, such as a link or a page number, holds its code and then what it shows. Only that is left in the text. */
export function hideFieldCodes(text: Uint16Array): void {
  const open: { begin: number; hasResult: boolean }[] = [];
  const codes: { begin: number; end: number }[] = [];
  const hide = (begin: number, end: number) => {
    while (codes.length && codes.at(-1)!.begin > begin) codes.pop(); // fields within this code
    codes.push({ begin, end });
  };
  for (let at = 0; at < text.length; at++) {
    const code = text[at]!;
    if (code < BEGIN || code > END) continue;
    const field = open.at(-1);
    if (code === BEGIN) open.push({ begin: at, hasResult: false });
    else if (field && code === RESULT) {
      if (!field.hasResult) hide(field.begin, at);
      field.hasResult = true;
    } else if (field) {
      if (!field.hasResult) hide(field.begin, at);
      open.pop();
    }
  }
  for (const { begin, end } of codes) text.fill(0, begin, end);
}
