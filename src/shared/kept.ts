/** Keeps something, and lets go of what was kept longest ago once there is too much. */
export function keep<K, V>(kept: Map<K, V>, key: K, value: V, most: number) {
  kept.delete(key);
  kept.set(key, value);
  if (kept.size > most) kept.delete(kept.keys().next().value!);
}
