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

/** The browser would take letters out of the field that was written in last, even unseen, when another one has the focus. */
export function keepUndoHere() {
  document.addEventListener('beforeinput', event => {
    const isElsewhere = event.target !== document.activeElement;
    if (isElsewhere && event.inputType.startsWith('history')) event.preventDefault();
  });
}
