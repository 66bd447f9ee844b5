/** Follows the pointer from a press on an element until it's released, wherever that is. */
export function onDrag(
  element: HTMLElement,
  /** Answers what each movement does. */
  begin: (start: PointerEvent) => (now: PointerEvent) => void,
  ended?: () => void,
) {
  element.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    const move = begin(event);
    element.setPointerCapture(event.pointerId);
    element.classList.add('dragging');
    element.addEventListener('pointermove', move);
    const end = () => {
      element.removeEventListener('pointermove', move);
      element.classList.remove('dragging');
      ended?.();
    };
    element.addEventListener('lostpointercapture', end, { once: true });
  });
}
