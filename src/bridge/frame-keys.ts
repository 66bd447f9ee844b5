/** A key that a document's frame hands over is for whatever stands around it. */
export const pressAgain = ({ type, ...key }: KeyboardEventInit & { type: string }) =>
  document.activeElement?.dispatchEvent(new KeyboardEvent(type, { ...key, bubbles: true, cancelable: true }));
