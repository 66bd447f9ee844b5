import type { Html } from './html.ts';
import { closePopup } from './menu.ts';
import { closeNewest } from './newest.ts';
import { render } from './render.ts';
import { isWritten } from './typed.ts';

export interface LayerOptions {
  id?: string;
  /** 0, unless somebody else waits for the answer: more urgent layers stay above whatever is opened later. */
  urgency?: number;
  /** Comes by itself, as urgent ones do: whoever is typing goes on in their text. */
  unasked?: boolean;
  /** Escape closes the layer, unless this is false. */
  escape?: boolean;
  /** A click beside the content closes the layer. Not for those in which something is typed. */
  clickOutside?: boolean;
  /** While this answers false, neither a key nor a click beside the content closes it. */
  mayLeave?: () => boolean | Promise<boolean>;
  /** Runs once, however the layer was closed. */
  closed?: () => void;
}

export interface Layer {
  /** Holds the content; listen here, it outlives redraws. */
  element: HTMLElement;
  close: () => void;
  /** Closes it as Escape does, if it may be left. */
  leave: () => Promise<void>;
}

/** What had the focus when a layer was opened, and gets it back. */
export const openers = new WeakMap<Element, Element | null>();

const open: { veil: HTMLElement; urgency: number; keys: (event: KeyboardEvent) => void }[] = [];

/**
 * A button that has done its work may be gone, and the focus with it; it's in the bar of a call, which stands above all
 * layers; or somebody writes on below what came by itself. The keys are still for the topmost one.
 */
function strayKeys(event: KeyboardEvent) {
  const top = open.at(-1);
  const { target } = event;
  const isElsewhere = target instanceof Element && target.isConnected && !target.closest('.menu');
  if (isElsewhere && !top?.veil.contains(target)) top?.keys(event);
}

/** Only the topmost layer is seen and reached; the one below comes back, as it was, when that closes. */
function arrange() {
  open.sort((a, b) => a.urgency - b.urgency);
  const top = open.at(-1);
  for (const { veil } of open) veil.inert = veil !== top?.veil;
  document.getElementById('app')!.inert = !!top;
}

/**
 * Whether the user has gone on to something else. Whoever looks something up in another window, or answers what lies over
 * this one, goes on here.
 */
export const isLeft = (field: HTMLElement): boolean =>
  field !== document.activeElement && !field.closest('[inert]');

/** The window, and what lies over it. */
const PLACES = '#app, #overlays > *';
/** As long as somebody with two fingers looks for a key. */
const PAUSE_MS = 2000;
/** Until then, nobody has read what came by itself: what they press is for what stood there. */
export const UNREAD_MS = 600;

/**
 * Whoever is typing when a layer comes by itself goes on in their text, where the letters are seen. Answers whether a key
 * was for that. The layer gets the keys again once it's quiet.
 */
function letWriteOn(veil: HTMLElement) {
  const takeBack = () => {
    if (!veil.isConnected) return; // somebody may write on below another one by now
    arrange();
    if (!veil.inert) focusFirst(veil);
  };
  let quiet: ReturnType<typeof setTimeout> | undefined;
  const before = openers.get(veil);
  const place = before?.matches(':read-write') ? before.closest<HTMLElement>(PLACES) : null;
  // The text may go on in another field, such as the next paragraph.
  place?.addEventListener('focusin', function follow({ target }) {
    if (veil.isConnected) openers.set(veil, target as Element);
    else place.removeEventListener('focusin', follow);
  });
  // Whoever answers with the mouse hasn't left their text: what is half written there doesn't count yet.
  veil.addEventListener('pointerdown', arrange);
  const goOn = (ms: number) => {
    if (!place) return false;
    place.inert = false;
    clearTimeout(quiet);
    quiet = setTimeout(takeBack, ms);
    return true;
  };
  const isForText = (event: KeyboardEvent): boolean => {
    const { key } = event;
    const target = event.target as HTMLElement;
    const field = openers.get(veil) as HTMLElement;
    const isThere = !!place?.contains(target);
    if (!place || !(isThere || field.isConnected)) return false;
    // From a message Tab leads to the answers, in a form to its next field.
    const isLeaving = isThere && key === 'Tab' && place.id === 'app';
    if (isLeaving) takeBack();
    // Nobody writes on a button, but the space bar presses it.
    const isOwn = isThere ? !isLeaving : isWritten(event) && !(key === ' ' && target.closest('button'));
    if (!isOwn) return false;
    goOn(PAUSE_MS);
    if (!isThere) field.focus({ preventScroll: true }); // in time for the letter
    return true;
  };
  return { goOn, isForText };
}

/** Lays content over the window, keeps the focus inside it and gives the focus back at the end. */
export function openLayer(content: Html, options: LayerOptions): Layer {
  closePopup(); // which gives the focus back to where it belongs afterwards
  const veil = document.createElement('div');
  veil.className = 'veil';
  if (options.id) veil.id = options.id;
  veil.tabIndex = -1; // a click on its texts leaves the focus inside, where the keys are heard
  render(veil, content);
  openers.set(veil, document.activeElement);

  const own = { veil, urgency: options.urgency ?? 0, keys };
  function close() {
    const at = open.indexOf(own);
    if (at < 0) return;
    open.splice(at, 1);
    const hadFocus = document.activeElement === document.body || veil.contains(document.activeElement);
    veil.remove();
    arrange();
    const back = openers.get(veil);
    if (hadFocus && back instanceof HTMLElement) back.focus({ preventScroll: true });
    options.closed?.();
  }

  const writing = options.urgency || options.unasked ? letWriteOn(veil) : undefined;
  const leave = async () => {
    if (options.mayLeave && !(await options.mayLeave())) return;
    // Where each change counts at once, the last one does, too.
    veil.querySelector<HTMLElement>(':focus')?.blur();
    close();
  };
  function keys(event: KeyboardEvent) {
    // The content had its own use for it, or it's for what came over this layer.
    if (event.defaultPrevented || open.at(-1) !== own || writing?.isForText(event)) return;
    if (event.key === 'Tab') keepInside(event);
    if (event.key !== 'Escape' || event.isComposing) return;
    event.stopPropagation();
    if (options.escape !== false && !closeNewest(veil)) void leave();
  }
  veil.addEventListener('keydown', keys);
  document.addEventListener('keydown', strayKeys); // stays one, however often it is added
  // The press must have begun outside too: selecting a text may end there.
  veil.addEventListener('mousedown', event => {
    if (event.target !== veil) return;
    event.preventDefault(); // one beside them, too, and in the field where it was
    if (options.clickOutside) void leave();
  });

  document.getElementById('overlays')!.append(veil);
  open.push(own);
  arrange();
  if (!veil.inert && !(options.urgency && writing?.goOn(UNREAD_MS))) focusFirst(veil);
  return { element: veil, close, leave };
}

/** The field to fill in, else the main button unless it destroys something, else the content itself. */
function focusFirst(veil: HTMLElement) {
  const wanted = [
    '[autofocus]',
    '.dialog-body :is(input:not([type="checkbox"]), textarea, select):not(:disabled)',
    '.dialog-actions > :last-child:not(.danger)',
    '.dialog-actions > :has(+ .danger)',
    '[tabindex="-1"]',
  ];
  for (const selector of wanted) {
    const element = veil.querySelector<HTMLElement>(selector);
    if (element) return element.focus();
  }
}

/** Among what lies over the window. */
function keepInside(event: KeyboardEvent) {
  const reachable = [
    ...document.querySelectorAll<HTMLElement>(
      '#overlays :is(button, input, select, textarea, a[href], [tabindex])',
    ),
  ].filter(
    element =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled') &&
      element.checkVisibility({ visibilityProperty: true }),
  );
  const [first, last] = [reachable[0], reachable.at(-1)];
  const at = document.activeElement as HTMLElement;
  const isBeforeFirst = at === first || !reachable.includes(at);
  const next = event.shiftKey ? isBeforeFirst && last : at === last && first;
  if (!next) return;
  event.preventDefault();
  next.focus();
}
