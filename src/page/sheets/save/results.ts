import { TextDecoder } from '../../../shared/web.ts';
import { columnOf } from '../reader/references.ts';
import { TagScanner } from '../reader/tag-scanner.ts';
import { type CellChange, cellContent } from './cell-xml.ts';
import { withAttributes } from './tags.ts';

const decoder = new TextDecoder();

interface Piece {
  start: number;
  end: number;
  text: string;
}

/**
 * Changes only the results in a row, whose cells all have their references. One rate may change a hundred thousand rows,
 * and reading each as a tree would take half a minute.
 */
export function* resultsInRow(
  bytes: Uint8Array,
  { start, end }: { start: number; end: number },
  results: ReadonlyMap<number, CellChange>,
  prefix: string,
): Generator<Piece> {
  const tags = new TagScanner(bytes, start, end);
  while (tags.next()) {
    if (tags.isEnd || tags.isSelf || !tags.is('c')) continue;
    const tag = { start: tags.start, end: tags.end };
    let [column, type, look] = [-1, '', tag];
    while (tags.nextAttr())
      if (tags.attrIs('r')) column = columnIn(bytes, tags.valueStart, tags.valueEnd);
      else if (tags.attrIs('s')) look = { start: tags.valueStart, end: tags.valueEnd };
      else if (tags.attrIs('t')) type = decoder.decode(bytes.subarray(tags.valueStart, tags.valueEnd));
    const change = results.get(column);
    if (!change) continue;
    const { type: t, content } = cellContent(change, prefix);
    const { style } = change;
    if ((t ?? '') === type && style && look !== tag) yield { ...look, text: String(style) };
    else if ((t ?? '') !== type || style) {
      const changed = { t, vm: null, ...(style && { s: String(style) }) };
      yield { ...tag, text: withAttributes(decoder.decode(bytes.subarray(tag.start, tag.end)), changed) };
    }
    // The old value, or else its place behind the formula.
    let [from, to] = [tag.end, tag.end];
    while (tags.next() && !(tags.isEnd && tags.is('c')))
      if (tags.is('v')) {
        if (!tags.isEnd) from = tags.start;
        if (tags.isEnd || tags.isSelf) to = tags.end;
      } else if (tags.is('f') && (tags.isEnd || tags.isSelf)) from = to = tags.end;
    yield { start: from, end: to, text: content };
  }
}

function columnIn(bytes: Uint8Array, from: number, to: number): number {
  let end = from;
  while (end < to && bytes[end]! > 57) end++;
  return columnOf(String.fromCharCode(...bytes.subarray(from, end)));
}
