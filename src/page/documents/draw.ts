/** Draws the parts of the screen while it is seen, and leaves the keyboard there. */
import { takeRests } from '../../shared/rests.ts';
import { modeChanged } from '../shell/modes.ts';
import { state } from '../state.ts';
import { everyFrame } from '../ui/on.ts';
import { passFocusOn } from '../ui/rows.ts';
import type { signal } from '../ui/signal.ts';

export const isShown = (): boolean => state.railMode === 'files';

const find = (selector: string) => document.querySelector<HTMLElement>(selector);
/** Whatever closes or has done its work around the open document leaves the keyboard to that; elsewhere the list gets it. */
export const keepKeyboard = (redraw: () => void) =>
  passFocusOn('#filesView > *, #filesSelection, #filesNone', redraw, around => {
    const document = around.matches('#filesView > *') ? find('#filesBody .fv-root') : null;
    return document?.checkVisibility() ? document : find('#filesList');
  });

const due = new Set<() => void>();
async function drawDue() {
  const rest = takeRests();
  for (const draw of due) {
    due.delete(draw);
    if (isShown()) keepKeyboard(draw);
    if (rest.isDue()) await rest();
  }
}
const drawSoon = everyFrame(() => void drawDue());

/**
 * Draws a part of the screen in the next frame after any of the changes, however many there were until then. While
 * another screen is shown nothing is drawn; coming back draws everything.
 */
export function drawWith(draw: () => void, ...changes: Pick<ReturnType<typeof signal<any>>, 'on'>[]) {
  for (const change of [modeChanged, ...changes])
    change.on(() => {
      due.add(draw);
      drawSoon();
    });
}
