export type Numbers = Uint8Array | Uint16Array | Uint32Array | Float64Array;

/** At least twice the room, with the old content. */
export function grown<T extends Numbers>(list: T, least = 0): T {
  const larger = new (list.constructor as new (length: number) => T)(Math.max(list.length * 2, least, 64));
  larger.set(list);
  return larger;
}
