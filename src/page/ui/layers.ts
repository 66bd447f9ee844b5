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

interface Opened {
  veil: HTMLElement;
  urgency: number;
  keys: (event: KeyboardEvent) => void;
  /** Where somebody writes on below it: every key there is theirs. */
  text: HTMLElement | null;
}
const open: Opened[] = [];

/**
 * A button that has done its work may be gone, and the focus with it; or it's in the bar of a call, which stands above all
 * layers. The keys are still for the topmost one.
 */
function strayKeys(event: KeyboardEvent) {
  const top = open.at(-1);
  const { target } = event;
  const isElsewhere = target instanceof Element && target.isConnected && !target.closest('.menu');
  if (isElsewhere && !top?.veil.contains(target) && !top?.text?.contains(target)) top?.keys(event);
}

/** Only the topmost layer is seen and reached; the one below comes back, as it was, when that closes. */
function arrange() {
  open.sort((a, b) => a.urgency - b.urgency);
  const top = open.at(-1);
  for (const place of [document.getElementById('app')!, ...open.map(({ veil }) => veil)])
    place.inert = !!top && place !== top.veil && place !== top.text;
}

/**
 * Whether the user has gone on to something else. Whoever looks something up in another window, or answers what lies over
 * this one, goes on here.
 */
export const isLeft = (field: HTMLElement): boolean =>
  field !== document.activeElement && !field.closest('[inert]');

/** Where somebody writes, or chooses by letters. */
const TEXT = ':read-write, select';

/**
 * The window, or what lies over it, if somebody was writing there when a layer came by itself. Whoever looks at the keys or
 * at the paper beside them goes on there for as long as they like, and loses neither a letter nor an Enter.
 */
function textBelow(veil: HTMLElement): HTMLElement | null {
  const field = openers.get(veil);
  return field?.matches(TEXT) ? field.closest<HTMLElement>('#app, #overlays > *') : null;
}

/** To what came over the text. Whatever is half written there stays so. */
function leaveText(top: Opened) {
  top.text = null;
  arrange();
  focusFirst(top.veil);
}

let lastKey = '';

/** Escape leads there from everywhere, and undoes nothing in the text. Many texts have a use of their own for Tab. */
function leaveByEscape(event: KeyboardEvent) {
  lastKey = event.key;
  const top = open.at(-1);
  if (event.key !== 'Escape' || event.isComposing || !top?.text?.contains(event.target as Element)) return;
  event.stopPropagation();
  leaveText(top);
}

function followText({ target }: FocusEvent) {
  const top = open.at(-1);
  const element = target as Element;
  if (!top?.text?.contains(element)) return;
  if (element.matches(TEXT)) openers.set(top.veil, element); // such as the next paragraph
  // Other keys lead to what was searched for, and the next Enter is for that.
  if (lastKey !== 'Tab' || top.text.id !== 'app' || !element.matches('button')) return;
  // Behind a message Tab finds the answers. In a form they come after its own buttons.
  leaveText(top);
  top.veil.querySelector('button')?.focus();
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

  const own: Opened = { veil, urgency: options.urgency ?? 0, keys, text: null };
  function close() {
    const at = open.indexOf(own);
    if (at < 0) return;
    open.splice(at, 1);
    const hadFocus = document.activeElement === document.body || veil.contains(document.activeElement);
    const back = openers.get(veil)!;
    veil.remove();
    for (const other of open) {
      if (other.text !== veil && !veil.contains(openers.get(other.veil)!)) continue;
      openers.set(other.veil, back);
      if (other.text) other.text = textBelow(other.veil);
    }
    arrange();
    if (hadFocus && back instanceof HTMLElement) back.focus({ preventScroll: true });
    const top = open.at(-1);
    if (top && document.activeElement!.matches('body, [inert] *')) focusFirst(top.veil); // which came meanwhile
    options.closed?.();
  }

  const leave = async () => {
    if (options.mayLeave && !(await options.mayLeave())) return;
    // Where each change counts at once, the last one does, too.
    veil.querySelector<HTMLElement>(':focus')?.blur();
    close();
  };
  function keys(event: KeyboardEvent) {
    // The content had its own use for it, or it's for what came over this layer.
    if (event.defaultPrevented || open.at(-1) !== own) return;
    // Nobody writes on a button, but the space bar presses it.
    const isForText = isWritten(event) && !(event.key === ' ' && (event.target as Element).closest('button'));
    if (isForText && (options.urgency || options.unasked)) {
      own.text = textBelow(veil);
      arrange();
      if (own.text) (openers.get(veil) as HTMLElement).focus({ preventScroll: true }); // in time for the letter
    }
    if (event.key === 'Tab') keepInside(event);
    if (event.key !== 'Escape' || event.isComposing) return;
    event.stopPropagation();
    if (options.escape !== false && !closeNewest(veil)) void leave();
  }
  veil.addEventListener('keydown', keys);
  // Each stays one, however often it is added.
  document.addEventListener('keydown', strayKeys);
  document.addEventListener('keydown', leaveByEscape, true);
  document.addEventListener('focusin', followText);
  // The press must have begun outside too: selecting a text may end there.
  veil.addEventListener('mousedown', event => {
    const { target } = event;
    // One beside them, too, and in the field where it was. Whoever answers with the mouse goes on writing there.
    if (target === veil || (own.text && (target as Element).closest('button'))) event.preventDefault();
    if (target === veil && options.clickOutside) void leave();
  });

  document.getElementById('overlays')!.append(veil);
  if (options.urgency) own.text = textBelow(veil);
  open.push(own);
  arrange();
  if (!veil.inert && !own.text) focusFirst(veil);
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
