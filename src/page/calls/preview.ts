import { pageZoom } from '../ui/zoom.ts';

const STEP = 24;

/** Lets the own picture be moved out of the way. The style sheet keeps it inside the stage, also when that gets smaller. */
export function setUpPreview(preview: HTMLElement) {
  const moveTo = (x: number, y: number) => preview.setAttribute('style', `--x: ${x}px; --y: ${y}px`);

  preview.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    event.preventDefault();
    const zoom = pageZoom();
    const x = preview.offsetLeft - event.clientX / zoom;
    const y = preview.offsetTop - event.clientY / zoom;
    const move = (now: PointerEvent) => moveTo(x + now.clientX / zoom, y + now.clientY / zoom);
    const end = () => {
      preview.removeEventListener('pointermove', move);
      preview.classList.remove('dragging');
    };
    preview.setPointerCapture(event.pointerId);
    preview.classList.add('dragging');
    preview.addEventListener('pointermove', move);
    preview.addEventListener('lostpointercapture', end, { once: true });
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
