/** What lies above or beside something that stays, such as a hint over a document, and how each is closed. */
const closers = new Map<Element, () => unknown>();

/** To be called at each opening: the Escape key closes the newest first, and then what it belongs to. */
export function noteOpened(opened: Element, close: () => unknown) {
  for (const known of closers.keys()) if (known === opened || !known.isConnected) closers.delete(known);
  closers.set(opened, close);
}

/** Closes what was opened last within a place. Answers whether there was anything. */
export function closeNewest(place: Element): boolean {
  const seen = [...closers].filter(([opened]) => place.contains(opened) && opened.checkVisibility());
  const newest = seen.at(-1);
  newest?.[1]();
  return !!newest;
}
