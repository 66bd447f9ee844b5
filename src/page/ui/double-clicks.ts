const CONTROLS = 'button, a, label, input';

/** Differs once a press would do something else than before: record in place of send, close in place of open. */
function meaningOf(control: HTMLElement | null): unknown {
  const field = control instanceof HTMLLabelElement ? control.control : control;
  return field instanceof HTMLInputElement ? field.checked : control?.outerHTML;
}

/**
 * Many people double-click everything. Their second click is for what the first one pressed, not for what that has
 * brought under the pointer: it would answer a poll in the chat that was just opened, or take back what the first did.
 */
export function setUpDoubleClicks() {
  let pressed: { control: HTMLElement | null; meaning: unknown } | null = null;
  let isStray = false;
  addEventListener(
    'mousedown',
    event => {
      const control = (event.target as Element).closest<HTMLElement>(CONTROLS);
      if (event.detail < 2 || !pressed) pressed = { control, meaning: meaningOf(control) };
      isStray =
        control !== pressed.control || meaningOf(control) !== pressed.meaning || isSwitchedBack(event);
      if (isStray) ignore(event); // the focus stays where the first click has put it, too
    },
    true,
  );
  for (const type of ['click', 'dblclick'] as const)
    addEventListener(type, event => isStray && event.detail > 1 && ignore(event), true);
}

/** What is pressed in or out may look the same until the back end has answered. */
const isSwitchedBack = ({ detail, target }: MouseEvent): boolean =>
  detail > 1 && !!(target as Element).closest('button[aria-pressed]');

function ignore(event: MouseEvent) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
