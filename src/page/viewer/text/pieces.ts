import { cut } from '../../../shared/cut.ts';

const PIECE_CHARS = 2500;

export const endsLine = (text: string) => text.endsWith('\n') || text.endsWith('\r');

/**
 * Cuts a long text where lines end, so that a change costs the work of one piece and not of the whole text; only a line
 * that is too long is cut within. Joined, the pieces are the text again. At the end of a document the last piece is the
 * last line, which may be empty.
 */
export function cutText(text: string, isEnd: boolean): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > PIECE_CHARS) {
    let piece = text.slice(start, start + PIECE_CHARS);
    const lineEnd = Math.max(piece.lastIndexOf('\n'), piece.lastIndexOf('\r')) + 1;
    if (lineEnd) piece = piece.slice(0, lineEnd);
    else if (endsLine(text[start + PIECE_CHARS]!)) piece += text[start + PIECE_CHARS];
    else piece = cut(piece, PIECE_CHARS);
    pieces.push(piece);
    start += piece.length;
  }
  if (start < text.length) pieces.push(text.slice(start));
  if (isEnd && (!pieces.length || endsLine(text))) pieces.push('');
  return pieces;
}
