import { openZip } from '../../../shared/office/zip.ts';
import { checkPackageMatches, lockedCellsForSheet, readXlsxPackage } from '../save/package.ts';
import type { Range } from '../types.ts';

interface Deps {
  bytes(): Uint8Array;
  /** Of all sheets, as they were read. */
  names(): string[];
  /** The package isn't what was read, so nothing can be written into it. */
  refused(error: unknown): void;
}

/** Knows which cells mustn't be edited, sheet by sheet. Until it does, none; saving asks again. */
export class Locks {
  isRefused = false;
  private readonly known = new Map<number, readonly Range[]>();
  private hasMatched = false;
  constructor(private readonly deps: Deps) {}

  of(sheet: number): readonly Range[] {
    return this.known.get(sheet) ?? [];
  }

  async prepare(sheet: number): Promise<void> {
    if (this.known.has(sheet) || this.isRefused) return;
    this.known.set(sheet, []);
    try {
      const zip = openZip(this.deps.bytes());
      const found = await readXlsxPackage(zip);
      checkPackageMatches(found, this.deps.names());
      this.hasMatched = true;
      const path = found.sheets[sheet]?.path;
      if (path) this.known.set(sheet, await lockedCellsForSheet(zip, path));
    } catch (error) {
      this.known.delete(sheet);
      // Once it was the right package, a later try may do better.
      if (this.hasMatched || this.isRefused) return;
      this.isRefused = true;
      this.deps.refused(error);
    }
  }
}
