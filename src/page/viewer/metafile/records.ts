import { yieldNow } from '../../../shared/web.ts';

/** Reads the numbers of a record one after the other. A damaged one ends with a `RangeError`. */
export class Fields {
  private readonly view: DataView;
  constructor(
    readonly bytes: Uint8Array,
    public at = 0,
  ) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  }
  u8 = () => this.view.getUint8(this.at++);
  i16 = () => this.view.getInt16(this.skip(2), true);
  u16 = () => this.view.getUint16(this.skip(2), true);
  i32 = () => this.view.getInt32(this.skip(4), true);
  u32 = () => this.view.getUint32(this.skip(4), true);
  f32 = () => this.view.getFloat32(this.skip(4), true);
  /** Answers where it stood. */
  skip(count: number) {
    this.at += count;
    return this.at - count;
  }
  list<T>(count: number, read: () => T): T[] {
    if (count > this.bytes.length) throw new RangeError('too many');
    return Array.from({ length: count }, read);
  }
}

export const pointOf = (read: () => number): [x: number, y: number] => [read(), read()];
export const fontStyle = (weight: number, isItalic: number) =>
  `${isItalic ? 'italic ' : ''}${weight >= 600 ? 'bold' : ''}`;
/** Dashes of a pen by the number of its style, in widths of the pen. */
export const DASHES: { [style: number]: number[] } = {
  1: [4, 2],
  2: [1, 2],
  3: [4, 2, 1, 2],
  4: [4, 2, 1, 2, 1, 2],
};

/** Draws a picture record by record. A damaged one is missing in it. */
export async function play(
  records: Iterable<[type: number, fields: Fields]>,
  draw: (type: number, fields: Fields) => Promise<void>,
) {
  let count = 0;
  for (const [type, fields] of records) {
    if (++count % 500 === 0) await yieldNow();
    await draw(type, fields).catch(() => {});
  }
}
