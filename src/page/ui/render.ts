import type { Html } from './html.ts';

const drawn = new WeakMap<Element, string>();

const parse = (content: Html): DocumentFragment => {
  const template = document.createElement('template');
  template.innerHTML = content.text;
  return template.content;
};

/**
 * Makes the content of `root` equal to the markup by changing only what differs. What the user is doing in it stays:
 * the focused field with its text and caret, a selection, a scroll position, a playing sound.
 * Rows that move or come and go carry an `id` or `data-key`, so that they are recognised.
 */
export function render(root: Element, content: Html) {
  if (drawn.get(root) === content.text) return;
  patchChildren(root, parse(content));
  drawn.set(root, content.text);
}

/** Adds rows at the end, or at the start, and leaves everything else alone. */
export function append(root: Element, content: Html, where: 'end' | 'start' = 'end') {
  drawn.delete(root);
  const rows = parse(content);
  if (where === 'end') root.append(rows);
  else root.prepend(rows);
}

/** Redraws one element in place; the markup holds exactly its new form. */
export function replace(element: Element, content: Html): Element {
  const next = parse(content).firstElementChild;
  if (element.parentElement) drawn.delete(element.parentElement);
  if (!next) {
    element.remove();
    return element;
  }
  if (next.tagName !== element.tagName) {
    element.replaceWith(next);
    return next;
  }
  patch(element, next);
  return element;
}

const keyOf = (node: Node) =>
  node instanceof Element ? (node.getAttribute('data-key') ?? node.id) || null : null;
const fits = (old: Node, next: Node) => old.nodeName === next.nodeName && keyOf(old) === keyOf(next);

function patchChildren(root: Element, next: ParentNode) {
  const keyed = new Map<string, Node>();
  for (const child of root.childNodes) {
    const key = keyOf(child);
    if (key) keyed.set(key, child);
  }
  let at: ChildNode | null = root.firstChild;
  for (const wanted of [...next.childNodes]) {
    const key = keyOf(wanted);
    const known = key ? keyed.get(key) : at && fits(at, wanted) ? at : null;
    if (!known || !fits(known, wanted)) {
      root.insertBefore(wanted, at);
      continue;
    }
    if (known === at) at = at.nextSibling;
    else root.insertBefore(known, at);
    patch(known, wanted);
  }
  while (at) {
    const gone = at;
    at = at.nextSibling;
    gone.remove();
  }
}

function patch(old: Node, next: Node) {
  if (!(old instanceof Element) || !(next instanceof Element)) {
    if (old.nodeValue !== next.nodeValue) old.nodeValue = next.nodeValue;
    return;
  }
  drawn.delete(old);
  if (old.isEqualNode(next)) return;
  for (const { name } of [...old.attributes]) if (!next.hasAttribute(name)) old.removeAttribute(name);
  for (const { name, value } of next.attributes) {
    if (old.getAttribute(name) === value) continue;
    old.setAttribute(name, value);
    // The attribute is only a field's first value; the field being typed in keeps what the user wrote.
    if (name === 'value' && old instanceof HTMLInputElement && old !== document.activeElement)
      old.value = value;
  }
  if (old instanceof HTMLInputElement && next instanceof HTMLInputElement) old.checked = next.checked;
  if (!(old instanceof HTMLTextAreaElement)) patchChildren(old, next);
}
