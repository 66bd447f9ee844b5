/**
 * Many people double-click everything. Their second click is for what the first one pressed, not for what that has
 * brought under the pointer: it would answer a poll in the chat that was just opened, or mark the next chat as read.
 */
export function setUpDoubleClicks() {
  let pressed: Element | null = null;
  let isStray = false;
  addEventListener(
    'mousedown',
    event => {
      const control = (event.target as Element).closest('button, a, label, input');
      if (event.detail < 2) pressed = control;
      isStray = control !== pressed;
    },
    true,
  );
  addEventListener(
    'click',
    event => {
      if (!isStray || event.detail < 2) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}
