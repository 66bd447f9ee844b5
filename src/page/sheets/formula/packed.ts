/** Results as they pass from one thread to another: in lists, which take no time, however many there are. */
import { firstFrom } from '../../../shared/sorted.ts';
import type { Changed } from './sheet-values.ts';
import { CellError, CIRCULAR, type Scalar } from './values.ts';

export interface Packed {
  /** By `cellKey`, ascending. */
  keys: Float64Array;
  kinds: Uint8Array;
  /** The number itself, 1 for true, or the number of a text. */
  values: Float64Array;
  /** As JSON. */
  texts: string;
}
const KIND = { empty: 0, number: 1, boolean: 2, text: 3, error: 4, circular: 5 };

export function pack(cells: ReadonlyMap<number, Scalar>): Packed {
  const keys = Float64Array.from(cells.keys()).sort();
  const kinds = new Uint8Array(keys.length);
  const values = new Float64Array(keys.length);
  const texts: string[] = [];
  keys.forEach((key, i) => {
    const value = cells.get(key)!;
    if (value === null) return;
    if (value === CIRCULAR) {
      kinds[i] = KIND.circular;
      return;
    }
    if (typeof value === 'number' || typeof value === 'boolean') {
      kinds[i] = typeof value === 'number' ? KIND.number : KIND.boolean;
      values[i] = Number(value);
      return;
    }
    kinds[i] = typeof value === 'string' ? KIND.text : KIND.error;
    values[i] = texts.push(typeof value === 'string' ? value : value.text) - 1;
  });
  return { keys, kinds, values, texts: JSON.stringify(texts) };
}

export class PackedCells implements Changed {
  private texts?: string[];
  constructor(private readonly packed: Packed) {}

  get size(): number {
    return this.packed.keys.length;
  }
  get(key: number): Scalar | undefined {
    const { keys } = this.packed;
    const at = firstFrom(keys, key);
    return keys[at] === key ? this.at(at) : undefined;
  }
  *[Symbol.iterator](): Generator<[number, Scalar]> {
    for (let at = 0; at < this.size; at++) yield [this.packed.keys[at]!, this.at(at)];
  }

  private at(at: number): Scalar {
    const { kinds, values, texts } = this.packed;
    const [kind, value] = [kinds[at], values[at]!];
    if (kind === KIND.empty) return null;
    if (kind === KIND.number) return value;
    if (kind === KIND.circular) return CIRCULAR;
    if (kind === KIND.boolean) return value === 1;
    this.texts ??= JSON.parse(texts) as string[];
    const text = this.texts[value]!;
    return kind === KIND.text ? text : new CellError(text);
  }
}
