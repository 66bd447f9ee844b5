import { fold } from '../../shared/fold.ts';
import { Html, html } from './html.ts';
import { type IconName, icon, iconButton } from './icons.ts';
import { on } from './on.ts';
import { render } from './render.ts';
import { isWritten } from './typed.ts';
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

/** A key or the pointer. The browser's own sign, the focus ring, stays after a click out of a field. */
let lastPress = '';
export function setUpMenus() {
  const note = ({ type }: Event) => {
    lastPress = type;
  };
  for (const type of ['keydown', 'pointerdown']) addEventListener(type, note, true);
}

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
  const isByKey = lastPress === 'keydown';
  (isByKey ? firstItem(element) : element).focus();
  // Whoever writes on after a right click means what was there before it, and not the item that begins like it.
  const isAside = !(at instanceof HTMLElement) && !isByKey;
  let word = '';
  on(element, 'keydown', {
    '*': (_, event) => {
      const { key } = event;
      if (moveInMenu(element, event)) word = '';
      if (!isWritten(event) || (key === ' ' && !word)) return;
      const isForItems = !isAside || document.activeElement !== element;
      if (key === 'Backspace') word = word.slice(0, -1);
      else if (key === ' ' || (isForItems && goTo(element, word + key))) word += key;
      else {
        popup.close();
        return writeFirst(word);
      }
      event.preventDefault(); // a blank after letters presses nothing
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

const itemsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>('.menu-item')];

/** Where the keys begin: at what is chosen now, if it's a choice. */
const firstItem = (menu: HTMLElement): HTMLElement =>
  menu.querySelector<HTMLElement>('.menu-item[aria-checked="true"]') ?? itemsOf(menu)[0] ?? menu;

/** Arrows, Home and End walk through the items. Answers whether the key did. */
function moveInMenu(menu: HTMLElement, event: KeyboardEvent): boolean {
  const items = itemsOf(menu);
  const at = items.indexOf(document.activeElement as HTMLElement);
  const next = {
    ArrowDown: items[(at + 1) % items.length],
    ArrowUp: items.at(at < 0 ? -1 : at - 1),
    Home: items[0],
    End: items.at(-1),
  }[event.key];
  if (event.key === 'Tab' && !hasMoreBeside(menu, event.shiftKey)) closePopup();
  if (!next) return false;
  event.preventDefault();
  next.focus();
  return true;
}

/**
 * What is typed goes to the item that begins with it, and the same letter again to the next one, but never to what takes
 * something away. Any other word isn't for the menu: it closes, and the word stands where the user was writing.
 */
function goTo(menu: HTMLElement, word: string): boolean {
  const items = itemsOf(menu);
  const letter = word.charAt(0);
  const isOneLetter = word === letter.repeat(word.length);
  const from = items.indexOf(document.activeElement as HTMLElement) + Number(isOneLetter);
  const wanted = fold(isOneLetter ? letter : word);
  const isMeant = (item: HTMLElement) => {
    const at = ` ${fold(item.textContent.trim())}`.indexOf(` ${wanted}`);
    // People are called by any of their names.
    return !item.matches('.danger') && (item.ariaChecked ? at >= 0 : at === 0);
  };
  const next = [...items.slice(from), ...items.slice(0, from)].find(isMeant);
  next?.focus();
  return !!next;
}

/** The letters that went to an item before belong to the one that is being pressed, wherever that goes now. */
function writeFirst(letters: string) {
  const write = () => {
    if (document.activeElement?.matches(':read-write')) document.execCommand('insertText', false, letters);
  };
  if (letters) addEventListener('keydown', write, { once: true });
}

/** The Tab key goes through what stands beside the items, and then leaves the menu. */
function hasMoreBeside(menu: HTMLElement, isBackwards: boolean): boolean {
  const direction = isBackwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return [...menu.querySelectorAll('[data-beside]')].some(
    button => document.activeElement!.compareDocumentPosition(button) & direction,
  );
}
