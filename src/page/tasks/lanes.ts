/** Cards that are dragged from one lane of a board to another. */
import { on } from '../ui/on.ts';
import { pageZoom } from '../ui/zoom.ts';
import './lanes.css';

/**
 * Lanes that take cards have `data-lane`, and each card its task as `data-key`. The type says which board a card comes
 * from: no other takes it.
 */
export function setUpLanes(
  board: HTMLElement,
  type: string,
  dropped: (taskId: string, lane: HTMLElement) => unknown,
) {
  const markLane = (over: HTMLElement | null) => {
    for (const lane of board.querySelectorAll('[data-lane]'))
      lane.classList.toggle('drop-target', lane === over);
  };
  on(board, 'dragstart', { '.task-card': (card, event) => drag(card, event, type) });
  on(board, 'dragover', {
    '[data-lane]': (lane, event) => {
      if (!event.dataTransfer?.types.includes(type)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
      markLane(lane);
    },
  });
  board.addEventListener('dragleave', event => {
    if (!board.contains(event.relatedTarget as Node)) markLane(null);
  });
  on(board, 'drop', {
    '[data-lane]': (lane, event) => {
      const taskId = event.dataTransfer?.getData(type);
      if (!taskId) return;
      event.preventDefault();
      dropped(taskId, lane);
    },
  });
  board.addEventListener('dragend', () => {
    markLane(null);
    for (const card of board.querySelectorAll('.dragged')) card.classList.remove('dragged');
  });
}

/** The card is carried a little aslant, and leaves its place open. */
function drag(card: HTMLElement, event: DragEvent, type: string) {
  if (!event.dataTransfer) return;
  event.dataTransfer.setData(type, card.dataset.key!);
  event.dataTransfer.effectAllowed = 'move';
  const { left, top, width } = card.getBoundingClientRect();
  const image = document.createElement('div');
  image.className = 'task-carried';
  image.style.width = `${width / pageZoom()}px`;
  image.append(card.cloneNode(true));
  document.getElementById('overlays')!.append(image);
  event.dataTransfer.setDragImage(image, event.clientX - left + 12, event.clientY - top + 12);
  // The browser takes its picture of both after this event.
  setTimeout(() => {
    image.remove();
    card.classList.add('dragged');
  });
}
