interface Key {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * A displayed document lies in a frame without scripts, which has each key after a click into it. Those that scroll,
 * mark and copy stay there; the program gets the commands, learns that Control is held, and tells whoever types how to
 * edit. The browser runs this as text, so it stands alone.
 */
export const isForProgram = ({ key, code, ctrlKey, metaKey, altKey }: Key): boolean =>
  key === 'Control' || // also when it's let go while Alt is held
  (!altKey && // Alt+F4 closes the window
    (/^(Escape|F\d)$/.test(key) || // F11 fills the screen
      // On a Thai keyboard only the code is the same.
      (/^\S$/.test(key) && !((ctrlKey || metaKey) && [key, code].some(name => /^(Key)?[ac]$/i.test(name))))));
