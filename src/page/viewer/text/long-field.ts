import { history, insertNewline, redo, standardKeymap, undo } from '@codemirror/commands';
import { Compartment, EditorSelection, EditorState } from '@codemirror/state';
import { EditorView, highlightSpecialChars, keymap } from '@codemirror/view';
import type { TextField } from './text-field.ts';

/** Each key does what it does in the browser's own field, which knows no indented lines. */
const KEYS = [
  { key: 'Enter', run: insertNewline, shift: insertNewline },
  { key: 'Mod-z', run: undo, shift: redo, preventDefault: true },
  { key: 'Mod-y', run: redo, preventDefault: true },
  ...standardKeymap,
];
/** Where nothing is written, all other keys scroll. */
const READING_KEYS = standardKeymap.filter(({ key }) => /^Mod-(a|Home|End)$/.test(key ?? ''));

/** With nothing selected the editor would take the whole line, and of a dropped file the text. */
const hasNothing = (_event: Event, { state }: EditorView) => state.selection.main.empty;
const REFUSED = {
  copy: hasNothing,
  cut: hasNothing,
  drop: ({ dataTransfer }: DragEvent) => !!dataTransfer?.files.length,
};

/** Only what is in view is laid out. Line ends of old kinds stay what they are. */
export function createLongField(text: string, label: string): TextField {
  const element = document.createElement('div');
  element.className = 'fv-text';
  const mode = new Compartment();
  const view = new EditorView({
    parent: element,
    doc: text,
    extensions: [
      EditorState.lineSeparator.of(text.includes('\r') && !text.includes('\n') ? '\r' : '\n'),
      highlightSpecialChars({ specialChars: /\r/g, render: () => document.createElement('br') }),
      EditorView.clipboardInputFilter.of((text, { lineBreak }) => text.replace(/\r\n?|\n/g, lineBreak)),
      EditorView.domEventHandlers(REFUSED),
      EditorView.contentAttributes.of({ 'aria-label': label, spellcheck: 'false', tabindex: '0' }),
      EditorView.updateListener.of(({ docChanged }) => {
        if (docChanged) element.dispatchEvent(new InputEvent('input', { bubbles: true }));
      }),
      history(),
      mode.of([]),
    ],
  });
  element.focus = () => view.focus();
  /** The text may be shorter now than it was when somebody was there. */
  const withinText = (at: number) => Math.min(at, view.state.doc.length);
  return {
    element,
    text: () => view.state.sliceDoc(),
    holds: text => view.state.doc.length === text.length && view.state.sliceDoc() === text,
    setReadOnly(on) {
      const reading = [EditorState.readOnly.of(true), EditorView.editable.of(false), keymap.of(READING_KEYS)];
      view.dispatch({ effects: mode.reconfigure(on ? reading : keymap.of(KEYS)) });
    },
    caret: () => view.state.selection.main.head || undefined,
    setCaret: at => view.dispatch({ selection: { anchor: withinText(at) } }),
    beginLineAt(x, y) {
      const place = EditorSelection.cursor(view.posAtCoords({ x, y }, false));
      view.dispatch({ selection: view.moveToLineBoundary(place, false) });
    },
    firstInView() {
      const { left, top } = element.getBoundingClientRect();
      return view.posAtCoords({ x: left, y: top + 1 }, false);
    },
    scrollTo: at =>
      view.dispatch({ effects: EditorView.scrollIntoView(withinText(at), { y: 'start', yMargin: 0 }) }),
    destroy: () => view.destroy(),
  };
}
