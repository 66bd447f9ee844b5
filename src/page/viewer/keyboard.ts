/** Nobody looks for a cross first. */
const FOCUSABLE = 'button:not(:disabled, [data-close]), textarea, [tabindex="0"]';

/**
 * Where the keyboard goes in a viewer. `root.focus()` leads to where somebody was in the view, F6 there, to what stands
 * above it and on to a list beside it, and the page keys turn its pages from wherever they are pressed.
 */
export function leadKeyboard(root: HTMLElement) {
  /** Whoever holds the viewer has a head of its own above it. */
  const around = root.closest(':has(> header)') ?? root;
  /** Each load has one of its own. */
  const body = () => root.querySelector<HTMLElement>('.fv-body')!;
  const isInView = (element: Element | null) => body().contains(element);
  const isInFront = () => root.checkVisibility() && !root.closest('[inert]');
  const findField = (...panes: string[]) =>
    panes
      .flatMap(pane => [...around.querySelectorAll<HTMLElement>(`${pane} :is(${FOCUSABLE})`)])
      .find(field => field.checkVisibility());

  let lastInView: HTMLElement | undefined;
  root.addEventListener('focusin', ({ target }) => {
    const field = target as HTMLElement;
    if (isInView(field) && !field.matches('button, .fv-body')) lastInView = field;
  });
  root.focus = () => {
    const focused = document.activeElement;
    if (isInView(focused) && focused !== body()) return;
    const field = lastInView?.checkVisibility() ? lastInView : findField('.fv-body');
    if (field) field.focus({ preventScroll: true });
    else waitForView();
  };
  /** The body has the focus until there is a view to give it to. */
  function waitForView() {
    body().tabIndex = -1;
    body().focus({ preventScroll: true });
  }

  /** The view may keep the Tab key to itself. */
  function changePane(event: KeyboardEvent) {
    if (event.key !== 'F6' || event.defaultPrevented || !isInFront()) return;
    event.preventDefault();
    const focused = document.activeElement!;
    const above = findField('.fv-banners', ':scope > header [class$="-actions"]', '.fv-bar');
    const beside = focused.closest('aside') ? undefined : findField('aside [role="listbox"]');
    if (isInView(focused)) above?.focus();
    else if (beside && around.contains(focused)) beside.focus();
    else root.focus();
  }
  /** What stands around the view and is too long for its place turns its own pages. */
  function isScrolled(part: Element): boolean {
    if (part === around || !around.contains(part)) return false;
    const isLonger = part.scrollHeight > part.clientHeight;
    return (isLonger && getComputedStyle(part).overflowY === 'auto') || isScrolled(part.parentElement!);
  }
  /** Also from the list beside it, or the field in which it was searched for. */
  function turnPage(event: KeyboardEvent) {
    const target = event.target as Element;
    if (!/^Page(Up|Down)$/.test(event.key) || isInView(target) || !isInFront()) return;
    if (target.closest('textarea, .menu') || isScrolled(target)) return;
    if (body().querySelector(':scope > .fv-card')) return; // there is nothing to read
    event.stopImmediatePropagation();
    root.focus();
    // What the view has no use for itself, the browser does where the focus is now.
    if (!document.activeElement!.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
  }
  const keys = new AbortController();
  addEventListener('keydown', changePane, keys);
  addEventListener('keydown', turnPage, { capture: true, signal: keys.signal });

  return { waitForView, stop: () => keys.abort() };
}
