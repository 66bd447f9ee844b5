import { t } from '../ui/texts.ts';
import type { EditsBySheet } from './edits/cell-edits.ts';
import { patchXlsx } from './save/patch.ts';
import { SaveFault } from './save/row.ts';

/** The workbook with its edited cells. Where a cell is the reason that it can't be written, the user learns which. */
export async function saveSheets(
  bytes: Uint8Array,
  edits: EditsBySheet,
  names: readonly string[],
): Promise<Uint8Array> {
  try {
    return await patchXlsx(bytes, edits, names);
  } catch (error) {
    if (!(error instanceof SaveFault)) throw error;
    const { code, ref } = error;
    const reason =
      code === 'blank' || code === 'open' || code === 'semicolon'
        ? t(`fm.xr.fault.${code}`)
        : t('fm.xr.readOnlyCell');
    throw Object.assign(error, { fvMessage: `${ref}: ${reason}` });
  }
}
