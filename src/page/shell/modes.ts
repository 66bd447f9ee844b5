/** What the window shows: one of six modes, and the chat list limited to assistant chats. */
import { renderChatList } from '../chat/list.ts';
import { updateGlobalSearch } from '../chat/search.ts';
import { state, type WindowMode } from '../state.ts';
import { emptyState } from '../ui/empty.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { MODES, updateAssistantRailState } from './rail.ts';
import { drawSidebarHead, searchText } from './sidebar.ts';

/** What a mode's screen does when the window comes to it and leaves it. */
export interface Screen {
  show?: () => void;
  hide?: () => void;
  /** Asks the user about unsaved work; false keeps the screen. */
  mayLeave?: () => boolean | Promise<boolean>;
  /** What the "+" beside the search field makes here, where that isn't a chat. */
  create?: () => unknown;
  /** The search field's text, for a screen with a list of its own. */
  search?: (text: string) => void;
}

/** A window mode, or the assistant: the chat mode with assistant chats only. */
export type Shown = WindowMode | 'assistant';
const screens = new Map<Shown, Screen>([['chat', {}]]);

/** Gives a mode its screen; one without says that it isn't in this version yet. */
export const addScreen = (shown: Shown, screen: Screen) => void screens.set(shown, screen);
export const screenOf = (shown: Shown): Screen | undefined => screens.get(shown);
export const shownNow = (): Shown => (state.listAiOnly ? 'assistant' : state.railMode);

/**
 * Switches what the window shows; every caller uses this one. Answers false when the user stays, because of unsaved
 * changes in a document.
 */
export async function setRail(mode: WindowMode, aiOnly = false): Promise<boolean> {
  const { mayLeave } = screens.get(state.railMode) ?? {};
  if (mode !== state.railMode && mayLeave && !(await mayLeave())) return false;
  setRailNow(mode, aiOnly);
  return true;
}

/** Switches at once, without asking; `aiOnly` limits the chat list to assistant chats. */
export function setRailNow(mode: WindowMode, aiOnly = false) {
  const before = state.railMode;
  state.railMode = mode;
  state.listAiOnly = mode === 'chat' && aiOnly;
  if (before !== mode) screens.get(before)?.hide?.();

  const shown = shownNow();
  const app = document.getElementById('app')!;
  app.dataset.mode = mode;
  app.toggleAttribute('data-ai-only', state.listAiOnly);
  app.toggleAttribute('data-absent', !screens.has(shown));
  drawAbsent(shown);

  updateAssistantRailState();
  drawSidebarHead();
  if (mode === 'chat' || mode === 'today') {
    renderChatList(searchText());
    updateGlobalSearch(searchText());
  }
  screens.get(shown)?.show?.();
}

function drawAbsent(shown: Shown) {
  const { icon, title } = MODES.find(entry => entry.shows === shown)!;
  render(
    document.getElementById('absentView')!,
    emptyState({ icon, title: t(title), text: t('screen.notYet') }),
  );
}
