import type { FormatCtx, FormatHandle } from '../viewer/contract.ts';
import { faultOf, unreadable } from '../viewer/refusals.ts';
import { buildRich } from './rich.ts';

/** Shows a workbook with all its looks, or else its plain cells. */
export async function buildSheets(
  ctx: FormatCtx,
  data: Uint8Array,
  ext: string,
): Promise<FormatHandle | undefined> {
  /** An old sheet is shown read-only, from what the spreadsheet library makes of it. */
  const legacy = ext === 'xls' || ext === 'ods' ? ext : undefined;
  if (!legacy)
    try {
      return await buildRich(ctx, data);
    } catch (error) {
      if (ctx.stale()) return;
      // Of one beyond the limits another reader would only take more memory.
      const why = unreadable(error, 'xlsx');
      if (faultOf(error) !== 'damaged') throw why;
    }
  const { buildBasic } = await import('./basic/basic.ts');
  if (ctx.stale()) return;
  try {
    return await buildBasic(ctx, data, legacy);
  } catch (error) {
    throw unreadable(error, legacy ?? 'xlsx');
  }
}
