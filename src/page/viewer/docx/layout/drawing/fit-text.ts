/** On text boxes that stay as they are, however long their text is. */
export const FIXED_BOX = 'dx-fixed-box';

const SMALLEST = 0.5;
/** Each halves what the size may still be wrong by. */
const STEPS = 5;

/** Makes letters smaller where a text is too long for its box: it would cover what stands below. */
export function fitTexts(root: ParentNode) {
  const long = [...root.querySelectorAll<HTMLElement>(`.${FIXED_BOX}`)]
    .filter(box => !isWithin(box))
    .map(box => ({ box, fitting: SMALLEST, tooLarge: 1 }));
  const middle = ({ fitting, tooLarge }: { fitting: number; tooLarge: number }) => (fitting + tooLarge) / 2;
  for (let step = 0; step < STEPS && long.length; step++) {
    for (const text of long) text.box.style.zoom = String(middle(text));
    const within = long.map(({ box }) => isWithin(box));
    for (const [i, text] of long.entries()) text[within[i] ? 'fitting' : 'tooLarge'] = middle(text);
  }
  for (const { box, fitting } of long) box.style.zoom = String(fitting);
}

/** Empty lines at the end, and the distance that the box keeps below its text, may lie outside. */
function isWithin(box: HTMLElement): boolean {
  const lines = [...box.children] as HTMLElement[];
  const last = lines.findLast(line => line.textContent.trim() || line.querySelector('img, svg'));
  if (!last) return true;
  const room = box.clientHeight - Number.parseFloat(getComputedStyle(box).paddingTop);
  return last.offsetTop + last.offsetHeight - lines[0]!.offsetTop <= room;
}
