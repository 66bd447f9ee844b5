/** Which document the right pane shows. The pane changes it; the list and others read it. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { signal } from '../ui/signal.ts';

export const opened = {
  file: null as FmFile | null,
  editing: false,
  /** It has edits that aren't saved. */
  dirty: false,
};

/** To be called after any change of `opened`. */
export const openedChanged = signal();
