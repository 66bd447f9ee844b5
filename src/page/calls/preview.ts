import { onDrag } from '../ui/drag.ts';
import { pageZoom } from '../ui/zoom.ts';

const STEP = 24;

/** Lets the own picture be moved out of the way. The style sheet keeps it inside the stage, also when that gets smaller. */
export function setUpPreview(preview: HTMLElement) {
  const moveTo = (x: number, y: number) => preview.setAttribute('style', `--x: ${x}px; --y: ${y}px`);

  onDrag(preview, event => {
    event.preventDefault();
    const zoom = pageZoom();
    const x = preview.offsetLeft - event.clientX / zoom;
    const y = preview.offsetTop - event.clientY / zoom;
    return now => moveTo(x + now.clientX / zoom, y + now.clientY / zoom);
  });
  preview.addEventListener('keydown', event => {
    const step = { ArrowLeft: [-STEP, 0], ArrowRight: [STEP, 0], ArrowUp: [0, -STEP], ArrowDown: [0, STEP] }[
      event.key
    ];
    if (!step) return;
    event.preventDefault();
    moveTo(preview.offsetLeft + step[0]!, preview.offsetTop + step[1]!);
  });
}
