/** Cuts the text of a document into passages that are short enough to have one meaning. */
import type { DocLoc } from '../../../shared/assistant.ts';
import { DEFAULT_LIMITS, type IndexLimits } from '../deps.ts';
import type { DocSegment } from './result.ts';

export interface DocChunk {
  loc: DocLoc | null;
  text: string;
}
export type ChunkLimits = Pick<IndexLimits, 'chunkChars' | 'chunkMax' | 'overlapChars'> & {
  maxChunks: number;
};

/** Where a long paragraph is cut best, the best first. What ends the left piece stays with it. */
const BREAKS = [/[.!?\u3002\u061f][\s"'\u201d)]*\s/g, /[;:,]\s/g, /\s/g];

/** Lines to write on, and the dots before a page number. They mean nothing, and each may cost a model as much as a word. */
const FILLERS = /([._…=*-])(?: ?\1){3,}/g;

/** Pieces that together are the text, none longer than `max`. */
export function hardSplit(text: string, max: number): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > max) {
    const length = bestBreak(text.slice(start, start + max)) ?? max;
    pieces.push(text.slice(start, start + length));
    start += length;
  }
  if (start < text.length) pieces.push(text.slice(start));
  return pieces;
}

/** Only in the second half, or pieces would be too short. */
function bestBreak(window: string): number | undefined {
  for (const pattern of BREAKS) {
    let end = 0;
    for (const found of window.matchAll(pattern)) end = found.index + found[0].length;
    if (end > window.length / 2) return end;
  }
}

/** `truncated`: there was text for more passages than wanted. */
export function chunkSegments(
  segments: Iterable<DocSegment>,
  limits: Partial<ChunkLimits> = {},
): { chunks: DocChunk[]; truncated: boolean } {
  const { chunkChars, maxChunks, ...rest } = { ...DEFAULT_LIMITS, maxChunks: 300, ...limits };
  const chunkMax = Math.max(rest.chunkMax, chunkChars);
  const overlap = Math.min(rest.overlapChars, Math.floor(chunkChars / 3));
  const chunks: DocChunk[] = [];
  let text = '';
  let loc: DocLoc | null = null;
  /** Else the text is only what the last passage ended with. */
  let hasNew = false;

  /** False when there is no room for the passage. */
  function flush(keptChars: number): boolean {
    if (hasNew) {
      if (chunks.length >= maxChunks) return false;
      chunks.push({ loc, text: text.trim() });
    }
    text = tailOf(text, keptChars);
    hasNew = false;
    return true;
  }

  let before: DocSegment | undefined;
  for (const segment of segments) {
    if (before && isApart(before.loc, segment.loc) && !flush(0)) return { chunks, truncated: true };
    before = segment;
    for (const piece of piecesOf(segment.text, chunkChars, chunkMax)) {
      const isFull = hasNew && text.length + 1 + piece.length > chunkChars;
      if (isFull && !flush(overlap)) return { chunks, truncated: true };
      loc = hasNew ? mergeLoc(loc, segment.loc) : segment.loc;
      text = text ? `${text}\n${piece}` : piece;
      hasNew = true;
    }
  }
  return { truncated: !flush(0), chunks };
}

/** Pages and slides go on into each other; each sheet is a thing of its own. */
const isApart = (a: DocLoc | null, b: DocLoc | null) => a?.k === 'sheet' || b?.k === 'sheet' || a?.k !== b?.k;

function* piecesOf(text: string, chunkChars: number, chunkMax: number): Generator<string> {
  for (const line of text.split(/\n+/)) {
    const paragraph = line
      .replace(/[ \t\u00a0]+/g, ' ')
      .replace(FILLERS, '$1$1$1')
      .trim();
    if (paragraph.length > chunkMax) yield* hardSplit(paragraph, chunkChars);
    else if (paragraph) yield paragraph;
  }
}

/** The end of a passage, with which the next one begins, from a word's beginning on. A short one gives nothing. */
function tailOf(text: string, chars: number): string {
  if (chars <= 0 || text.length <= chars) return '';
  const tail = text.slice(-chars);
  const blank = tail.search(/\s/);
  return blank >= 0 && blank < chars / 2 ? tail.slice(blank + 1) : tail;
}

function mergeLoc(a: DocLoc | null, b: DocLoc | null): DocLoc | null {
  if (!a || !b || a.k !== b.k || a.k === 'sheet') return a;
  const last = Math.max(b.n2 ?? b.n, a.n2 ?? a.n);
  return last > a.n ? { k: a.k, n: a.n, n2: last } : a;
}
