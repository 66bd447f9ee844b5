/** Where somebody is in the list, which document opens next, and which ones they choose. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { whenQuiet } from '../../ui/on.ts';
import { element } from '../../ui/render.ts';
import { signal } from '../../ui/signal.ts';
import { library } from '../library.ts';
import { selected, selectedFiles, selectionChanged } from '../listing.ts';
import { opened, openedChanged } from '../opened.ts';
import { openFile } from '../pane/pane.ts';
import { arranged, isOutdated } from './arrange.ts';
import { indexAfter, type Layout } from './sections.ts';

/** Indexes of the listed files; -1 for none. The anchor is where a range begins, the pointer's row has more buttons. */
export const at = { cursor: -1, anchor: -1, pointer: -1 };
/** Its row is to be seen now. */
export const cursorMoved = signal();

const filesNow = () => arranged.layout.files;
/** A listed document as it is by now. */
export function fileNow(index: number): FmFile | undefined {
  const listed = filesNow()[index];
  return listed && (library.files.get(listed.id) ?? listed);
}

/** −1 also while another list is on its way, where the keyboard hasn't been yet. */
export const cursorIndex = () => (isOutdated() ? -1 : at.cursor);

export function setCursor(index: number) {
  isLeftOut = false;
  at.cursor = index;
  cursorMoved();
}

// Going through the list, and opening what is there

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

/** In the list the document at the cursor, and elsewhere the one that opens in a moment, or else is open. */
export function fileAtHand(isInList: boolean): FmFile | null {
  if (early.length) return null; // nobody knows yet
  return (isInList && fileNow(at.cursor)) || next || opened.file;
}

// Staying there while the list changes

/** The document that was opened last: once it is listed, the cursor goes there. */
let sought: string | null = null;
export const followOpened = () =>
  openedChanged.on(() => {
    next = null;
    sought = opened.file?.id ?? null;
    if (!isOutdated()) seek(); // else once the list is there, which begins at its top
  });

function seek() {
  const index = sought ? filesNow().findIndex(({ id }) => id === sought) : -1;
  if (index < 0) return;
  sought = null;
  setCursor(index);
}

/** What comes after a document that is gone takes its place; in another list nobody has been anywhere yet. */
export function moveAlong(before: Layout, now: Layout, isOther: boolean) {
  for (const what of ['cursor', 'anchor', 'pointer'] as const) {
    const index = indexAfter(before, now, at[what]);
    if (isOther) at[what] = -1;
    else at[what] = index < 0 ? Math.min(at[what], now.files.length - 1) : index;
  }
}

/** What was meant for this list is done, unless the next one is on its way already. */
export function catchUp(isOther: boolean) {
  seek();
  if (isOutdated()) return;
  if (isOther) sought = null;
  for (const step of early.splice(0)) moveCursor(step);
  begin();
}

/** The keyboard comes to a list in which it hasn't been: it begins at the open document, or else at the first. */
export function begin() {
  const files = filesNow();
  if (at.cursor >= 0 || !files.length || !element('filesList').matches(':focus-visible')) return;
  const open = files.findIndex(({ id }) => id === opened.file?.id);
  setCursor(Math.max(0, open));
}

// Choosing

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

/** The chosen documents when this is one of several, else this one alone. */
export const meant = (file: FmFile): FmFile[] =>
  selected.size > 1 && selected.has(file.id) ? selectedFiles() : [file];
