import { ZipError } from '../../shared/office/zip.ts';
import { t } from '../ui/texts.ts';
import type { FormatCtx, FormatHandle } from '../viewer/contract.ts';
import { buildRich } from './rich.ts';

/** Workbooks beyond the limits are shown by nobody here: another reader would only take more memory for them. */
const isBeyondLimits = (error: unknown) =>
  /^(?:tooBig|zipLimit|timeout)$/.test((error as { code?: string }).code ?? (error as Error).message);

const TOO_BIG = { error: 'tooBig' };

/** Shows a workbook with all its looks, or else its plain cells. */
export async function buildSheets(
  ctx: FormatCtx,
  data: Uint8Array,
  /** An old sheet is shown read-only, from what the spreadsheet library makes of it. */
  legacy?: 'xls' | 'ods',
): Promise<FormatHandle | undefined> {
  // The readers explain themselves in English.
  const unreadable = () => ({ fvMessage: t('fm.viewer.legacyFail', { ext: legacy ?? 'xlsx' }) });
  if (!legacy)
    try {
      return await buildRich(ctx, data);
    } catch (error) {
      if (ctx.stale()) return;
      console.warn('[FileViewer]', error);
      if (error instanceof ZipError && error.code === 'encrypted')
        throw { fvMessage: t('fm.convert.err.protected') };
      if (isBeyondLimits(error)) throw TOO_BIG;
    }
  const { buildBasic } = await import('./basic/basic.ts');
  if (ctx.stale()) return;
  try {
    return await buildBasic(ctx, data, legacy);
  } catch (error) {
    console.warn('[FileViewer]', error);
    throw isBeyondLimits(error) ? TOO_BIG : unreadable();
  }
}
