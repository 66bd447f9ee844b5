/** A field for a whole text. It tells each change by an `input` event on its element. */
export interface TextField {
  readonly element: HTMLElement;
  text(): string;
  /** Whether the field holds exactly this text; cheaper than asking for its own. */
  holds(text: string): boolean;
  setReadOnly(on: boolean): void;
  /** Counted in letters; undefined where nobody has put it. */
  caret(): number | undefined;
  setCaret(at: number): void;
  /** Puts the caret where the line at this point of the window begins. */
  beginLineAt(x: number, y: number): void;
  /** Which letter is at the top, and back to it, where the height of what was never in view is a guess. */
  firstInView?(): number;
  scrollTo?(at: number): void;
  destroy?(): void;
}

/** From here on the browser's own field takes more than a moment to open, and to take a key. */
const LONG_CHARS = 200_000;

/** What makes the field for this text. The browser's own turns a lone CR into LF, everywhere in the text. */
export const fieldFor = async (text: string): Promise<(text: string, label: string) => TextField> =>
  text.length > LONG_CHARS || text.includes('\r')
    ? (await import('./long-field.ts')).createLongField
    : createPlainField;

function createPlainField(text: string, label: string): TextField {
  const element = document.createElement('textarea');
  element.className = 'fv-text';
  element.ariaLabel = label;
  element.spellcheck = false;
  element.autocomplete = 'off';
  element.value = text;
  element.setSelectionRange(0, 0); // the browser puts the caret at the end
  return {
    element,
    text: () => element.value,
    holds: text => element.textLength === text.length && element.value === text,
    setReadOnly(on) {
      element.readOnly = on;
    },
    caret: () => element.selectionEnd || undefined,
    setCaret: at => element.setSelectionRange(at, at),
    beginLineAt(x, y) {
      const place = document.caretPositionFromPoint(x, y);
      if (!place) return;
      element.setSelectionRange(place.offset, place.offset);
      getSelection()!.modify('move', 'backward', 'lineboundary');
    },
  };
}
