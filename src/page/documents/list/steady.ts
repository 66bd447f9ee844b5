/** Documents come and go by themselves, and nobody should lose their place in the list for it. */
import { FILE_HEIGHT, indexesBetween, type Layout, topOf } from './sections.ts';

/** Where a document of the old list stands in the new one; −1 for none, or for one that is no longer there. */
export function indexAfter(before: Layout, now: Layout, index: number): number {
  const id = before.files[index]?.id;
  if (!id || now.files[index]?.id === id) return id ? index : -1;
  return now.files.findIndex(file => file.id === id);
}

/** Whoever has held still for so long is no longer about to press a row. */
const AIM_MS = 10_000;

/**
 * Makes the function that gives a list its height and scrolls it once it is another one. The row at the `pointed` index
 * stays under the pointer, or else the first one in view where it is. What is new on top is shown to whoever was there as
 * soon as they aim at no row.
 */
export function keepSteady(list: HTMLElement) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let height = 0;
  /** How far a list that was at its top has gone down for the pointer's sake. */
  let lowered = 0;
  const isLowered = () => lowered > 0 && Math.abs(list.scrollTop - lowered) < 1;

  function show(place: number) {
    if (!list.scrollTop || isLowered()) lowered = place;
    // A short list has nowhere to go but below its end.
    const least = timer ? place + list.clientHeight : 0;
    list.style.setProperty('--height', `${Math.max(height, least)}px`);
    list.scrollTop = place;
  }
  function rest() {
    clearTimeout(timer);
    timer = undefined;
    show(isLowered() ? 0 : list.scrollTop);
    lowered = 0;
  }
  list.addEventListener('pointermove', () => {
    clearTimeout(timer);
    timer = setTimeout(rest, AIM_MS);
  });
  list.addEventListener('pointerleave', rest);

  // The bar of a choice comes above the list with the first tick. It moves no row either, unless it would cover it.
  let top = list.offsetTop;
  new ResizeObserver(() => {
    const moved = list.offsetTop - top;
    top += moved;
    const row = timer && list.querySelector<HTMLElement>('.file-row:hover');
    if (moved && row && row.offsetTop - list.scrollTop >= moved) show(list.scrollTop + moved);
  }).observe(list);

  function placeIn(now: Layout, before: Layout, pointed: number): number {
    const { scrollTop } = list;
    const held = timer && pointed >= 0 ? pointed : scrollTop ? firstBelow(before, scrollTop) : -1;
    const index = indexAfter(before, now, held);
    // One that was changed has a new place itself.
    if (index < 0 || before.files[held]!.mtimeMs !== now.files[index]!.mtimeMs) return scrollTop;
    return scrollTop + topOf(now, index) - topOf(before, held);
  }
  return (now: Layout, before: Layout, { toTop, pointed }: { toTop: boolean; pointed: number }) => {
    const place = toTop ? 0 : placeIn(now, before, pointed);
    height = now.height;
    show(place);
  };
}

function firstBelow({ sections }: Layout, y: number): number {
  const section = sections.find(({ top, count }) => top + count * FILE_HEIGHT > y);
  return section ? indexesBetween(section, y, y)[0] : -1;
}
