/** The buttons above the lists of tasks and issues. */
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';

/** Opens a menu, and says what was chosen there. */
export function choiceButton(
  id: string,
  sign: IconName,
  { about, text, look, isOff }: { about: string; text: string; look?: string | false; isOff?: boolean },
): Html {
  const whole = `${about}: ${text}`;
  return html`
    <button class="button ${look}" id="${id}" aria-haspopup="menu" title="${whole}" aria-label="${whole}" ${isOff && 'disabled'}>
      ${icon(sign, 16)}<span class="ellipsis">${text}</span>${icon('chevron-down', 14)}</button>`;
}

/** Is on or off. */
export const switchButton = (id: string, sign: IconName, text: string, isOn: boolean): Html => html`
  <button class="button ${isOn && 'soft'}" id="${id}" aria-pressed="${String(isOn)}" title="${text}" aria-label="${text}">
    ${icon(sign, 16)}<span>${text}</span></button>`;
