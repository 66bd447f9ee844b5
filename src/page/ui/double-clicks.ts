import { openers } from './layers.ts';

/** Marks what takes a step with each press, however fast they come, or holds only such buttons. */
const STEPS = '[data-steps]';
const FIELDS = 'input:not([type="checkbox"], [type="radio"]), textarea, select';

/** The browser's own lists and calendars close at the first click, and count the second one as a new one. */
const PICKERS = 'select, [type="date"]';
const DOUBLE_CLICK_MS = 500;
/** Within so many pixels. */
const SAME_PLACE = 5;

/** What does something when it is pressed. A veil does, too: it closes what lies on it. */
function controlAt(target: Element): Element | null {
  if (target.matches(FIELDS)) return null;
  return target.matches('.veil') ? target : target.closest('button, a, label, input');
}

/**
 * Many people double-click everything. So the second click does nothing, neither to what the first one pressed nor to
 * what that has brought under the pointer; only steps go on. What has a use for double clicks, such as a cell, hears
 * "dblclick", unless the first one was for a control.
 */
export function setUpDoubleClicks() {
  let first: Element | null = null;
  let isStep = false;
  let pickedAt = Number.NEGATIVE_INFINITY;
  let pickedBy: MouseEvent | undefined;
  let isAfterPick = false;
  /** Once the list has closed, the page hears first where the pointer is. */
  const follow = (event: MouseEvent) => {
    pickedBy = event;
  };
  addEventListener(
    'change',
    ({ target, timeStamp, isTrusted }) => {
      if (!isTrusted || !(target as Element).matches(PICKERS)) return;
      pickedAt = timeStamp;
      pickedBy = undefined;
      addEventListener('mousemove', follow, { capture: true, once: true });
    },
    true,
  );
  addEventListener(
    'mousedown',
    event => {
      const { screenX, screenY } = pickedBy ?? event;
      const isThere = Math.hypot(event.screenX - screenX, event.screenY - screenY) < SAME_PLACE;
      isAfterPick = isThere && event.timeStamp - pickedAt < DOUBLE_CLICK_MS;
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
  setUpDoubleEnter();
}

const SAME_PRESS_MS = 600;

/**
 * Enter is pressed twice, too: when the first one has ended a dialog, the second would open it anew, and when it has led into a
 * text, send the half sentence that was left there, or write an empty line. And a button may have become the next one, or a
 * question that nobody has read yet have taken the focus.
 */
function setUpDoubleEnter() {
  let first: Element | null = null;
  let look = '';
  let wasInText = false;
  let layer: Element | null = null;
  let pressedAt = Number.NEGATIVE_INFINITY;
  addEventListener(
    'keydown',
    event => {
      const target = event.target as Element;
      const isSamePress = event.repeat || event.timeStamp - pressedAt < SAME_PRESS_MS;
      pressedAt = Number.NEGATIVE_INFINITY;
      if (event.key !== 'Enter' || event.isComposing) return;
      // In a field it sends what was written there since.
      const isBack = !!layer && !layer.isConnected && openers.get(layer) === target && !!controlAt(target);
      // From one text to the next, as between a letter's paragraphs, it's a key like others; only messages would be sent.
      const isLed = target !== first && target.matches(wasInText ? 'textarea' : ':read-write');
      const isButton = !!controlAt(target) && !target.closest(STEPS);
      const isNext = target === first && isButton && target.outerHTML !== look;
      const question = target.closest('[role="alertdialog"]');
      const isAsked = !!question && !question.contains(first);
      if (isSamePress && (isBack || isLed || isNext || isAsked)) return ignore(event);
      first = target;
      look = isButton ? target.outerHTML : '';
      wasInText = target.matches(':read-write'); // it may be gone by the next one
      layer = target.closest('.veil');
      pressedAt = event.timeStamp;
    },
    true,
  );
  // What was pasted or spoken since is meant, too.
  const forget = () => {
    pressedAt = Number.NEGATIVE_INFINITY;
  };
  addEventListener('input', forget, true);
}

function ignore(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
