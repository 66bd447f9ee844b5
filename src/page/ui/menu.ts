import { type Html, html } from './html.ts';
import { type IconName, icon } from './icons.ts';
import { topLevel } from './layers.ts';
import { on } from './on.ts';
import { render } from './render.ts';
import { pageZoom } from './zoom.ts';

export interface MenuItem {
  text: string;
  icon?: IconName;
  run: () => unknown;
  /** Why it can't be used now; the item is dimmed and shows this as its tooltip. */
  disabled?: string | false;
  /** Stands last, after a line. */
  danger?: boolean;
  /** Behind the text: a badge, a tick. */
  after?: Html | null;
}
/** Items that don't apply may be left as false, null or undefined; "line" draws a line. */
export type MenuEntry = MenuItem | 'line' | false | null | undefined;

/** The pointer's place (an event will do), or the element that the pop-up hangs on. */
export type Place = { x: number; y: number } | HTMLElement;

export interface Popup {
  element: HTMLElement;
  close: () => void;
}

let current: (Popup & { at: Place }) | null = null;

export const closePopup = () => current?.close();

/**
 * Shows a small surface at the pointer or beside a button, 8 px inside the window. One is open at a time; a click
 * anywhere else closes it, and a second click on its own button too, which answers null.
 */
export function openPopup(content: Html, at: Place, className = ''): Popup | null {
  const again = current?.at === at && at instanceof HTMLElement;
  closePopup();
  if (again) return null;

  const before = document.activeElement;
  const element = document.createElement('div');
  element.className = `menu ${className}`;
  element.tabIndex = -1;
  element.style.zIndex = topLevel();
  render(element, content);
  document.getElementById('overlays')!.append(element);
  if (at instanceof HTMLElement) at.setAttribute('aria-expanded', 'true');
  place(element, at);

  const away = (event: Event) => {
    const target = event.target as Node;
    if (element.contains(target) || (at instanceof HTMLElement && at.contains(target))) return;
    popup.close();
  };
  const keys = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    popup.close();
  };
  const popup = {
    element,
    at,
    close() {
      if (current !== popup) return;
      current = null;
      const hadFocus = element.contains(document.activeElement);
      element.remove();
      if (at instanceof HTMLElement) at.removeAttribute('aria-expanded');
      if (hadFocus && before instanceof HTMLElement && before.isConnected) before.focus();
      removeEventListener('click', away, true);
      removeEventListener('contextmenu', away, true);
      removeEventListener('keydown', keys, true);
      removeEventListener('resize', popup.close);
    },
  };
  current = popup;
  // Before the page's own handlers, so that one of them can open the next pop-up.
  addEventListener('click', away, true);
  addEventListener('contextmenu', away, true);
  addEventListener('keydown', keys, true);
  addEventListener('resize', popup.close);
  return popup;
}

const GAP = 8;

function place(element: HTMLElement, at: Place) {
  const { width, height } = element.getBoundingClientRect();
  const top = document.getElementById('titleStrip')!.getBoundingClientRect().bottom + GAP;
  const right = document.documentElement.clientWidth - GAP - width;
  const bottom = document.documentElement.clientHeight - GAP - height;
  let { x, y } = at as { x: number; y: number };
  if (at instanceof HTMLElement) {
    const anchor = at.getBoundingClientRect();
    x = anchor.left;
    y = anchor.bottom + 4;
    if (x > right) x = anchor.right - width;
    if (y > bottom) y = anchor.top - 4 - height;
  }
  element.style.left = `${Math.max(GAP, Math.min(x, right)) / pageZoom()}px`;
  element.style.top = `${Math.max(top, Math.min(y, bottom)) / pageZoom()}px`;
}

/** Shows a menu; a chosen item closes it and runs. */
export function openMenu(entries: MenuEntry[], at: Place): Popup | null {
  const items = entries.filter(entry => !!entry);
  const isDanger = (entry: MenuItem | 'line') => entry !== 'line' && !!entry.danger;
  const usual = items.filter(entry => !isDanger(entry));
  const danger = items.filter(isDanger);
  const all = [...usual, ...(usual.length && danger.length ? ['line' as const] : []), ...danger];
  if (!all.length) return null;

  const popup = openPopup(html`${all.map(menuEntry)}`, at);
  if (!popup) return null;
  const { element } = popup;
  element.setAttribute('role', 'menu');
  on(element, 'click', {
    '.menu-item': button => {
      const item = all[Number(button.dataset.item)] as MenuItem;
      if (item.disabled) return;
      popup.close();
      item.run();
    },
  });
  on(element, 'keydown', { '*': (_, event) => moveInMenu(element, event) });
  element.focus();
  return popup;
}

const menuEntry = (entry: MenuItem | 'line', i: number): Html =>
  entry === 'line'
    ? html`<div class="menu-line" role="separator"></div>`
    : html`<button class="menu-item ${entry.danger && 'danger'}" role="menuitem" tabindex="-1" data-item="${i}"
        aria-disabled="${entry.disabled ? 'true' : 'false'}" title="${entry.disabled}">
        ${entry.icon && icon(entry.icon, 16)}<span>${entry.text}</span>${entry.after}</button>`;

/** Arrows, Home and End walk through the items, a letter goes to the next one that begins with it. */
function moveInMenu(menu: HTMLElement, event: KeyboardEvent) {
  const items = [...menu.querySelectorAll<HTMLElement>('.menu-item')];
  const at = items.indexOf(document.activeElement as HTMLElement);
  const letter = event.key.length === 1 && !event.ctrlKey && event.key !== ' ' ? event.key.toLowerCase() : '';
  const startsWith = (item: HTMLElement) => item.textContent.trim().toLowerCase().startsWith(letter);
  const next =
    {
      ArrowDown: items[(at + 1) % items.length],
      ArrowUp: items.at(at < 0 ? -1 : at - 1),
      Home: items[0],
      End: items.at(-1),
    }[event.key] ??
    (letter ? [...items.slice(at + 1), ...items.slice(0, at + 1)].find(startsWith) : undefined);
  if (event.key === 'Tab') closePopup();
  if (!next) return;
  event.preventDefault();
  next.focus();
}
