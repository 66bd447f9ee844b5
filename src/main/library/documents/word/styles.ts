/** What the styles of an old Word file say, as far as the text depends on it. */
import { SINCE_97 } from './layout.ts';
import {
  characterProperties,
  type ListPlace,
  paragraphProperties,
  type Streams,
  tableAt,
} from './properties.ts';

const PARAGRAPH_STYLE = 1;
const CHARACTER_STYLE = 2;
const NO_STYLE = 0xfff;
/** Styles build on others. A damaged list may let them do so in a circle. */
const MAX_DEPTH = 12;

interface Look extends ListPlace {
  font?: number;
}
interface Style extends Look {
  base: number;
}

export interface Styles {
  /** What a style says itself, or the nearest of those that it builds on. */
  look(style: number | undefined, what: keyof Look): number | undefined;
  /** The font where no style names one. */
  font: number;
}
export const NO_STYLES: Styles = { look: () => undefined, font: -1 };

export function readStyles(streams: Streams): Styles {
  const table = tableAt(streams, streams.layout.styles);
  const header = table.readUInt16LE(0);
  const baseSize = table.readUInt16LE(4);
  const styles: Style[] = [];
  for (let at = header + 2; at + 2 <= table.length && styles.length < NO_STYLE; ) {
    const size = table.readUInt16LE(at);
    styles.push(readStyle(table.subarray(at + 2, at + 2 + size), baseSize, streams));
    at += 2 + size;
  }
  return {
    font: table.readUInt16LE(14),
    look(style, what) {
      for (let depth = 0; depth < MAX_DEPTH && style !== undefined; depth++) {
        const found = styles[style];
        if (found?.[what] !== undefined) return found[what];
        style = found?.base;
      }
    },
  };
}

function readStyle(style: Buffer, baseSize: number, { layout }: Streams): Style {
  if (style.length < baseSize + 2) return { base: NO_STYLE };
  const kind = style.readUInt16LE(2) & 15;
  const base = style.readUInt16LE(2) >> 4;
  // Behind the name stand the properties of the paragraph, if it is a style for those, and of its characters.
  let at =
    baseSize + (layout === SINCE_97 ? 2 + style.readUInt16LE(baseSize) * 2 + 2 : 1 + style[baseSize]! + 1);
  function properties(): Buffer {
    at += at & 1;
    const start = at + 2;
    at = start + (start <= style.length ? style.readUInt16LE(at) : 0);
    return style.subarray(start, at);
  }
  const found: Style = { base };
  if (kind === PARAGRAPH_STYLE) {
    const { list, level } = paragraphProperties(properties(), layout.modifiers);
    Object.assign(found, { list, level });
  }
  if (kind === PARAGRAPH_STYLE || kind === CHARACTER_STYLE)
    found.font = characterProperties(properties(), layout.modifiers).font;
  return found;
}
