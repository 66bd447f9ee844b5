import type { Html } from './html.ts';

/** The markup that an element's content was last made equal to. */
const drawn = new WeakMap<Element, string>();
/** Elements that are drawn by themselves; the markup around them holds them empty. */
const regions = new WeakSet<Element>();

export const element = <E extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as E;

const parse = (content: Html): DocumentFragment => {
  const template = document.createElement('template');
  template.innerHTML = content.text;
  return template.content;
};

/**
 * Makes the content of `root` equal to the markup by changing only what differs. What the user is doing in it stays:
 * the focused field with its text and caret, a selection, a scroll position, a playing sound. So does what another
 * `render` has drawn into an element that is empty here.
 * Rows that move or come and go carry an `id` or `data-key`, so that they are recognised.
 */
export function render(root: Element, content: Html) {
  regions.add(root);
  if (drawn.get(root) === content.text) return;
  patchChildren(root, parse(content));
  drawn.set(root, content.text);
}

/** Adds rows at the end, or at the start, and leaves everything else alone. */
export function append(root: Element, content: Html, where: 'end' | 'start' = 'end') {
  regions.add(root);
  forget(root);
  root.insertAdjacentHTML(where === 'end' ? 'beforeend' : 'afterbegin', content.text);
}

/** Redraws one element in place; the markup holds exactly its new form. */
export function replace(element: Element, content: Html): Element {
  const next = parse(content).firstElementChild;
  forget(element);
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

/** What was drawn around a changed element says no longer what is there. */
function forget(changed: Element) {
  for (let element: Element | null = changed; element; element = element.parentElement) drawn.delete(element);
}

const keyOf = (node: Node) =>
  node instanceof Element ? (node.getAttribute('data-key') ?? node.id) || null : null;
const fits = (old: Node, next: Node) => old.nodeName === next.nodeName && keyOf(old) === keyOf(next);

/**
 * The child with the focused field, and the new one that has it: whatever comes or goes beside them, the user types on.
 * Rows with a key find each other without it.
 */
function withFocus(root: Element, next: ParentNode): [Element?, Element?] {
  const field = document.activeElement;
  if (!field || field === root || !root.contains(field)) return [];
  const name = field.id
    ? `#${CSS.escape(field.id)}`
    : `[name="${CSS.escape(field.getAttribute('name') ?? '')}"]`;
  const [wanted, another] = next.querySelectorAll(name); // the choices of one question share their name
  const childWith = (parent: ParentNode, part: Element) =>
    [...parent.children].find(one => one.contains(part));
  return wanted && !another ? [childWith(root, field), childWith(next, wanted)] : [];
}

function patchChildren(root: Element, next: ParentNode) {
  const [held, heldNext] = withFocus(root, next);
  const keyed = new Map<string, Element>();
  for (const child of root.children) {
    const key = keyOf(child);
    if (key) keyed.set(key, child);
  }
  let at: ChildNode | null = root.firstChild;
  for (const wanted of [...next.childNodes]) {
    const key = keyOf(wanted);
    const inPlace = at !== held && at;
    const known = wanted === heldNext ? held : key ? keyed.get(key) : inPlace;
    if (!known || !fits(known, wanted)) {
      root.insertBefore(wanted, at);
      continue;
    }
    // Unlike an insertion, a move leaves focus, scroll position and playing sounds as they are.
    if (known === at) at = at.nextSibling;
    else root.moveBefore(known, at);
    patch(known, wanted);
  }
  while (at) {
    const gone = at;
    at = at.nextSibling;
    gone.remove();
  }
}

function patch(old: Node, next: Node) {
  if (!(old instanceof Element) || !(next instanceof Element)) return patchText(old as Text, next as Text);
  if (old.isEqualNode(next)) return;
  if (old instanceof HTMLTextAreaElement) patchField(old, next as HTMLTextAreaElement);
  patchAttributes(old, next);
  if (old instanceof HTMLTextAreaElement || (regions.has(old) && !next.hasChildNodes())) return;
  drawn.delete(old);
  patchChildren(old, next);
}

/** The drawn text and tick are only a field's first ones: they change what is shown when they change themselves. */
function patchAttributes(old: Element, next: Element) {
  for (const { name } of [...old.attributes]) {
    if (next.hasAttribute(name)) continue;
    old.removeAttribute(name);
    if (name === 'checked') (old as HTMLInputElement).checked = false;
  }
  for (const { name, value } of next.attributes) {
    if (old.getAttribute(name) === value) continue;
    if (name === 'value' && old === document.activeElement) continue; // being typed in
    old.setAttribute(name, value);
    if (name === 'checked') (old as HTMLInputElement).checked = true;
    if (name === 'value' && old instanceof HTMLInputElement) old.value = value;
  }
}

/** Of a text that goes on, what the user has selected stays so. */
function patchText(old: Text, { data }: Text) {
  if (data === old.data) return;
  if (data.startsWith(old.data)) old.appendData(data.slice(old.length));
  else old.data = data;
}

function patchField(old: HTMLTextAreaElement, next: HTMLTextAreaElement) {
  if (old === document.activeElement || old.defaultValue === next.defaultValue) return;
  old.defaultValue = next.defaultValue;
  old.value = next.defaultValue;
}
