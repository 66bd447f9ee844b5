import type { SheetEdits } from '../edits/sheet-edits.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { ConditionalFormats } from '../reader/conditional/formats.ts';
import { type TableLayer, tableLayer } from '../reader/table-style.ts';
import type { Book, Border, BorderSide, CellStyle, ConditionalLook, Sheet } from '../types.ts';

/** The looks that lie over each other in a cell: its own, that of its table, and what conditions add. */
export class Looks {
  readonly conditional: ConditionalFormats | null;
  private readonly hasTables: boolean;
  /** The last column with a style of its own is the last entry. */
  private readonly columnStyles: Uint32Array;

  constructor(
    private readonly book: Book,
    private readonly sheet: Sheet,
    private readonly edits: Pick<SheetEdits, 'newStyle'>,
    changed?: Changed,
    before?: Looks,
  ) {
    this.conditional = sheet.cf.length ? new ConditionalFormats(sheet, changed, before?.conditional) : null;
    this.hasTables = sheet.tables.length > 0;
    const styled = sheet.cols.filter(({ style }) => style);
    this.columnStyles = new Uint32Array(styled.reduce((most, { max }) => Math.max(most, max + 1), 0));
    // Of entries that overlap, the first counts.
    for (const { min, max, style } of styled.reverse()) this.columnStyles.fill(style, min, max + 1);
  }

  style(r: number, c: number, at = this.sheet.cells.find(r, c)): CellStyle {
    const own = () =>
      at >= 0 ? this.sheet.cells.style(at) : this.sheet.rowMeta.get(r)?.s || this.columnStyles[c] || 0;
    return this.book.xf(this.edits.newStyle(r, c) ?? own());
  }
  table(r: number, c: number): TableLayer | null {
    return this.hasTables ? tableLayer(this.sheet, r, c, this.book.env) : null;
  }
  condition(r: number, c: number): ConditionalLook | null {
    return this.conditional?.at(r, c) ?? null;
  }

  /** What a condition says wins over the cell's style, and both win over the table. */
  borders(r: number, c: number): Border {
    if (r < 0 || c < 0) return {};
    const own = this.style(r, c).border;
    const conditional = this.conditional?.hasBorders ? this.condition(r, c)?.border : undefined;
    const table = this.table(r, c);
    if (!conditional && !table) return own ?? {};
    const borders = { ...own, ...conditional };
    if (table?.borderB) borders.b ??= thin(table.borderB);
    if (table?.borderT) borders.t ??= thin(table.borderT);
    return borders;
  }
  /** Whether the cell covers the grid around it. */
  hasBox(r: number, c: number): boolean {
    if (r < 0 || c < 0) return false;
    if (this.style(r, c).hasBox) return true;
    const table = this.table(r, c);
    return !!(table?.fill || table?.borderB || table?.borderT);
  }
}

const thin = (color: string): BorderSide => ({ w: 1, css: 'solid', color });

/** Of two cells' lines along one edge the wider one is seen. */
export const stronger = (first: BorderSide | undefined, second: BorderSide | undefined) =>
  (second?.w ?? 0) > (first?.w ?? 0) ? second : first;
