import type { AiMode } from '../../../shared/bridge/assistant.ts';
import type { DocAiKind } from '../../../shared/bridge/content.ts';

/** How much text one question to the model holds, and how many of them one document may take. */
interface Limits {
  chunkChars: number;
  maxChunks: number;
}

/** The built-in model is small: text and answer share its memory, and a translation is as long as its text. */
const BUILTIN: Record<DocAiKind, Limits> = {
  summary: { chunkChars: 2200, maxChunks: 8 },
  translate: { chunkChars: 900, maxChunks: 6 },
  tasks: { chunkChars: 2200, maxChunks: 3 },
};
const SERVER: Record<DocAiKind, Limits> = {
  summary: { chunkChars: 12_000, maxChunks: 8 },
  translate: { chunkChars: 4000, maxChunks: 12 },
  tasks: { chunkChars: 12_000, maxChunks: 4 },
};

export const limitsFor = (kind: DocAiKind, mode: AiMode): Limits =>
  (mode === 'builtin' ? BUILTIN : SERVER)[kind];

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
      const cut = cutIn(rest, maxChars);
      add(rest.slice(0, cut));
      close();
      rest = rest.slice(cut).trim();
    }
    if (rest) add(rest);
  }
  close();
  return chunks;
}

/** After the last sentence or word that fits, unless that leaves half of the room; then within a word. */
function cutIn(line: string, maxChars: number): number {
  const breaks = [...line.slice(0, maxChars).matchAll(/\s(?=.)|[.;](?=\s)/g)];
  const last = breaks.at(-1)?.index ?? -1;
  if (last >= maxChars / 2) return last + 1;
  return /[\uD800-\uDBFF]/.test(line[maxChars - 1]!) ? maxChars - 1 : maxChars; // an emoji stays whole
}

/** What of a text is sent. Both counts are of what the chunks hold. */
export function planDocAi(text: string, kind: DocAiKind, mode: AiMode) {
  const { chunkChars, maxChunks } = limitsFor(kind, mode);
  const all = chunkText(text, chunkChars);
  const chunks = all.slice(0, maxChunks);
  return {
    chunks,
    truncated: all.length > maxChunks,
    totalChars: charsOf(all),
    usedChars: charsOf(chunks),
  };
}
const charsOf = (chunks: string[]) => chunks.reduce((sum, chunk) => sum + chunk.length, 0);
