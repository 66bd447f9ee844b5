/*
 * Works out what a table adds to the look of one cell: fill, text colour, bold, lines and whether
 * a filter button belongs there. `tableLayer` finds the table around the cell, gets its style from
 * the workbook's own or from the built-in families, and keeps that in `styles` by table object.
 * The row decides between the header, totals and body looks. The outline is then laid on the first
 * and last rows, and what has no value is dropped.
 */
import { keptAt } from '../../../shared/maps.ts';
import { applyTint } from '../../../shared/office/colors.ts';
import type { BookEnv, DiffStyle, Sheet, Table } from '../types.ts';
import { inRange } from './references.ts';

type Color = string | null | undefined;

interface TableStyle {
  header: { fill?: Color; color?: Color; bold?: boolean; bottom?: Color };
  /** The fill of every other row, and of those between them. */
  band?: Color;
  band2?: Color;
  /** The line under each row, and those above the first and below the last. */
  border?: Color;
  outline?: Color;
  font?: Color;
}

/** What a table lays under the look of a cell. */
export interface TableLayer {
  fill?: string;
  color?: string;
  bold?: boolean;
  /** Colours of lines below and above. */
  borderB?: string;
  borderT?: string;
  filterBtn: boolean;
}

function tableStyleFor({ style }: Table, env: BookEnv): TableStyle | null {
  // The workbook's own styles go first, so one with a built-in name replaces the built-in.
  const custom = env.tableStyles.get(style);
  if (custom) return customStyle(custom);
  // `TableStyleMedium9` gives `Medium` and 9, so index 8. A name that doesn't match leaves both
  // undefined, and the table gets no style.
  const [, family, number] = /^TableStyle(Light|Medium|Dark)(\d+)$/.exec(style) ?? [];
  return family && Number(number) > 0 ? builtInStyle(family, Number(number) - 1, env) : null;
}

function customStyle(elements: Map<string, DiffStyle>): TableStyle {
  const header = elements.get('headerRow');
  const whole = elements.get('wholeTable');
  return {
    header: {
      fill: header?.fill?.bg,
      color: header?.font?.color,
      bold: header?.font?.b,
      bottom: header?.border?.b?.color,
    },
    band: elements.get('firstRowStripe')?.fill?.bg ?? whole?.fill?.bg,
    band2: whole?.fill?.bg ?? elements.get('secondRowStripe')?.fill?.bg,
    border: whole?.border?.b?.color ?? whole?.border?.t?.color,
    font: whole?.font?.color,
  };
}

/** Each seven styles have one form, in black and the theme's six accents. */
function builtInStyle(family: string, index: number, { theme }: BookEnv): TableStyle {
  // Index 8 gives accent 1 and form 1: the second form in the first accent colour. Accent 0 is the
  // black variant.
  const accent = index % 7;
  // Held at 3 because there are four forms to choose from; higher numbers take the last one.
  const form = Math.min(3, Math.floor(index / 7));
  // The accents begin at place 4 of the theme's list, behind the two light and two dark colours,
  // so accent 1 is `theme[4]`.
  const tint = (by: number) => `#${applyTint(accent ? theme[accent + 3]! : '000000', by)}`;
  const white = '#FFFFFF';
  const [full, light] = [tint(0), tint(accent ? 0.8 : 0.85)];
  const solid = { fill: full, color: white, bold: true };
  const bold = { bold: true };
  if (family === 'Dark')
    return { header: { ...solid, fill: '#000000' }, band: tint(-0.25), band2: full, font: white };
  if (family === 'Light')
    return [
      { header: { ...bold, bottom: full }, band: light, outline: full },
      { header: { ...solid, bottom: full }, band: light, outline: full },
      { header: { ...bold, bottom: full }, band: light, border: tint(0.4), outline: full },
      { header: { ...bold, bottom: full }, band: light, outline: full },
    ][form]!;
  return [
    { header: solid, band: light, border: tint(0.4) },
    { header: solid, band: light, border: white },
    { header: solid, band: tint(0.6), band2: tint(0.8), border: white },
    { header: { ...bold, fill: tint(0.6) }, band: tint(0.8), band2: tint(0.9) },
  ][form]!;
}

/**
 * Keyed weakly, so an entry goes when its table does. A null is a result too: the table has no
 * known style.
 */
const styles = new WeakMap<Table, TableStyle | null>();

export function tableLayer(sheet: Sheet, r: number, c: number, env: BookEnv): TableLayer | null {
  // Where tables overlap, the first in the list counts.
  const table = sheet.tables.find(({ g }) => inRange(g, r, c));
  if (!table) return null;
  const { g, header, totals, filter } = table;
  const style = keptAt(styles, table, () => tableStyleFor(table, env));
  const isHeader = header > 0 && r === g.r0;
  const filterBtn = filter && isHeader;
  // Without a style the table still needs its filter buttons in the header.
  if (!style) return filterBtn ? { filterBtn } : null;
  const isTotals = !isHeader && totals > 0 && r === g.r1;
  const look = isHeader ? headerLook(style) : isTotals ? totalsLook(style) : bodyLook(style, table, r, c);
  // The totals row may have set its own line above, which then stays, even if the table has no
  // other row.
  if (r === g.r0) look.borderT ??= style.outline;
  // Below the last row it's the reverse: the outline replaces the line between rows.
  if (r === g.r1) look.borderB = style.outline ?? look.borderB;
  // Drops undefined, null and false, so the layer holds only what the table really sets.
  const set = Object.entries(look).filter(([, value]) => value);
  return { ...Object.fromEntries(set), filterBtn };
}

type Look = { [K in keyof TableLayer]?: TableLayer[K] | null };

const headerLook = ({ header }: TableStyle): Look => ({
  fill: header.fill,
  color: header.color,
  bold: header.bold,
  borderB: header.bottom,
});
const totalsLook = ({ header, outline, font }: TableStyle): Look => ({
  bold: true,
  borderT: header.fill ?? outline ?? '#000000',
  color: font,
});
function bodyLook(style: TableStyle, table: Table, r: number, c: number): Look {
  const { g, header, rowStripes, firstCol, lastCol } = table;
  // Counts from the first row below the header: with a header in row 3, row 4 gives 0 and is a
  // band, row 5 gives 1 and isn't. With stripes off, no row is a band and all take `band2`.
  const isBand = rowStripes && (r - g.r0 - (header > 0 ? 1 : 0)) % 2 === 0;
  return {
    fill: isBand ? style.band : style.band2,
    color: style.font,
    bold: (firstCol && c === g.c0) || (lastCol && c === g.c1),
    borderB: style.border,
  };
}
