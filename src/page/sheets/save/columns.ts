import { elems, parseNodes } from '../../../shared/office/xml-nodes.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';
import { filled, withAttributes } from './tags.ts';

/**
 * The list of a sheet's columns where some are wider. "bestFit" says that nobody has chosen the width: other programs let such a column
 * grow, too.
 */
export function withWidths(source: string, widths: ReadonlyMap<number, number>): string {
  const list = elems(parseNodes(source))[0]!;
  const part = (tag: string, min: number, max: number) => ({
    min,
    max,
    tag: withAttributes(tag, { min: String(min), max: String(max) }),
  });
  let columns = elems(list).map(({ start, end, attrs }) => {
    const [min, max] = ['min', 'max'].map(name => Number(attrMap(attrs).get(name)));
    return { min: min!, max: max!, tag: source.slice(start, end) };
  });
  for (const [c, width] of widths) {
    const own = c + 1;
    const column = columns.find(({ min, max }) => min <= own && own <= max);
    const { min, max, tag } = column ?? { min: own, max: own, tag: `<${list.name.slice(0, -1)}/>` };
    const widest = Math.max(width, Number(/\swidth="([\d.]+)"/.exec(tag)?.[1] ?? 0));
    const grown = withAttributes(tag, { width: String(widest), bestFit: '1', customWidth: '1' });
    columns = [
      ...columns.filter(other => other !== column),
      ...(min < own ? [part(tag, min, own - 1)] : []),
      part(grown, own, own),
      ...(max > own ? [part(tag, own + 1, max)] : []),
    ];
  }
  columns.sort((a, b) => a.min - b.min);
  return filled(source.slice(list.start, list.openEnd), columns.map(({ tag }) => tag).join(''));
}
