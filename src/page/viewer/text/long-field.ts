import { pageZoom } from '../../ui/zoom.ts';
import { createHistory } from './history.ts';
import { cutText, endsLine } from './pieces.ts';
import type { TextField } from './text-field.ts';

/** What stays visible beyond the caret. */
const MARGIN = 20;

type Limits = [start: number, end: number];

/**
 * A text field for texts that the browser's own takes seconds to open: it lays out only the pieces in view. The browser
 * says what a key is about to change; that is done to the text here, and then drawn. Every character that wasn't
 * touched stays what it was, also line ends of old kinds.
 */
export function createLongField(text: string, label: string): TextField {
  const element = document.createElement('div');
  element.className = 'fv-text';
  element.role = 'textbox';
  element.ariaMultiLine = 'true';
  element.ariaLabel = label;
  element.spellcheck = false;
  element.tabIndex = 0;

  const pieces = cutText(text, true);
  element.append(...pieces.map(drawPiece));
  const history = createHistory(
    ({ at, removed, inserted }) => void replace(at, at + removed.length, inserted),
  );

  /** A place in the page, as a piece and the number of its characters before that place. */
  function placeOf(node: Node, offset: number) {
    if (node === element)
      return offset < pieces.length
        ? { index: offset, inner: 0 }
        : { index: offset - 1, inner: pieces.at(-1)!.length };
    let piece = node;
    while (piece.parentNode !== element) piece = piece.parentNode!;
    const before = document.createRange();
    before.setStart(piece, 0);
    before.setEnd(node, offset);
    return { index: [...element.children].indexOf(piece as Element), inner: before.toString().length };
  }
  const length = () => startOf(pieces.length);
  const startOf = (index: number) => pieces.slice(0, index).reduce((sum, piece) => sum + piece.length, 0);
  const offsetOf = (node: Node, offset: number) => {
    const { index, inner } = placeOf(node, offset);
    return startOf(index) + inner;
  };
  const limitsOf = (range: AbstractRange): Limits => [
    offsetOf(range.startContainer, range.startOffset),
    offsetOf(range.endContainer, range.endOffset),
  ];
  /** Everything is selected. The browser would lay out the whole text for that, so it's only drawn so. */
  let isAll = false;
  function selectAll(on: boolean) {
    isAll = on;
    element.classList.toggle('fv-all', on);
  }
  function selected(): Limits {
    if (isAll) return [0, length()];
    const selection = getSelection()!;
    return selection.rangeCount ? limitsOf(selection.getRangeAt(0)) : [0, 0];
  }

  /** Changes the text, draws the pieces that it changes, and puts the caret behind. Answers what stood there. */
  function replace(start: number, end: number, inserted: string): string {
    selectAll(false);
    let first = 0;
    let before = 0;
    while (first < pieces.length - 1 && before + pieces[first]!.length <= start)
      before += pieces[first++]!.length;
    // A line that was cut is put together here, and cut anew.
    if (first && !endsLine(pieces[first - 1]!)) before -= pieces[--first]!.length;
    let last = first;
    let old = pieces[first]!;
    while (before + old.length < end) old += pieces[++last]!;
    const removed = old.slice(start - before, end - before);
    let changed = old.slice(0, start - before) + inserted + old.slice(end - before);
    // Without its line end, a line goes on in the next piece.
    if (changed && endsLine(old) && !endsLine(changed)) changed += pieces[++last]!;
    const fresh = cutText(changed, last === pieces.length - 1);
    const gone = [...element.children].slice(first, last + 1);
    gone[0]!.before(...fresh.map(drawPiece));
    for (const piece of gone) piece.remove();
    pieces.splice(first, gone.length, ...fresh);
    putCaret(start + inserted.length);
    return removed;
  }

  let near: HTMLElement[] = [];
  /** The browser lays out what comes into view with its next frame. Keys that are faster would pass over it. */
  function layOutAround(index: number) {
    for (const piece of near) piece.style.contentVisibility = '';
    near = [index - 1, index, index + 1].flatMap(i => (element.children[i] as HTMLElement) ?? []);
    for (const piece of near) piece.style.contentVisibility = 'visible';
  }

  function putCaret(offset: number, { selects = false } = {}) {
    let index = 0;
    let inner = offset;
    while (index < pieces.length - 1 && inner >= pieces[index]!.length) inner -= pieces[index++]!.length;
    layOutAround(index);
    const node = element.children[index]!.firstChild as Text;
    const place = [node, Math.min(inner, node.length)] as const;
    if (selects) getSelection()!.extend(...place);
    else getSelection()!.collapse(...place);
    reveal(element, node, inner);
  }

  function change(start: number, end: number, inserted: string) {
    if (start === end && !inserted) return;
    history.add({ at: start, removed: replace(start, end, inserted), inserted });
    element.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }

  element.addEventListener('beforeinput', event => {
    const [range] = event.getTargetRanges();
    if (!range) return event.preventDefault();
    // An input method draws what it composes by itself, within one piece.
    if (event.inputType === 'insertCompositionText') return compose(range, event.data ?? '');
    event.preventDefault();
    if (event.inputType.startsWith('delete')) change(...toDelete(range, event.inputType), '');
    else if (event.inputType === 'insertParagraph' || event.inputType === 'insertLineBreak')
      change(...(isAll ? selected() : limitsOf(range)), '\n');
    else if (event.inputType.startsWith('insert')) {
      const typed = event.data ?? event.dataTransfer?.getData('text/plain') ?? '';
      change(...(isAll ? selected() : limitsOf(range)), typed.replace(/\r\n?/g, '\n'));
    }
  });

  /** Within a piece the browser knows best what a key deletes. Between two, it's the line end, or one letter. */
  function toDelete(range: StaticRange, inputType: string): Limits {
    const [from, to] = selected();
    if (from !== to) return [from, to];
    const [start, end] = limitsOf(range);
    const isWithin =
      placeOf(range.startContainer, range.startOffset).index ===
      placeOf(range.endContainer, range.endOffset).index;
    if (isWithin && start !== end) return [start, end];
    return inputType.endsWith('Backward')
      ? [Math.max(0, from - 1), from]
      : [from, Math.min(from + 1, length())];
  }

  function compose(range: StaticRange, composed: string) {
    const { index, inner } = placeOf(range.startContainer, range.startOffset);
    const end = placeOf(range.endContainer, range.endOffset).inner;
    const piece = pieces[index]!;
    history.add({ at: startOf(index) + inner, removed: piece.slice(inner, end), inserted: composed });
    pieces[index] = piece.slice(0, inner) + composed + piece.slice(end);
  }
  element.addEventListener('compositionstart', () => {
    if (isAll) return change(...selected(), '');
    const { startContainer, startOffset, endContainer, endOffset } = getSelection()!.getRangeAt(0);
    const [start, end] = [placeOf(startContainer, startOffset), placeOf(endContainer, endOffset)];
    if (start.index !== end.index)
      change(startOf(start.index) + start.inner, startOf(end.index) + end.inner, '');
  });

  element.addEventListener('compositionend', () => {
    const { focusNode, focusOffset } = getSelection()!;
    const { index, inner } = placeOf(focusNode!, focusOffset);
    element.children[index]!.replaceWith(drawPiece(pieces[index]!));
    putCaret(startOf(index) + inner);
  });

  element.addEventListener('pointerdown', () => selectAll(false));
  element.addEventListener('keydown', event => {
    const key = event.key.toLowerCase();
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
    if (/^(arrow|page|home|end)/.test(key)) selectAll(false);
    // The browser finds no place for the caret in a piece that isn't laid out.
    if (isCommand && (key === 'home' || key === 'end')) {
      event.preventDefault();
      return putCaret(key === 'end' ? length() : 0, { selects: event.shiftKey });
    }
    if (!isCommand || !'azy'.includes(key)) return;
    event.preventDefault();
    if (key === 'a') return selectAll(true);
    if (key === 'y' || event.shiftKey) history.redo();
    else history.undo();
    element.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });

  for (const type of ['copy', 'cut'] as const)
    element.addEventListener(type, event => {
      const [start, end] = selected();
      event.preventDefault();
      if (start === end) return;
      event.clipboardData!.setData('text/plain', pieces.join('').slice(start, end));
      if (type === 'cut' && element.isContentEditable) change(start, end, '');
    });
  // A text that is dragged within the field would be put where it no longer belongs.
  element.addEventListener('dragstart', event => event.preventDefault());

  return {
    element,
    text: () => pieces.join(''),
    holds(text) {
      if (text.length !== length()) return false; // as after most keys
      let at = 0;
      return pieces.every(piece => {
        at += piece.length;
        return text.startsWith(piece, at - piece.length);
      });
    },
    caret: () => (element.contains(getSelection()!.anchorNode) ? selected()[1] : undefined),
    setCaret: putCaret,
    setReadOnly(on) {
      element.contentEditable = String(!on);
      element.ariaReadOnly = String(on);
    },
  };
}

/** The line end behind a piece isn't in it; an empty last line needs a sign that it's there. */
function drawPiece(piece: string): HTMLElement {
  const element = document.createElement('div');
  const shown = (endsLine(piece) ? piece.slice(0, -1) : piece).replaceAll('\r', '\n');
  element.append(shown);
  if (!shown || shown.endsWith('\n')) element.append(document.createElement('br'));
  element.style.setProperty('--lines', String(shown.split('\n').length));
  return element;
}

/** Scrolls as little as it takes to see a place in the text. */
function reveal(field: HTMLElement, node: Text, offset: number) {
  const place = boxOf(node, offset);
  const view = field.getBoundingClientRect();
  /** How far a side lies outside, with some of what is beside it. */
  const beyond = (before: number, after: number) =>
    before > 0 ? -before - MARGIN : after > 0 ? after + MARGIN : 0;
  field.scrollTop += beyond(view.top - place.top, place.bottom - view.bottom) / pageZoom();
  field.scrollLeft += beyond(view.left - place.left, place.right - view.right) / pageZoom();
}

function boxOf(node: Text, offset: number): DOMRect {
  if (!node.length) return node.parentElement!.getBoundingClientRect();
  const letter = document.createRange();
  const at = Math.min(offset, node.length - 1);
  letter.setStart(node, at);
  letter.setEnd(node, at + 1);
  return letter.getBoundingClientRect();
}
