/**
 * Whether the selected day's panel is there. In a small window it lies over the days, so it stays closed until the user
 * wants to see it there.
 */
import { calendarChanged, changeView, view } from './view.ts';

let isWantedAbove = false;
const liesAbove = () => getComputedStyle(document.getElementById('calSide')!).position === 'absolute';

export const areDetailsOpen = (): boolean => (liesAbove() ? isWantedAbove : view.calDetailsOpen);

export function showDetails(isOpen = true) {
  if (!liesAbove()) return changeView({ calDetailsOpen: isOpen });
  isWantedAbove = isOpen;
  calendarChanged();
}

/** Shows the days below the panel again. */
export function uncoverDays() {
  if (!isWantedAbove || !liesAbove()) return;
  const hadFocus = document.getElementById('calSide')!.contains(document.activeElement);
  showDetails(false);
  if (hadFocus) document.querySelector<HTMLElement>('#calBar [data-do="details"]')!.focus();
}

/** The days come first again when the user is back. */
export const leaveDetails = () => {
  isWantedAbove = false;
};
