import { Html, html } from './html.ts';
import { type IconName, icon, iconButton } from './icons.ts';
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
  /** One of several to choose from: whether it's the chosen one, which has a tick. */
  checked?: boolean;
  /** The menu stays open, and is drawn again. */
  stays?: boolean;
  /** Signs behind the item, for what else can be done with the thing it names. */
  beside?: { icon: IconName; text: string; run: () => unknown }[];
}
/** Items that don't apply may be left as false, null or undefined; "line" draws a line, markup a title or a notice. */
export type MenuEntry = MenuItem | Html | 'line' | false | null | undefined;

/** Says what the entries below it are about. */
export const menuTitle = (text: string): Html => html`<p class="section-label ellipsis">${text}</p>`;

/**
 * The pointer's place (an event will do), or the element that the pop-up hangs on. Where there is no room below what it's
 * about, it ends above `top`.
 */
export type Place = { x: number; y: number; top?: number } | HTMLElement;

/** Where the menu of a row belongs: at the mouse, or beside the row, which stays in sight, when a key asked for it. */
export function menuPlace({ button, x, y }: MouseEvent, row: Element): Exclude<Place, HTMLElement> {
  const { left, top, bottom } = row.getBoundingClientRect();
  return button === 2 ? { x, y } : { x: left + 24, y: bottom, top };
}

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
  const listening = new AbortController();
  const popup = {
    element,
    at,
    close() {
      if (current !== popup) return;
      current = null;
      const hadFocus = element.contains(document.activeElement);
      element.remove();
      if (at instanceof HTMLElement) at.removeAttribute('aria-expanded');
      if (hadFocus && before instanceof HTMLElement) before.focus({ preventScroll: true });
      listening.abort();
    },
  };
  current = popup;
  // Before the page's own handlers, so that one of them can open the next pop-up.
  const first = { capture: true, signal: listening.signal };
  addEventListener('click', away, first);
  addEventListener('contextmenu', away, first);
  addEventListener('keydown', keys, first);
  addEventListener('resize', popup.close, first);
  return popup;
}

const GAP = 8;

function place(element: HTMLElement, at: Place) {
  const { width, height } = element.getBoundingClientRect();
  const top = document.getElementById('titleStrip')!.getBoundingClientRect().bottom + GAP;
  const right = document.documentElement.clientWidth - GAP - width;
  const bottom = document.documentElement.clientHeight - GAP - height;
  let { x, y, top: above } = at as Exclude<Place, HTMLElement>;
  if (at instanceof HTMLElement) {
    const anchor = at.getBoundingClientRect();
    x = anchor.left;
    y = anchor.bottom + 4;
    above = anchor.top - 4;
    if (x > right) x = anchor.right - width;
  }
  if (above !== undefined && y > bottom) y = above - height;
  element.style.left = `${Math.max(GAP, Math.min(x, right)) / pageZoom()}px`;
  element.style.top = `${Math.max(top, Math.min(y, bottom)) / pageZoom()}px`;
}

/** Shows a menu; a chosen item closes it and runs. Entries that change while it is open come from a function. */
export function openMenu(entries: MenuEntry[] | (() => MenuEntry[]), at: Place): Popup | null {
  const ordered = () =>
    dangerLast((typeof entries === 'function' ? entries() : entries).filter(entry => !!entry));
  let all = ordered();
  if (!all.length) return null;

  const popup = openPopup(html`${all.map(menuEntry)}`, at);
  if (!popup) return null;
  const { element } = popup;
  const itemOf = (button: HTMLElement) => all[Number(button.dataset.item)] as MenuItem;
  element.setAttribute('role', 'menu');
  if (at instanceof HTMLElement) element.ariaLabel = at.ariaLabel || at.title || at.textContent.trim();
  on(element, 'click', {
    '[data-beside]': button => {
      popup.close();
      itemOf(button).beside![Number(button.dataset.beside)]!.run();
    },
    '.menu-item': button => {
      const item = itemOf(button);
      if (item.disabled) return;
      if (!item.stays) popup.close();
      item.run();
      if (!item.stays) return;
      all = ordered();
      render(element, html`${all.map(menuEntry)}`);
      place(element, at);
      if (!element.contains(document.activeElement)) element.focus();
    },
  });
  element.focus();
  // Whoever writes on after a right click means what was there before it, and not the item that begins like it.
  const isAside = !(at instanceof HTMLElement) && !element.matches(':focus-visible');
  on(element, 'keydown', {
    '*': (_, event) => {
      if (isAside && document.activeElement === element && letterOf(event)) popup.close();
      else moveInMenu(element, event);
    },
  });
  return popup;
}

type Shown = Exclude<MenuEntry, false | null | undefined>;
const isItem = (entry: Shown): entry is MenuItem => entry !== 'line' && !(entry instanceof Html);

function dangerLast(entries: Shown[]): Shown[] {
  const isDanger = (entry: Shown) => isItem(entry) && !!entry.danger;
  const usual = entries.filter(entry => !isDanger(entry));
  const danger = entries.filter(isDanger);
  return [...usual, ...(usual.length && danger.length ? ['line' as const] : []), ...danger];
}

function menuEntry(entry: Shown, i: number): Html {
  if (entry instanceof Html) return entry;
  if (entry === 'line') return html`<div class="menu-line" role="separator"></div>`;
  const { checked, beside } = entry;
  const role = checked === undefined ? 'menuitem' : 'menuitemradio';
  const item = html`<button class="menu-item ${entry.danger && 'danger'}" role="${role}" tabindex="-1" data-item="${i}"
      ${checked !== undefined && html`aria-checked="${String(checked)}"`}
      aria-disabled="${entry.disabled ? 'true' : 'false'}" title="${entry.disabled}">
      ${entry.icon && icon(entry.icon, 16)}<span>${entry.text}</span>${entry.after}${checked && icon('check', 16)}</button>`;
  return beside
    ? html`<div class="menu-row">${item}${beside.map(({ icon, text }, k) =>
        iconButton(icon, text, html`data-item="${i}" data-beside="${k}"`, { look: 'small', size: 14 }),
      )}</div>`
    : item;
}

const letterOf = ({ key, ctrlKey }: KeyboardEvent) =>
  key.length === 1 && !ctrlKey && key !== ' ' ? key.toLowerCase() : '';

/** Arrows, Home and End walk through the items, a letter goes to the next one that begins with it. */
function moveInMenu(menu: HTMLElement, event: KeyboardEvent) {
  const items = [...menu.querySelectorAll<HTMLElement>('.menu-item')];
  const at = items.indexOf(document.activeElement as HTMLElement);
  const letter = letterOf(event);
  const startsWith = (item: HTMLElement) => item.textContent.trim().toLowerCase().startsWith(letter);
  const next =
    {
      ArrowDown: items[(at + 1) % items.length],
      ArrowUp: items.at(at < 0 ? -1 : at - 1),
      Home: items[0],
      End: items.at(-1),
    }[event.key] ??
    (letter ? [...items.slice(at + 1), ...items.slice(0, at + 1)].find(startsWith) : undefined);
  if (event.key === 'Tab' && !hasMoreBeside(menu, event.shiftKey)) closePopup();
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** The Tab key goes through what stands beside the items, and then leaves the menu. */
function hasMoreBeside(menu: HTMLElement, isBackwards: boolean): boolean {
  const direction = isBackwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return [...menu.querySelectorAll('[data-beside]')].some(
    button => document.activeElement!.compareDocumentPosition(button) & direction,
  );
}
