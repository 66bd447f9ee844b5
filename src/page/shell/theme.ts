/** Day and night. */
import type { ThemeChoice } from '../../shared/bridge/shell.ts';
import { API, quietly } from '../state.ts';
import { recall, remember } from '../ui/storage.ts';

/** What was shown last, so that the page has its colours before it has asked for them. */
const SHOWN = 'talvero-night';

/** The user's choice; "system" follows the desktop. */
export let currentTheme: ThemeChoice = 'system';
export const isNight = () => document.documentElement.classList.contains('night');

export function setUpTheme() {
  draw(recall(SHOWN) === '1');
  API.onThemeNight(setNight);
  void API.getUiSettings().then(settings => {
    currentTheme = settings.theme;
    setNight(settings.night);
  });
}

/** Draws the window in its night or day colours; the choice stays. */
function setNight(on: boolean) {
  draw(on);
  remember(SHOWN, on ? '1' : '0');
  void quietly(API.setTitleBarTheme(on));
}

function draw(night: boolean) {
  const page = document.documentElement;
  page.classList.toggle('night', night);
  page.style.colorScheme = night ? 'dark' : 'light';
}

export async function applyThemeChoice(theme: ThemeChoice) {
  const answer = await API.setTheme(theme);
  if (!answer) return; // refused: everything stays
  currentTheme = answer.theme;
  setNight(answer.night);
}

/** The buttons for night mode know only light and dark. */
export const toggleNight = () => applyThemeChoice(isNight() ? 'light' : 'dark');
