/** Documents are dragged from the library to a chat, and from a chat into the library. */
import { messageById } from '../../chat/log.ts';
import { setRail } from '../../shell/modes.ts';
import { activeChat, state } from '../../state.ts';
import { fmtCount } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { closePopup } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { append, render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { pageZoom } from '../../ui/zoom.ts';
import { keepReceived } from '../keep.ts';
import { library } from '../library.ts';
import { meant } from '../list/cursor.ts';
import { canSend, sendFiles, sendToChat } from '../send.ts';
import { beginDrag, type DragKind, dragKind, endDrag, isDragLost, peekDrag, takeDrag } from './dragged.ts';
import { type DropTarget, dropTargetOf, GOALS } from './targets.ts';
import './drag.css';

export function setUpDragging() {
  append(document.getElementById('toasts')!, html`<div class="drop-hint" id="dropHint" hidden></div>`);
  on(document.getElementById('filesList')!, 'dragstart', { '.file-row': dragRow });
  on(document.getElementById('messages')!, 'dragstart', { '.file-card[draggable]': dragCard });
  // Before the page's handlers for files of the desktop, which take a drop anywhere.
  document.addEventListener('dragenter', onDragOver, true);
  document.addEventListener('dragover', onDragOver, true);
  document.addEventListener('dragleave', event => !event.relatedTarget && dragKind(event) && leave(), true);
  document.addEventListener('drop', onDrop, true);
  document.addEventListener('dragend', endDropSession, true);
  document.addEventListener('pointermove', () => isDragLost() && endDropSession());
}

function dragRow(row: HTMLElement, event: DragEvent) {
  const file = library.files.get(row.dataset.key!);
  if (!file || !canSend || !event.dataTransfer) return event.preventDefault();
  closePopup();
  const files = meant(file);
  beginDrag(event, { kind: 'library', files });
  const image = document.createElement('div');
  image.className = 'drag-image ellipsis';
  render(image, html`${files.length > 1 ? t('fm.drag.nFiles', { n: fmtCount(files.length) }) : file.name}`);
  document.getElementById('overlays')!.append(image);
  event.dataTransfer.setDragImage(image, 12, 12);
  setTimeout(() => image.remove());
}

function dragCard(card: HTMLElement, event: DragEvent) {
  const messageId = card.closest<HTMLElement>('.msg-row')!.dataset.id!;
  if (!messageById(activeChat(), messageId) || !event.dataTransfer) return event.preventDefault();
  beginDrag(event, { kind: 'message', messageId });
}

function onDragOver(event: DragEvent) {
  const kind = dragKind(event);
  if (!kind || !peekDrag()) return;
  const target = dropTargetOf(event.target, kind);
  mark(target);
  hint(event.target, kind);
  spring(target);
  event.stopPropagation();
  if (!target) return; // refused, and the pointer shows it
  event.preventDefault();
  event.dataTransfer!.dropEffect = 'copy';
}

async function onDrop(event: DragEvent) {
  const kind = dragKind(event);
  if (!kind) return;
  const target = dropTargetOf(event.target, kind);
  const dropped = takeDrag(event);
  endDropSession();
  if (!target) return;
  event.preventDefault();
  event.stopPropagation();
  if (dropped?.kind === 'message') await keepReceived(dropped.messageId);
  else if (dropped && target.chat) await sendToChat(target.chat, dropped.files);
  else if (dropped) await sendFiles(dropped.files);
}

function endDropSession() {
  leave();
  endDrag();
}

/** Nothing is over the window any more; the drag may come back. */
function leave() {
  mark(null);
  spring(null);
  document.getElementById('dropHint')!.hidden = true;
}

function mark(target: DropTarget | null) {
  for (const element of document.querySelectorAll('.drop-target'))
    if (element !== target?.element) element.classList.remove('drop-target');
  target?.element.classList.add('drop-target');
}

const SPRING_MS = 800;
let held: { mode: DropTarget['mode']; timer: ReturnType<typeof setTimeout> } | null = null;

/** Library and chat list stand in the same column: the window changes to a mode whose button something is held on. */
function spring(target: DropTarget | null) {
  const mode = target?.mode;
  if (mode === held?.mode) return;
  clearTimeout(held?.timer);
  held = mode ? { mode, timer: setTimeout(() => state.railMode !== mode && setRail(mode), SPRING_MS) } : null;
}

const HINTS = {
  library: { there: 'fm.drag.hintList', before: 'fm.drag.hintRail' },
  message: { there: 'fm.drag.hintFiles', before: 'fm.drag.hintRailFiles' },
} as const;

/** Over the rail a text beside the right button says what to do next. */
function hint(at: EventTarget | null, kind: DragKind) {
  const element = document.getElementById('dropHint')!;
  element.hidden = !(at instanceof Element && at.closest('#rail'));
  if (element.hidden) return;
  const { button, mode } = GOALS[kind];
  const { right, top } = document.getElementById(button)!.getBoundingClientRect();
  render(element, html`${t(HINTS[kind][state.railMode === mode ? 'there' : 'before'])}`);
  element.style.left = `${Math.round(right / pageZoom()) + 10}px`;
  element.style.top = `${Math.round(top / pageZoom())}px`;
}
