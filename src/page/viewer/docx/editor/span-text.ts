/**
 * The text of an editable element, as it was typed. The editing engine keeps a last line break, so that an empty line can
 * hold the caret; that one isn't part of it.
 */
export function readSpan(span: Node): string {
  let text = '';
  const walk = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue;
      else if (node.nodeName === 'BR') {
        text += '\n';
      } else {
        if (/^(DIV|P)$/.test(node.nodeName) && text && !text.endsWith('\n')) text += '\n';
        walk(node);
      }
    }
  };
  walk(span);
  return text.replace(/\r\n?/g, '\n').replace(/\n$/, '');
}

/** A text that ends in a line feed needs another one, or its last line couldn't be seen. `readSpan` takes it off. */
export const displayed = (text: string) => (text.endsWith('\n') ? `${text}\n` : text);

export function selected(): Range | undefined {
  const selection = getSelection();
  return selection?.rangeCount ? selection.getRangeAt(0) : undefined;
}

/** Where the caret stands in the text of the element, or one end of what is selected. */
export function caretOffset(
  span: Element,
  end: 'start' | 'end' = 'start',
  range = selected(),
): number | null {
  if (!range) return null;
  const container = range[`${end}Container`];
  if (!span.contains(container)) return null;
  const before = document.createRange();
  before.setStart(span, 0);
  before.setEnd(container, range[`${end}Offset`]);
  const copy = span.cloneNode() as Element;
  copy.append(before.cloneContents(), '\u200b'); // so that no line break counts as the last one
  return readSpan(copy).length - 1;
}

export function placeCaret(span: HTMLElement, atEnd: boolean) {
  span.focus();
  const end = atEnd ? span.lastChild : span.firstChild;
  const range = document.createRange();
  // Inside the text: beside it, the caret has no place that could be measured.
  range.selectNodeContents(end instanceof Text ? end : span);
  range.collapse(!atEnd);
  getSelection()!.collapse(range.startContainer, range.startOffset);
}
