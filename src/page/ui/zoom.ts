/**
 * Where the desktop can't zoom its window, the page is zoomed by its style. Pointers, rectangles and the window are
 * then still measured in the window's pixels: divide by this before they enter a style.
 */
export const pageZoom = (): number => document.documentElement.currentCSSZoom;
