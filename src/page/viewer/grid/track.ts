/** Chromium ends an element at 33,554,428 pixels. */
const LONGEST = 30_000_000;

/** How far a window is scrolled. On a longer sheet the scroll bar moves more slowly than the cells. */
export class Track {
  /** Of the element that gives the scroll bar its length. */
  readonly length: number;
  private readonly pace: number;
  constructor(total: number, visible: number) {
    this.length = Math.min(total, LONGEST);
    this.pace = total > LONGEST ? (total - visible) / (LONGEST - visible) : 1;
  }
  toSheet(scrolled: number): number {
    return scrolled * this.pace;
  }
  toBar(offset: number): number {
    return offset / this.pace;
  }
}
