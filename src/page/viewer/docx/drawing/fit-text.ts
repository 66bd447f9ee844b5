/** On text boxes that stay as they are, however long their text is. */
export const FIXED_BOX = 'dx-fixed-box';

const SMALLEST = 0.5;
/** Smaller letters need fewer lines, too, so the size is found step by step. */
const STEPS = 4;

/** Makes letters smaller where a text is too long for its box: it would cover what stands below. */
export function fitTexts(root: ParentNode) {
  let boxes = [...root.querySelectorAll<HTMLElement>(`.${FIXED_BOX}`)];
  for (let step = 0; step < STEPS && boxes.length; step++) {
    const sizes = boxes.map(box => Number(box.style.zoom || 1) * Math.sqrt(Math.min(1, shareWithRoom(box))));
    boxes = boxes.filter((box, i) => {
      const size = Math.max(SMALLEST, sizes[i]!);
      if (size === Number(box.style.zoom || 1)) return false;
      box.style.zoom = String(size);
      return true;
    });
  }
}

/** Empty lines at the end, and the distance that the box keeps below its text, may lie outside. */
function shareWithRoom(box: HTMLElement): number {
  const lines = [...box.children] as HTMLElement[];
  const last = lines.findLast(line => line.textContent.trim() || line.querySelector('img, svg'));
  if (!last) return 1;
  const room = box.clientHeight - Number.parseFloat(getComputedStyle(box).paddingTop);
  return room / (last.offsetTop + last.offsetHeight - lines[0]!.offsetTop);
}
