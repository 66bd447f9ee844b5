/** The numbers of lists and notes, which no old Word file has in its text. */
import { formatNumber, ListCounter } from '../../../../shared/office/list-numbers.ts';
import type { StoryName } from './legacy-word.ts';
import { readLists } from './lists.ts';
import { type Streams, tableAt } from './properties.ts';
import { type DocumentText, textOf, unlessDamaged } from './text.ts';

/** Stands for a note's number, where it is referred to and in front of the note itself. */
const NOTE = 2;

interface Sign {
  at: number;
  text: string;
}

export function readNumbers(streams: Streams, { items, fonts }: DocumentText) {
  const lists = unlessDamaged(() => readLists(streams, fonts), undefined);
  const endnotes = unlessDamaged(() => readEndnotes(streams), new Set<number>());

  /** Each story counts for itself. */
  function* itemSigns(codes: Uint16Array, start: number): Generator<Sign> {
    const counter = new ListCounter(lists, () => undefined);
    for (const item of items) {
      const at = item.start - start;
      // The mark is gone where the paragraph is a part of a field's code.
      if (at < 0 || !codes[item.end - start]) continue;
      const number = counter.next(String(item.list), item.level);
      if (number) yield { at, text: item.end > item.start ? `${number} ` : number };
    }
  }
  function* noteSigns(name: StoryName, codes: Uint16Array): Generator<Sign> {
    let notes = 0;
    let notesAtEnd = 0;
    for (let at = codes.indexOf(NOTE); at >= 0; at = codes.indexOf(NOTE, at + 1)) {
      const isAtEnd = name === 'endnotes' || (name === 'body' && endnotes.has(at));
      yield { at, text: `[${isAtEnd ? formatNumber(++notesAtEnd, 'lowerRoman') : ++notes}]` };
    }
  }

  return {
    /** A story's text with its numbers. */
    insert(name: StoryName, codes: Uint16Array, start: number): string {
      const text = textOf(codes);
      const signs = [...itemSigns(codes, start), ...noteSigns(name, codes)].sort((a, b) => a.at - b.at);
      let end = 0;
      const pieces = signs.map(sign => {
        const before = text.slice(end, sign.at);
        end = sign.at;
        return before + sign.text;
      });
      return pieces.join('') + text.slice(end);
    },
  };
}

/** The places in the body that refer to endnotes. */
function readEndnotes(streams: Streams): Set<number> {
  const places = new Set<number>();
  if (!streams.layout.endnotes) return places;
  const table = tableAt(streams, streams.layout.endnotes);
  for (let at = 0; at + 10 <= table.length && places.size < table.length / 6 - 1; at += 4)
    places.add(table.readUInt32LE(at));
  return places;
}
