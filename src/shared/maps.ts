/** What maps are filled with. */

/** Adds an item to those of the same key, in their order. */
export function addTo<K, T>(groups: Map<K, T[]>, key: K, item: T) {
  const group = groups.get(key);
  if (group) group.push(item);
  else groups.set(key, [item]);
}

/** What stands at a key. It's made when it's first asked for. */
export function keptAt<K, V>(
  kept: { get(key: K): V | undefined; set(key: K, value: V): unknown },
  key: K,
  make: () => V,
): V {
  const known = kept.get(key);
  if (known !== undefined) return known;
  const made = make();
  kept.set(key, made);
  return made;
}

/** Keeps something, and lets go of what was kept longest ago once there is too much. */
export function keep<K, V>(kept: Map<K, V>, key: K, value: V, most: number) {
  kept.delete(key);
  kept.set(key, value);
  if (kept.size > most) kept.delete(kept.keys().next().value!);
}
