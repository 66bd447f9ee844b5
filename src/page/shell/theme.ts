import type { ThemeChoice } from '../../shared/bridge/shell.ts';

/** The user's choice; "system" follows the desktop. */
export let currentTheme: ThemeChoice = 'system';
export const isNight = () => document.documentElement.classList.contains('night');

/** Draws the window in its night or day colours; the choice stays. */
export function setNight(_on: boolean) {}
export async function applyThemeChoice(theme: ThemeChoice) {
  currentTheme = theme;
}
