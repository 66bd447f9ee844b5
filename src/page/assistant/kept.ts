/** Keeps something, and lets go of what was kept first once there is too much. */
export function keep<K, V>(kept: Map<K, V>, key: K, value: V, most: number) {
  if (!kept.has(key) && kept.size >= most) kept.delete(kept.keys().next().value!);
  kept.set(key, value);
}
