/**
 * Where the desktop can't zoom its window, the page is zoomed by its style. Pointers, rectangles and the window are
 * then still measured in the window's pixels: divide by this before they enter a style.
 */
export const pageZoom = (): number => document.documentElement.currentCSSZoom;

/** How far below the upper edge of a view a part of it begins or ends, in the pixels by which the view scrolls. */
export const fromTop = (view: Element, part: Element | Range, side: 'top' | 'bottom' = 'top'): number =>
  (part.getBoundingClientRect()[side] - view.getBoundingClientRect().top) / pageZoom();
