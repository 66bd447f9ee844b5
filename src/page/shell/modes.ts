/** What the window shows: one of its modes. */
import type { TextKey } from '../../shared/texts.ts';
import { API, quietly, state, stateChanged, type WindowMode } from '../state.ts';
import { formsChanged, holdsForm, mayDropForms } from '../ui/dialogs.ts';
import type { IconName } from '../ui/icons.ts';
import { closePopup } from '../ui/menu.ts';
import { signal } from '../ui/signal.ts';
import { changeTexts, writeOn } from './left-texts.ts';

/** The rail's buttons, in their order. */
export const MODES: Record<WindowMode, { id: string; icon: IconName; title: TextKey }> = {
  today: { id: 'railToday', icon: 'sun', title: 'rail.todayTitle' },
  chat: { id: 'railChat', icon: 'message-square-text', title: 'rail.chatTitle' },
  tasks: { id: 'railTasks', icon: 'list-todo', title: 'rail.tasksTitle' },
  calendar: { id: 'railCalendar', icon: 'calendar-days', title: 'rail.calendarTitle' },
  notes: { id: 'railSaved', icon: 'notebook-pen', title: 'rail.notesTitle' },
  assistant: { id: 'railAssistant', icon: 'sparkles', title: 'rail.assistantTitle' },
  files: { id: 'railFiles', icon: 'folder-open', title: 'rail.filesTitle' },
};

/** What waits for the user in a mode. */
export interface Badge {
  /** Empty for none. */
  count: string;
  isLate?: boolean;
}

/** The list that stands below the sidebar's search field. */
export interface SidebarList {
  searchHint: string;
  search: (text: string) => void;
  /** Opens the first of what was found, for the Enter key. */
  openFirst: () => unknown;
  /** What the "+" beside the search field makes. */
  createHint: string;
  create: (button: HTMLElement) => unknown;
  /** A button for what concerns the whole list. */
  settings?: { hint: string; open: () => unknown };
}

/** What an area gives the window for its mode. */
interface Screen {
  /** The window comes to it. */
  show?: () => void;
  /** Answers when what this has sent is there, for whoever ends the page. */
  hide?: () => unknown;
  /** Asks the user about unsaved work; false keeps the screen. */
  mayLeave?: () => boolean | Promise<boolean>;
  /** Gives the keyboard to where somebody goes on: the text that is written here, or the chosen day. */
  goOn?: () => unknown;
  badge?: () => Badge;
  /** Without one, the field searches the chats; `frame.css` shows them beside the screen, or no sidebar at all. */
  list?: SidebarList;
}

const screens = new Map<WindowMode, Screen>();

export const addScreen = (mode: WindowMode, screen: Screen) => void screens.set(mode, screen);
export const screenOf = (mode: WindowMode): Screen | undefined => screens.get(mode);

/** The window shows another mode. */
export const modeChanged = signal();

/**
 * Switches what the window shows; every caller uses this one. Answers false when the user stays, because of unsaved
 * changes in a document.
 */
export async function setRail(mode: WindowMode): Promise<boolean> {
  const { mayLeave } = screens.get(state.railMode) ?? {};
  if (mode !== state.railMode && mayLeave && !(await mayLeave())) return false;
  setRailNow(mode);
  return true;
}

/** What would be lost with the page. */
const unsaved = new Set<string>();
/** While there is something, the back end doesn't end the program before this window was asked. */
export function tellUnsaved(what: string, isUnsaved: boolean) {
  const before = unsaved.size;
  if (isUnsaved) unsaved.add(what);
  else unsaved.delete(what);
  if (!before !== !unsaved.size) void quietly(API.setUnsaved(!!unsaved.size));
}

/** What closing a dialog would ask about, the end of the page asks about, too. */
export function watchForms() {
  formsChanged.on(() => tellUnsaved('form', holdsForm()));
  addEventListener('beforeunload', event => holdsForm() && event.preventDefault());
}

const questions: (() => Promise<boolean>)[] = [];
/** Asks about what would be lost with the page, but not with its screen. */
export const askBeforeEnd = (mayEnd: () => Promise<boolean>) => void questions.push(mayEnd);

/**
 * For what loads the page or starts the program anew, or ends it: ends the screen. Answers false when the user stays, as
 * above.
 */
export async function leaveScreen(): Promise<boolean> {
  if (!(await mayDropForms())) return false;
  const { mayLeave, hide } = screens.get(state.railMode) ?? {};
  if (mayLeave && !(await mayLeave())) return false;
  for (const mayEnd of questions) if (!(await mayEnd())) return false;
  await hide?.();
  return true;
}

/** Switches at once, without asking. */
export function setRailNow(mode: WindowMode) {
  const before = state.railMode;
  const button = document.getElementById(MODES[mode].id)!;
  state.railMode = mode;
  if (before !== mode) {
    changeTexts(before, mode, document.activeElement === button);
    closePopup();
    screens.get(before)?.hide?.();
  }

  document.getElementById('app')!.dataset.mode = mode;
  modeChanged();
  stateChanged();
  screens.get(mode)?.show?.();
  // What opened this screen may have gone with the one before it.
  const focused = document.activeElement;
  if (focused !== document.body && !focused?.checkVisibility()) button.focus();
  // Whoever comes back goes on, by keys as by the mouse. Only in the next frame, when the chat is there that was open.
  requestAnimationFrame(() => {
    if (document.activeElement === button) writeOn();
    if (document.activeElement === button) screens.get(mode)?.goOn?.();
  });
}
