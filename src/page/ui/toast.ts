import { html } from './html.ts';
import { render } from './render.ts';
import { t } from './texts.ts';
import { pageZoom } from './zoom.ts';

const SHOWN_MS = 3200;
/** What has ended by then needs no word. */
const SOON_MS = 300;
const GAP = 12;

/** Says something in passing, above the bottom edge; a newer toast lies over an older one. */
export function appToast(message: string) {
  const toast = show(message);
  setTimeout(() => toast.remove(), SHOWN_MS);
}

/** Says what the user waits for, until it has ended. */
export async function toastWhile<T>(message: string, work: Promise<T>): Promise<T> {
  let toast: HTMLElement | undefined;
  const timer = setTimeout(() => {
    toast = show(message);
  }, SOON_MS);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    toast?.remove();
  }
}

function show(message: string): HTMLElement {
  const toast = document.createElement('div');
  toast.className = 'toast';
  render(toast, html`${message}`);
  document.getElementById('toasts')!.append(toast);
  place(toast);
  return toast;
}

function place(toast: HTMLElement) {
  leaveFieldsFree(toast);
  leaveUncovered(toast); // which may be out of its way by now
}

/** What lies below the toasts has changed. */
export function placeToasts() {
  for (const toast of document.querySelectorAll<HTMLElement>('.toast')) {
    toast.style.translate = '';
    toast.style.bottom = '';
    place(toast);
  }
}

/**
 * What has `data-uncovered` is what the toast is about, or what the user does something with next; of messages that is the
 * last. The toast lies beside it, and above it where there is no room.
 */
function leaveUncovered(toast: HTMLElement) {
  const shown = [...document.querySelectorAll('[data-uncovered]')]
    .findLast(one => one.checkVisibility())
    ?.getBoundingClientRect();
  const own = toast.getBoundingClientRect();
  if (!shown?.height || !meets(shown, own)) return;
  const { clientWidth } = document.documentElement;
  const way = [shown.right + GAP - own.left, shown.left - GAP - own.right].find(
    way => own.left + way >= GAP && own.right + way <= clientWidth - GAP,
  );
  if (way !== undefined) toast.style.translate = `${way / pageZoom()}px`;
  else if (shown.top > own.height + GAP) raise(toast, shown.top);
}

/** Whoever has written something there writes on in a moment. Fields that fill the window can't be left free. */
function leaveFieldsFree(toast: HTMLElement) {
  const own = toast.getBoundingClientRect();
  // A long document may hold thousands; asked where they are, the browser would lay out those out of sight, too.
  const tops = [...document.querySelectorAll('input, textarea, [contenteditable]')]
    .filter(field => field.checkVisibility({ contentVisibilityAuto: true }))
    .map(field => field.getBoundingClientRect())
    .filter(field => meets(field, own) && field.top > document.documentElement.clientHeight / 2)
    .map(({ top }) => top);
  if (tops.length) raise(toast, Math.min(...tops));
}

const meets = (one: DOMRect, other: DOMRect) =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;

function raise(toast: HTMLElement, top: number) {
  toast.style.bottom = `${(document.documentElement.clientHeight - top) / pageZoom() + GAP}px`;
}

/** Where the demo has nothing to show for what was pressed. */
export const tellDemo = () => appToast(t('app.notInDemo'));
