/**
 * What was typed into a field. Some Vietnamese keyboards write a letter and its marks one after the other; names are
 * only found and mentioned when everybody's texts hold them as one sign.
 */
export const typed = (field: { value: string }): string => field.value.normalize();

/** Whether a key writes. Some input methods take a letter back before they write it with its mark. */
export const isWritten = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  (key.length === 1 || key === 'Backspace') && !ctrlKey && !metaKey && !altKey;

/** While Thai is typed, Control and S say "ห". What they command goes by the Latin letter on that key, as in every program. */
export function setUpCommandKeys() {
  addEventListener(
    'keydown',
    event => {
      const { key, code, ctrlKey, metaKey } = event;
      if ((ctrlKey || metaKey) && key > '~' && code.startsWith('Key'))
        Object.defineProperty(event, 'key', { value: code.at(-1)!.toLowerCase() });
    },
    { capture: true },
  );
}

/**
 * The browser has one list for all fields, and would take letters out of the one that was written in last, even unseen.
 * Ctrl+Z means the field with the focus: what others have on top of that in the list is forgotten.
 */
export function keepUndoHere() {
  const written = new WeakSet<Element>();
  document.addEventListener('input', ({ target }) => written.add(target as Element), true);
  document.addEventListener('beforeinput', event => {
    const here = document.activeElement!;
    const other = event.target as Element;
    if (other === here || !event.inputType.startsWith('history')) return;
    event.preventDefault();
    // Who has written nothing here may go back to the other one. A document is too much to be put back.
    if (event.inputType !== 'historyUndo' || !written.has(here) || !other.matches('input, textarea')) return;
    setTimeout(() => {
      if (document.activeElement !== here || !other.isConnected) return;
      forgetWriting(other);
      document.execCommand('undo');
    });
  });
}

/** What leaves the page leaves that list. */
function forgetWriting(field: Element) {
  const { scrollTop, nextSibling, parentNode } = field;
  field.remove();
  parentNode!.insertBefore(field, nextSibling);
  field.scrollTop = scrollTop;
}
