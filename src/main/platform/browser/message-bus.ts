/** Messages of a Linux desktop's bus, as bytes: each value begins at a multiple of its size. */

const LITTLE_ENDIAN = 'l'.charCodeAt(0);
const [CALL, VERSION, NO_FLAGS] = [1, 1, 0];
const HEAD = 16;
const [PATH, INTERFACE, MEMBER, ANSWERS, RECEIVER, SIGNATURE] = [1, 2, 3, 5, 6, 8];
const aligned = (at: number, size: number) => Math.ceil(at / size) * size;

export class Values {
  #bytes: number[] = [];

  raw(...bytes: number[]): this {
    for (const byte of bytes) this.#bytes.push(byte);
    return this;
  }
  align(size: number): this {
    return this.raw(...Array(aligned(this.#bytes.length, size) - this.#bytes.length).fill(0));
  }
  number(value: number): this {
    return this.align(4).raw(...littleEndian(value));
  }
  text(value: string): this {
    const bytes = Buffer.from(value.replaceAll('\0', ''));
    return this.number(bytes.length).raw(...bytes, 0);
  }
  /** `size` is what its items are aligned to. */
  list(size: number, write?: (items: this) => void): this {
    this.number(0);
    const lengthAt = this.#bytes.length - 4;
    const start = this.align(size).#bytes.length;
    write?.(this);
    this.#bytes.splice(lengthAt, 4, ...littleEndian(this.#bytes.length - start));
    return this;
  }
  bytes = () => Buffer.from(this.#bytes);
}
const littleEndian = (value: number) => [0, 8, 16, 24].map(shift => (value >> shift) & 255);

/** `to` is the name of a program on the bus; its only object and its functions are called alike. */
export function encodeCall(
  id: number,
  to: string,
  member: string,
  types = '',
  values = new Values(),
): Buffer {
  const body = values.bytes();
  const head = new Values().raw(LITTLE_ENDIAN, CALL, NO_FLAGS, VERSION).number(body.length).number(id);
  head.list(8, fields => {
    const field = (code: number, type: string) => fields.align(8).raw(code, 1, type.charCodeAt(0), 0);
    field(PATH, 'o').text(`/${to.replaceAll('.', '/')}`);
    field(INTERFACE, 's').text(to);
    field(MEMBER, 's').text(member);
    field(RECEIVER, 's').text(to);
    if (types) field(SIGNATURE, 'g').raw(types.length, ...Buffer.from(types), 0);
  });
  return Buffer.concat([head.align(8).bytes(), body]);
}

/** How long the message is that begins here; endless as long as that isn't known. */
export const sizeOf = (held: Buffer): number =>
  held.length < HEAD ? Infinity : aligned(HEAD + held.readUInt32LE(12), 8) + held.readUInt32LE(4);

/** What is told, or which call is answered, and the values with it. */
export function decode(message: Buffer): { member?: string; answers?: number; values: Buffer } {
  const end = HEAD + message.readUInt32LE(12);
  const known: { member?: string; answers?: number } = {};
  for (let at = HEAD; at < end; ) {
    at = aligned(at, 8);
    const code = message[at];
    const type = String.fromCharCode(message[at + 2]!);
    at += 4;
    if (type === 'g') {
      at += message[at]! + 2;
      continue;
    }
    const value = message.readUInt32LE(at);
    at += 4;
    if (code === ANSWERS) known.answers = value;
    if (type === 'u') continue;
    if (code === MEMBER) known.member = message.toString('utf8', at, at + value);
    at += value + 1;
  }
  return { ...known, values: message.subarray(aligned(end, 8)) };
}
