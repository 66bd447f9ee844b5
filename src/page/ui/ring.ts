/** Draws a ring around an element that fades away, so that the eye finds it; `inset` where it has no room outside. */
export function ringAround(element: Element, inset: 'inset' | '' = '') {
  const ring = (color: string) =>
    // A shadow within would lie behind a picture.
    inset ? { outline: `2px solid ${color}`, outlineOffset: '-2px' } : { boxShadow: `0 0 0 2px ${color}` };
  element.animate([ring('var(--accent)'), ring('transparent')], { duration: 1600, easing: 'ease-in' });
}
