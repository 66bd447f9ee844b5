import { controlAt, ignore, STEPS } from './double-clicks.ts';
import { openers } from './layers.ts';

const SAME_PRESS_MS = 600;

/** Where Enter was pressed, as it was then. */
interface Place {
  element: Element;
  /** Of a button only. */
  look: string;
  isText: boolean;
  layer: Element | null;
}

/**
 * Enter is pressed twice, too, or held. So the second press does nothing to what the first one has led to. What was typed,
 * pasted, spoken or clicked in between makes it one that is meant.
 */
export function setUpDoubleEnter() {
  let first: Partial<Place> = {};
  let pressedAt = Number.NEGATIVE_INFINITY;
  const forget = () => {
    pressedAt = Number.NEGATIVE_INFINITY;
  };
  for (const type of ['input', 'pointerdown']) addEventListener(type, forget, true);
  addEventListener(
    'keydown',
    event => {
      const isSamePress = event.repeat || event.timeStamp - pressedAt < SAME_PRESS_MS;
      forget();
      if (event.key !== 'Enter' || event.isComposing) return;
      const element = event.target as Element;
      if (isSamePress && hasLedTo(element, first)) return ignore(event);
      const look = isButton(element) ? element.outerHTML : '';
      first = { element, look, isText: element.matches(':read-write'), layer: element.closest('.veil') };
      pressedAt = event.timeStamp;
    },
    true,
  );
}

const isButton = (element: Element) => !!controlAt(element) && !element.closest(STEPS);

function hasLedTo(now: Element, { element, look, isText, layer }: Partial<Place>): boolean {
  // The button has become the next one.
  if (now === element) return isButton(now) && now.outerHTML !== look;
  // It would open the dialog anew that has just ended. A field sends what was written there since.
  if (layer && !layer.isConnected && openers.get(layer) === now && controlAt(now)) return true;
  // It would send the half sentence that was left there, or write an empty line. From one text to the next, as between a
  // letter's paragraphs, it's a key like others; only messages would be sent.
  if (now.matches(':read-write')) return !isText || now.matches('textarea');
  // Nobody has read the dialog or the menu yet.
  const unread = now.closest('[role$="dialog"], .menu');
  return !!unread && !unread.contains(element ?? null);
}
