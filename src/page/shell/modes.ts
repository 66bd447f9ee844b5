import type { WindowMode } from '../state.ts';

/**
 * Switches what the window shows; every caller uses this one. Answers false when the user keeps a document that has
 * unsaved changes.
 */
export async function setRail(_mode: WindowMode, _aiOnly = false): Promise<boolean> {
  return true;
}

/** Switches at once, without asking; `aiOnly` limits the chat list to assistant chats. */
export function setRailNow(_mode: WindowMode, _aiOnly = false) {}

/** Marks the Chat or the Assistant button as the active one. */
export function updateAssistantRailState() {}
