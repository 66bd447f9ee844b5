/** Press and hold: how a finger asks for what the mouse gets by its right button. */

const HOLD_MS = 550;
/** Pixels that the finger may move; beyond them it scrolls. */
const STILL = 12;
/** Lifting the finger is a click, and some systems ask for their own menu then. */
const ENDS_WITHIN_MS = 900;

export function onHold(
  root: HTMLElement,
  selector: string,
  run: (element: HTMLElement, at: { x: number; y: number }) => unknown,
) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let start = { x: 0, y: 0 };
  let heldAt = Number.NEGATIVE_INFINITY;

  root.addEventListener('pointerdown', event => {
    const element = (event.target as Element).closest<HTMLElement>(selector);
    clearTimeout(timer);
    if (event.pointerType !== 'touch' || !element) return;
    start = { x: event.clientX, y: event.clientY };
    timer = setTimeout(() => {
      heldAt = performance.now();
      run(element, start);
    }, HOLD_MS);
  });
  root.addEventListener('pointermove', event => {
    if (Math.abs(event.clientX - start.x) > STILL || Math.abs(event.clientY - start.y) > STILL)
      clearTimeout(timer);
  });
  for (const end of ['pointerup', 'pointercancel', 'contextmenu'])
    root.addEventListener(end, () => clearTimeout(timer));

  // On the window, where this comes before the open menu sees a click outside of itself.
  const swallow = (event: Event) => {
    if (performance.now() - heldAt > ENDS_WITHIN_MS || !root.contains(event.target as Node)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['click', 'contextmenu']) addEventListener(type, swallow, true);
}
