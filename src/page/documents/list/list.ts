/** The documents, of which only the rows in view are in the page, however many there are. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import type { Html } from '../../ui/html.ts';
import { drawInView, scrollTo } from '../../ui/long-list.ts';
import { on, whenQuiet } from '../../ui/on.ts';
import { keepStill } from '../aim.ts';
import { drawWith, isShown, keepKeyboard, library } from '../library.ts';
import { selected, selectedFiles, selectionChanged } from '../listing.ts';
import { toggleStar } from '../mark-actions.ts';
import { marksChanged } from '../marks.ts';
import { opened, openedChanged } from '../opened.ts';
import { openFile } from '../pane/pane.ts';
import { sendFiles } from '../send.ts';
import { trashFiles } from '../trash.ts';
import { arranged, arrangedChanged, isOutdated, letMove } from './arrange.ts';
import { fileRow, headRow } from './file-row.ts';
import { openFileMenu } from './menus.ts';
import { FILE_HEIGHT, indexAfter, type Layout, scrollAfter, topOf } from './sections.ts';
import './list.css';

/** Indexes of the listed files; -1 for none. The anchor is where a range begins, the pointer's row has more buttons. */
const at = { cursor: -1, anchor: -1, pointer: -1 };
/** The document that was opened last: once it is listed, the cursor goes there. */
let sought: string | null = null;

const listElement = () => document.getElementById('filesList')!;
const filesNow = () => arranged.layout.files;
/** A listed document as it is by now. */
function fileNow(index: number): FmFile | undefined {
  const listed = filesNow()[index];
  return listed && (library.files.get(listed.id) ?? listed);
}

/** Where the document of a row is now, or −1: the list may have changed since the row was drawn. */
function fileAt({ dataset: { file, key } }: HTMLElement): number {
  const index = Number(file);
  return filesNow()[index]?.id === key ? index : filesNow().findIndex(({ id }) => id === key);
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
      const row = file && document.getElementById(`file-${file.id}`);
      if (!row || event.button === 2) return;
      event.preventDefault();
      openFileMenu(meant(file), row); // the menu key means the cursor
    },
  });

  keepStill(element);
  let before = arranged.layout;
  arrangedChanged.on(({ toTop, isScanned }) => {
    const now = arranged.layout;
    const isSeen = isInView(before, at.cursor);
    const place = toTop ? 0 : scrollAfter(before, now, element.scrollTop);
    element.style.setProperty('--height', `${now.height}px`);
    element.scrollTop = place;
    for (const what of ['cursor', 'anchor', 'pointer'] as const) {
      const index = indexAfter(before, now, at[what]);
      // What comes after a document that is gone takes its place; in another list nobody has been anywhere yet.
      if (toTop) at[what] = -1;
      else at[what] = index < 0 ? Math.min(at[what], now.files.length - 1) : index;
    }
    before = now;
    if (isScanned && isSeen && at.cursor >= 0) scrollToRow(at.cursor); // thousands may have come before it
    if (isShown()) keepKeyboard(drawRows); // in the same frame as the list is scrolled
    seek();
    if (isOutdated()) return;
    if (toTop) sought = null;
    for (const step of early.splice(0)) moveCursor(step);
    begin();
  });
  openedChanged.on(() => {
    next = null;
    sought = opened.file?.id ?? null;
    if (!isOutdated()) seek(); // else once the list is there, which begins at its top
  });
  drawWith(drawRows, selectionChanged, marksChanged, openedChanged);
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

function seek() {
  if (!sought) return;
  const index = filesNow().findIndex(({ id }) => id === sought);
  if (index < 0) return;
  sought = null;
  setCursor(index);
}

/** The chosen documents when this is one of several, else this one alone. */
export const meant = (file: FmFile): FmFile[] =>
  selected.size > 1 && selected.has(file.id) ? selectedFiles() : [file];

function press(row: HTMLElement, event: MouseEvent) {
  const index = fileAt(row);
  listElement().focus({ preventScroll: true });
  if (index < 0) return;
  const before = fileNow(at.cursor);
  setCursor(index);
  const isCheck = event.target instanceof Element && event.target.matches('.check');
  const isAdding = event.ctrlKey || event.metaKey;
  if (isAdding && !isCheck && !event.shiftKey) takeOpen(before, index);
  if (isCheck || isAdding || event.shiftKey) return choose(index, event.shiftKey);
  at.anchor = index;
  void open();
}

/** Who adds a document to the one that they have just clicked means both, as in every file manager. */
function takeOpen(before: FmFile | undefined, next: number) {
  const isOpen = before && before.id === opened.file?.id; // one from another list may be far out of sight
  if (isOpen && before.id !== filesNow()[next]!.id && !selected.size) selected.add(before.id);
}

/** The last press took a tick away: the others are meant now, and not the one that was left out. */
let isLeftOut = false;
export const hasLeftOut = () => isLeftOut;

/** Chooses a document or leaves it out; a range only adds. */
export function choose(index: number, isRange: boolean) {
  const files = filesNow();
  if (isRange && at.anchor >= 0) {
    const [from, to] = [at.anchor, index].sort((a, b) => a - b) as [number, number];
    for (const { id } of files.slice(from, to + 1)) selected.add(id);
  } else {
    const { id } = files[index]!;
    isLeftOut = selected.delete(id);
    if (!isLeftOut) selected.add(id);
    at.anchor = index;
  }
  selectionChanged();
}

/** −1 also while another list is on its way, where the keyboard hasn't been yet. */
export const cursorIndex = () => (isOutdated() ? -1 : at.cursor);

/** The keyboard comes to a list in which it hasn't been: it begins at the open document, or else at the first. */
function begin() {
  const files = filesNow();
  if (at.cursor >= 0 || !files.length || !listElement().matches(':focus-visible')) return;
  const open = files.findIndex(({ id }) => id === opened.file?.id);
  setCursor(Math.max(0, open));
}

function setCursor(index: number) {
  isLeftOut = false;
  at.cursor = index;
  scrollToRow(index);
  drawRows();
}

function scrollToRow(index: number) {
  const top = topOf(arranged.layout, index);
  scrollTo(listElement(), top, top + FILE_HEIGHT);
}

const OPEN_MS = 140;
const openSoon = whenQuiet(open, OPEN_MS);
/** It opens in a moment: when the key is let go, and the document before it saved. */
let next: FmFile | null = null;

/** Steps in a list that was still to come: who types a word and presses an arrow means what is found. */
const early: number[] = [];

/** So many rows up or down. A held key opens only the document at which it's let go. */
export function moveCursor(step: number) {
  if (isOutdated()) {
    early.push(step);
    return;
  }
  const last = filesNow().length - 1;
  if (last < 0) return;
  const wanted = at.cursor < 0 && step === -1 ? last : at.cursor + step;
  setCursor(Math.max(0, Math.min(last, wanted)));
  next = fileNow(at.cursor)!;
  openSoon();
}

/** For Enter in the search: the document at the cursor, or else the first one that is found. */
export function openFound() {
  if (early.length) return; // the step opens it
  if (cursorIndex() < 0) moveCursor(1);
  else void open();
}

/** In the list the document at the cursor, and elsewhere the one that opens in a moment, or else is open. */
export function fileAtHand(isInList: boolean): FmFile | null {
  if (early.length) return null; // nobody knows yet
  return (isInList && fileNow(at.cursor)) || next || opened.file;
}

/** Opens the document at the cursor now. */
export async function open() {
  stopOpening();
  const file = fileNow(at.cursor);
  if (!file) return;
  next = file;
  await openFile(file);
  if (next === file) next = null;
}
export function stopOpening() {
  openSoon.stop();
  next = null;
}

function drawRows() {
  const element = listElement();
  const { files, sections } = arranged.layout;
  const rowAt = (index: number, top: number): [string, Html] => {
    const file = fileNow(index)!;
    const [isCursor, isPointed] = [index === at.cursor, index === at.pointer];
    return [file.id, fileRow(file, { index, top, isCursor, isPointed })];
  };
  const drawn = drawInView(element, sections, FILE_HEIGHT, rowAt, headRow);
  const cursor = files[at.cursor];
  element.setAttribute('aria-activedescendant', cursor && drawn.has(cursor.id) ? `file-${cursor.id}` : '');
}
