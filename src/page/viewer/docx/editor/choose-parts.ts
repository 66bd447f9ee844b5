import { caretOffset, readSpan } from './span-text.ts';

/**
 * What is chosen of a paragraph. The browser chooses nothing beyond one editable text, and keys change no other. Whoever
 * chooses more, in order to copy it, sees whole parts beside that text marked until something else is chosen.
 */
let choice: { text: Element; from: number; to: number; beside: readonly Element[] } | undefined;

/** From where to where the text is chosen. The line break that it is only displayed with isn't part of it. */
const reach = (text: Element) => ({
  from: caretOffset(text)!,
  to: Math.min(caretOffset(text, 'end')!, readSpan(text).length),
});

function isChosen(): boolean {
  if (!choice || choice.text !== document.activeElement) return false;
  const { from, to } = reach(choice.text);
  return from === choice.from && to === choice.to;
}

function choose(next: typeof choice) {
  for (const part of choice?.beside ?? []) part.classList.remove('fv-dx-chosen');
  for (const part of next?.beside ?? []) part.classList.add('fv-dx-chosen');
  choice = next;
  if (next) document.addEventListener('selectionchange', check);
  else document.removeEventListener('selectionchange', check);
}
const check = () => isChosen() || choose(undefined);

export function chooseParagraph(text: Element) {
  const beside = [...text.parentElement!.children].filter(part => part !== text);
  choose({ text, from: 0, to: readSpan(text).length, beside });
}

/** The mouse has chosen something, and is released in this box. */
export function chooseByMouse(box: Element, { detail, target, clientX, clientY }: MouseEvent) {
  const text = document.activeElement!;
  const selection = getSelection()!;
  if (text.parentElement !== box || selection.isCollapsed) return;
  const { from, to } = reach(text);
  // Of several lines, three clicks choose one.
  if (detail === 3 && !from && to === readSpan(text).length) return chooseParagraph(text);
  const parts = [...box.children];
  const { right, top } = [...parts.at(-1)!.getClientRects()].at(-1)!;
  const isBehind = target === box && clientX > right && clientY > top;
  const end = isBehind ? parts.length - 1 : parts.findIndex(part => part.contains(target as Node));
  const own = parts.indexOf(text);
  if (end < 0 || end === own) return;
  selection.extend(text, end > own ? text.childNodes.length : 0);
  const beside = end > own ? parts.slice(own + 1, end + 1) : parts.slice(end, own);
  choose({ text, ...reach(text), beside });
}

/** What to copy, of a paragraph whose parts have these texts. Undefined where the browser knows it. */
export function chosenText(texts: readonly string[]): string | undefined {
  if (!choice?.beside.length || !isChosen()) return undefined; // the browser tells of another choice a little later
  const { text, from, to, beside } = choice;
  const parts = [...text.parentElement!.children];
  return texts
    .map((all, i) => (parts[i] === text ? all.slice(from, to) : beside.includes(parts[i]!) ? all : ''))
    .join('');
}
