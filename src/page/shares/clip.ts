/** For names inside a sentence. A name in a line of its own ends where the line does. */
export const clip = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 1)}…` : text;
