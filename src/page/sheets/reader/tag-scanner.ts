import {
  APOSTROPHE,
  BANG,
  BRACKET,
  BRACKET_END,
  COLON,
  DASH,
  EQUALS,
  GT,
  LT,
  QUESTION,
  QUOTE,
  SLASH,
} from '../../../shared/office/xml-signs.ts';

/** Goes through XML tag by tag in the bytes it came in: the text of a large sheet never exists as a whole. */
export class TagScanner {
  /** The tag stands from `start` up to `end`. */
  start = 0;
  end: number;
  /** `</c>` */
  isEnd = false;
  /** `<c/>` */
  isSelf = false;
  /** Of the attribute that `nextAttr` found last. */
  valueStart = 0;
  valueEnd = 0;
  private nameStart = 0;
  private nameEnd = 0;
  private attrStart = 0;
  private attrEnd = 0;
  private attrAt = 0;

  constructor(
    readonly bytes: Uint8Array,
    from = 0,
    private readonly stop = bytes.length,
  ) {
    this.end = from;
  }

  /** False when no whole tag follows. */
  next(): boolean {
    const { bytes, stop } = this;
    let at = this.end;
    for (;;) {
      while (at < stop && bytes[at] !== LT) at++;
      if (at + 1 >= stop) break;
      const sign = bytes[at + 1];
      if (sign === BANG || sign === QUESTION) {
        at = this.passOver(at);
        continue;
      }
      this.start = at;
      this.isEnd = sign === SLASH;
      at += this.isEnd ? 2 : 1;
      this.nameStart = at;
      for (; at < stop; at++) {
        const letter = bytes[at]!;
        if (letter === COLON) this.nameStart = at + 1;
        else if (letter <= 32 || letter === GT || letter === SLASH) break;
      }
      this.nameEnd = this.attrAt = at;
      for (; at < stop && bytes[at] !== GT && bytes[at] !== LT; at++) {
        const quote = bytes[at];
        if (quote === QUOTE || quote === APOSTROPHE)
          do at++;
          while (at < stop && bytes[at] !== quote);
      }
      if (at >= stop) break;
      if (bytes[at] === LT) continue;
      this.isSelf = bytes[at - 1] === SLASH;
      this.end = at + 1;
      return true;
    }
    this.end = stop;
    return false;
  }

  /** Behind a comment, a CDATA section or an instruction. */
  private passOver(start: number): number {
    const { bytes, stop } = this;
    const isComment = bytes[start + 2] === DASH && bytes[start + 3] === DASH;
    const isData = bytes[start + 1] === BANG && bytes[start + 2] === BRACKET;
    const closing = isComment ? DASH : isData ? BRACKET_END : 0;
    let at = start + (isComment ? 6 : isData ? 11 : 2);
    while (
      at < stop &&
      !(bytes[at] === GT && (!closing || (bytes[at - 1] === closing && bytes[at - 2] === closing)))
    )
      at++;
    return at + 1;
  }

  /** Whether the tag has this name, with any prefix. */
  is(name: string): boolean {
    return this.matches(name, this.nameStart, this.nameEnd);
  }

  /** Goes to the tag's next attribute. Those without quotes end the search. */
  nextAttr(): boolean {
    const { bytes } = this;
    const last = this.end - 1;
    let at = this.attrAt;
    while (at < last && (bytes[at]! <= 32 || bytes[at] === SLASH)) at++;
    this.attrStart = at;
    for (; at < last && bytes[at] !== EQUALS && bytes[at]! > 32; at++)
      if (bytes[at] === COLON) this.attrStart = at + 1;
    this.attrEnd = at;
    while (at < last && (bytes[at]! <= 32 || bytes[at] === EQUALS)) at++;
    const quote = bytes[at];
    if (at >= last || (quote !== QUOTE && quote !== APOSTROPHE)) return false;
    this.valueStart = ++at;
    while (at < last && bytes[at] !== quote) at++;
    this.valueEnd = at;
    this.attrAt = at + 1;
    return true;
  }
  attrIs(name: string): boolean {
    return this.matches(name, this.attrStart, this.attrEnd);
  }
  /** The value that the attribute has now is a whole number; −1 when it isn't. */
  valueAsInt(): number {
    let value = 0;
    for (let at = this.valueStart; at < this.valueEnd; at++) {
      const digit = this.bytes[at]! - 48;
      if (digit < 0 || digit > 9) return -1;
      value = value * 10 + digit;
    }
    return this.valueEnd > this.valueStart ? value : -1;
  }
  valueIs(text: string): boolean {
    return this.matches(text, this.valueStart, this.valueEnd);
  }

  private matches(name: string, from: number, to: number): boolean {
    if (to - from !== name.length) return false;
    for (let i = 0; i < name.length; i++) if (this.bytes[from + i] !== name.charCodeAt(i)) return false;
    return true;
  }
}
