/**
 * What is being dragged between the library and the chats. The browser hands a token to whatever the pointer passes,
 * other windows and programs included; the documents themselves stay here.
 */

import type { FmFile } from '../../../shared/bridge/library.ts';
import { keysOf } from '../../../shared/keys.ts';

const TYPES = {
  library: 'application/x-talvero-fm',
  message: 'application/x-talvero-msgfile',
};
export type DragKind = keyof typeof TYPES;
const KINDS = keysOf(TYPES);

type What = { kind: 'library'; files: readonly FmFile[] } | { kind: 'message'; messageId: string };
type Dragged = What & { token: string; since: number };

let dragged: Dragged | null = null;

/** Documents of the library that somebody has held for so long are no longer meant. */
const LIFE_MS = { library: 5 * 60_000, message: Number.POSITIVE_INFINITY };
const isLive = ({ kind, since }: Dragged) => Date.now() - since < LIFE_MS[kind];

export function beginDrag(event: DragEvent, what: What) {
  event.stopPropagation(); // others would wait for an end that may never be told
  const token = `${what.kind}-${crypto.getRandomValues(new Uint32Array(2)).join('-')}`;
  dragged = { ...what, token, since: Date.now() };
  event.dataTransfer!.setData(TYPES[what.kind], token);
  event.dataTransfer!.effectAllowed = 'copy';
  document.body.dataset.dragging = what.kind;
}

/** What an event is about; nothing for other drags. Until the drop only the type of the data can be read. */
export const dragKind = ({ dataTransfer }: DragEvent): DragKind | undefined =>
  KINDS.find(kind => dataTransfer?.types.includes(TYPES[kind]));

/** What is dragged in this window. */
export const peekDrag = (): Dragged | null => (dragged && isLive(dragged) ? dragged : null);

const LOST_MS = 1500;
/**
 * The browser doesn't tell the end of a drag whose element was redrawn. But the pointer moves again only after it: to
 * be asked then.
 */
export const isDragLost = (): boolean => !!dragged && Date.now() - dragged.since > LOST_MS;

/** What was dropped, once; nothing when it comes from another window. */
export function takeDrag({ dataTransfer }: DragEvent): Dragged | null {
  const taken = peekDrag();
  endDrag();
  return taken && dataTransfer?.getData(TYPES[taken.kind]) === taken.token ? taken : null;
}

export function endDrag() {
  dragged = null;
  delete document.body.dataset.dragging;
}
