/** Where documents of the library and of chats can be dropped. */
import { takesWork } from '../../people.ts';
import { activeChat, type ChatRecord, findChat, state, type WindowMode } from '../../state.ts';
import type { DragKind } from './dragged.ts';

export interface DropTarget {
  element: HTMLElement;
  /** The button of a mode, to which the window changes while something is held on it. */
  mode?: WindowMode;
  /** The conversation that gets the documents; without one the user is asked. */
  chat?: ChatRecord;
}

/** The button in the rail that leads to where the other end of the drag is. */
export const GOALS: Record<DragKind, { button: string; mode: WindowMode }> = {
  library: { button: 'railChat', mode: 'chat' },
  message: { button: 'railFiles', mode: 'files' },
};

export function dropTargetOf(at: EventTarget | null, kind: DragKind): DropTarget | null {
  if (!(at instanceof Element)) return null;
  const { button, mode } = GOALS[kind];
  const onButton = at.closest<HTMLElement>(`#${button}`);
  if (onButton) return { element: onButton, mode };
  if (state.railMode !== mode) return null;
  if (kind === 'message') {
    const isThere = at.closest('#filesColumn, #filesView');
    return isThere && { element: document.getElementById('filesColumn')! };
  }
  const row = at.closest<HTMLElement>('#chatList [data-chat]');
  const element = row ?? at.closest<HTMLElement>('#chatView');
  const chat = row ? findChat(row.dataset.chat) : activeChat();
  return element && chat && takesWork(chat) ? { element, chat } : null;
}
