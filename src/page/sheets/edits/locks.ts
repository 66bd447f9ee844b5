import { openZip } from '../../../shared/office/zip.ts';
import { checkPackageMatches, lockedCellsForSheet, readXlsxPackage } from '../save/package.ts';
import type { Range } from '../types.ts';

/** Knows which cells other parts of the workbook rely on, sheet by sheet. Saving asks again. */
export class Locks {
  /** Why nothing can be written into the package. */
  refusal: unknown;
  private readonly known = new Map<number, readonly Range[]>();
  constructor(
    private readonly bytes: () => Uint8Array,
    /** Of all sheets, as they were read. */
    private readonly names: () => string[],
  ) {}

  /** Null until that is known, and when nothing can be written. */
  of(sheet: number): readonly Range[] | null {
    return this.known.get(sheet) ?? null;
  }

  async prepare(sheet: number): Promise<void> {
    if (this.known.has(sheet) || this.refusal) return;
    try {
      const zip = openZip(this.bytes());
      const found = await readXlsxPackage(zip);
      checkPackageMatches(found, this.names());
      const path = found.sheets[sheet]?.path;
      this.known.set(sheet, path ? await lockedCellsForSheet(zip, path).catch(() => []) : []);
    } catch (error) {
      this.refusal = error;
    }
  }
}
