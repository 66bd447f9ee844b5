/** What a workbook may hold. A small file can unpack to more than any computer has. */
import { UNPACKED } from '../../../shared/office/limits.ts';
import { MIB } from '../../../shared/units.ts';

export const LIM = {
  /** Unpacked bytes: of a worksheet or the shared texts, of any other part, and of all together. */
  part: UNPACKED.main,
  small: UNPACKED.part,
  total: UNPACKED.total,
  media: 12 * MIB,
  mediaTotal: 64 * MIB,
  chart: 8 * MIB,
  /** In points, and in characters. */
  rowHeight: 409.5,
  columnWidth: 255,
  sheets: 5000,
  names: 50_000,
  /** Fonts, fills, cell formats and so on, of each kind. */
  styles: 65_536,
  cells: 4_000_000,
  sst: 3_000_000,
  merges: 300_000,
  hyperlinks: 200_000,
  comments: 50_000,
  cfRules: 3000,
  dv: 5000,
  drawings: 3000,
  timeMs: 120_000,
};

/** `ZipError` tells the same way what is wrong with the package itself. */
type SheetFault = 'notXlsx' | 'noSheets' | 'noSheet' | 'noVisibleSheet' | 'timeout';
export class XrError extends Error {
  readonly code: SheetFault;
  constructor(code: SheetFault) {
    super(code);
    this.code = code;
  }
}
