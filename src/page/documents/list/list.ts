/** The documents, of which only the rows in view are in the page, however many there are. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import type { Html } from '../../ui/html.ts';
import { drawInView, scrollTo } from '../../ui/long-list.ts';
import { on } from '../../ui/on.ts';
import { keepStill } from '../aim.ts';
import { drawWith, isShown, keepKeyboard } from '../draw.ts';
import { selected, selectionChanged } from '../listing.ts';
import { toggleStar } from '../mark-actions.ts';
import { marksChanged } from '../marks.ts';
import { opened, openedChanged } from '../opened.ts';
import { sendFiles } from '../send.ts';
import { trashFiles } from '../trash.ts';
import { arranged, arrangedChanged, letMove } from './arrange.ts';
import {
  at,
  begin,
  catchUp,
  choose,
  cursorMoved,
  fileNow,
  followOpened,
  meant,
  moveAlong,
  open,
  setCursor,
} from './cursor.ts';
import { fileRow, headRow } from './file-row.ts';
import { openFileMenu } from './menus.ts';
import { FILE_HEIGHT, type Layout, scrollAfter, topOf } from './sections.ts';
import './list.css';

const listElement = () => document.getElementById('filesList')!;

/** Where the document of a row is now, or −1: the list may have changed since the row was drawn. */
function fileAt({ dataset: { file, key } }: HTMLElement): number {
  const { files } = arranged.layout;
  const index = Number(file);
  return files[index]?.id === key ? index : files.findIndex(({ id }) => id === key);
}

export function setUpList() {
  const element = listElement();
  element.addEventListener('scroll', () => drawRows(), { passive: true });
  new ResizeObserver(() => drawRows()).observe(element);
  element.addEventListener('focus', begin);
  on(element, 'click', {
    '[data-do]': button => {
      const file = fileNow(fileAt(button.closest('.file-row')!));
      const actions = { star: toggleStar, send: sendFiles, trash: trashFiles };
      if (file) void actions[button.dataset.do as keyof typeof actions]([file]);
    },
    '.file-row': (row, event) => press(row, event),
  });
  on(element, 'pointerover', { '*': target => point(target.closest<HTMLElement>('.file-row')) });
  element.addEventListener('pointerleave', () => {
    point(null);
    letMove();
  });
  on(element, 'contextmenu', {
    '.file-row': (row, event) => {
      event.preventDefault();
      const index = fileAt(row);
      if (index < 0) return;
      setCursor(index);
      openFileMenu(meant(fileNow(index)!), event);
    },
    '*': (_, event) => {
      const file = fileNow(at.cursor);
      if (!file || event.button === 2) return;
      event.preventDefault();
      cursorMoved(); // the menu key means the cursor, which may be out of view
      openFileMenu(meant(file), document.getElementById(`file-${file.id}`)!);
    },
  });

  keepStill(element);
  arrangedChanged.on(follow);
  followOpened();
  cursorMoved.on(() => {
    scrollToCursor();
    drawRows();
  });
  drawWith(drawRows, selectionChanged, marksChanged, openedChanged);
}

let shown = arranged.layout;
/** What is read stays where it is, unless this is another list. */
function follow({ toTop, isScanned }: { toTop: boolean; isScanned: boolean }) {
  const element = listElement();
  const [before, now] = [shown, arranged.layout];
  const isSeen = isInView(before, at.cursor);
  const place = toTop ? 0 : scrollAfter(before, now, element.scrollTop);
  shown = now;
  element.style.setProperty('--height', `${now.height}px`);
  element.scrollTop = place;
  moveAlong(before, now, toTop);
  if (isScanned && isSeen && at.cursor >= 0) scrollToCursor(); // thousands may have come before it
  if (isShown()) keepKeyboard(drawRows); // in the same frame as the list is scrolled
  catchUp(toTop);
}

function isInView(layout: Layout, index: number): boolean {
  const { scrollTop, clientHeight } = listElement();
  const y = index < 0 ? -1 : topOf(layout, index) - scrollTop;
  return y >= 0 && y < clientHeight;
}

function point(row: HTMLElement | null) {
  const index = row ? fileAt(row) : -1;
  if (index === at.pointer) return;
  at.pointer = index;
  drawRows();
}

function press(row: HTMLElement, event: MouseEvent) {
  const index = fileAt(row);
  listElement().focus({ preventScroll: true });
  if (index < 0) return;
  const before = fileNow(at.cursor);
  setCursor(index);
  const isCheck = event.target instanceof Element && event.target.matches('.check');
  const isAdding = event.ctrlKey || event.metaKey;
  if (isAdding && !isCheck && !event.shiftKey && before !== fileNow(index)) takeOpen(before);
  if (isCheck || isAdding || event.shiftKey) return choose(index, event.shiftKey);
  at.anchor = index;
  void open();
}

/** Who adds a document to the one that they have just clicked means both, as in every file manager. */
function takeOpen(before: FmFile | undefined) {
  const isOpen = before && before.id === opened.file?.id; // one from another list may be far out of sight
  if (isOpen && !selected.size) selected.add(before.id);
}

function scrollToCursor() {
  const top = topOf(arranged.layout, at.cursor);
  scrollTo(listElement(), top, top + FILE_HEIGHT);
}

function drawRows() {
  const element = listElement();
  const { files, sections } = arranged.layout;
  const rowAt = (index: number, top: number): [string, Html] => {
    const file = fileNow(index)!;
    const isCursor = index === at.cursor;
    // Of several chosen ones nobody means this one alone; the bar at the foot is for them all.
    const isPointed = index === at.pointer && meant(file).length === 1;
    return [file.id, fileRow(file, { index, top, isCursor, isPointed })];
  };
  const drawn = drawInView(element, sections, FILE_HEIGHT, rowAt, headRow);
  const cursor = files[at.cursor];
  element.setAttribute('aria-activedescendant', cursor && drawn.has(cursor.id) ? `file-${cursor.id}` : '');
}
