import { cut } from './cut.ts';

/**
 * UTF-16 units of a text that a model translates at once: the built-in one writes no longer answers, and a server has to be
 * done in half a minute.
 */
export const TRANSLATED_AT_ONCE = { builtin: 900, server: 4_000 };

/** Puts whole lines together until a chunk is full. Only a line that is longer than a chunk is cut. */
export function chunkText(text: string, maxChars: number): string[] {
  const chunks: string[] = [];
  let chunk = '';
  function close() {
    const full = chunk.trim();
    if (full) chunks.push(full);
    chunk = '';
  }
  function add(piece: string) {
    if (chunk.length + piece.length + 1 > maxChars) close();
    chunk += chunk && '\n';
    chunk += piece;
  }
  for (const line of text.split(/[\r\n]+/)) {
    let rest = line.trim();
    while (rest.length > maxChars) {
      const end = lengthOfPart(rest, maxChars);
      add(rest.slice(0, end));
      close();
      rest = rest.slice(end).trim();
    }
    if (rest) add(rest);
  }
  close();
  return chunks;
}

/** After the last sentence or word that fits, unless that leaves half of the room; then within a word. */
function lengthOfPart(line: string, maxChars: number): number {
  const breaks = [...line.slice(0, maxChars).matchAll(/\s(?=.)|[.;](?=\s)/g)];
  const last = breaks.at(-1)?.index ?? -1;
  if (last >= maxChars / 2) return last + 1;
  return cut(line, maxChars).length;
}
