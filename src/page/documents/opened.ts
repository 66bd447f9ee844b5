/** Which document the right pane shows. The pane changes it; the list and others read it. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { signal } from '../ui/signal.ts';
import type { ViewerHandle } from '../viewer/contract.ts';

export const opened = {
  file: null as FmFile | null,
  /** None while it is being opened. */
  viewer: null as ViewerHandle | null,
  /** Counts openings and closings. */
  turn: 0,
  editing: false,
  /** A card says why it can't be shown. */
  failed: false,
  /** It has edits that aren't saved. */
  dirty: false,
  /** When it was changed here after it was sent or received; a colleague has another version then. */
  changedTs: null as number | null,
  /** Whoever got it from here has another version. */
  isSentOld: false,
};

/** Another document is open, or the same one anew, or none. */
export const openedChanged = signal();
/** The open document has other facts, or is edited. */
export const openedEdited = signal();

/** Answers, after any wait, whether the document that is open now still is. */
export const whileOpen = () => {
  const { turn } = opened;
  return () => turn === opened.turn;
};
