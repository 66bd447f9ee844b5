/** Marks what takes a step with each press, however fast they come, or holds only such buttons. */
export const STEPS = '[data-steps]';
const FIELDS = 'input:not([type="checkbox"], [type="radio"]), textarea, select';

/** The browser's own lists and calendars close at the first click, and count the second one as a new one. */
const PICKERS = 'select, [type="date"]';
const DOUBLE_CLICK_MS = 500;
/** Within so many pixels. */
const SAME_PLACE = 5;

/** What does something when it is pressed. A veil does, too: it closes what lies on it. */
export function controlAt(target: Element): Element | null {
  if (target.matches(FIELDS)) return null;
  return target.matches('.veil') ? target : target.closest('button, a, label, input');
}

/** Answers whether a press is the second one on an entry, which was chosen by the first. */
function watchPickers(): (press: MouseEvent) => boolean {
  let pickedAt = Number.NEGATIVE_INFINITY;
  let pointer: MouseEvent | undefined;
  /** Once the list has closed, the page hears first where the pointer is. */
  const follow = (event: MouseEvent) => {
    pointer = event;
  };
  addEventListener(
    'change',
    ({ target, timeStamp, isTrusted }) => {
      if (!isTrusted || !(target as Element).matches(PICKERS)) return;
      pickedAt = timeStamp;
      pointer = undefined;
      addEventListener('mousemove', follow, { capture: true, once: true });
    },
    true,
  );
  return press => {
    const { screenX, screenY } = pointer ?? press;
    const isThere = Math.hypot(press.screenX - screenX, press.screenY - screenY) < SAME_PLACE;
    return isThere && press.timeStamp - pickedAt < DOUBLE_CLICK_MS;
  };
}

/**
 * Many people double-click everything. So the second click does nothing, neither to what the first one pressed nor to
 * what that has brought under the pointer; only steps go on. What has a use for double clicks, such as a cell, hears
 * "dblclick", unless the first one was for a control.
 */
export function setUpDoubleClicks() {
  const hasPicked = watchPickers();
  let first: Element | null = null;
  let isStep = false;
  let isAfterPick = false;
  addEventListener(
    'mousedown',
    event => {
      isAfterPick = hasPicked(event);
      if (isAfterPick) return ignore(event);
      const control = controlAt(event.target as Element);
      const takesSteps = !!control?.closest(STEPS);
      if (event.detail < 2) {
        first = control;
        isStep = takesSteps;
        return;
      }
      isStep &&= takesSteps;
      if ((first || control) && !isStep) ignore(event); // the focus stays where the first one has put it
    },
    true,
  );
  addEventListener(
    'click',
    event => {
      if (isAfterPick ? event.detail > 0 : event.detail > 1 && !isStep) ignore(event);
    },
    true,
  );
  addEventListener('dblclick', event => first && ignore(event), true);
}

/** Three clicks or more choose a line. The browser takes its end along, and what is typed then would go on with the next one. */
export function keepLineEnds() {
  addEventListener('mouseup', ({ detail }) => {
    const selection = getSelection()!;
    // Whoever went on to the lines above would get the end of another one.
    if (detail > 2 && selection.direction === 'forward' && selection.toString().endsWith('\n'))
      selection.modify('extend', 'backward', 'character');
  });
}

export function ignore(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
