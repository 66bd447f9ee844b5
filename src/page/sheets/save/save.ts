import { t } from '../../ui/texts.ts';
import type { SaveAnswer, SaveOrder } from './save-worker.ts';

/** The workbook with its edited cells. Where a cell is the reason that it can't be written, the user learns which. */
export async function saveSheets(order: SaveOrder): Promise<Uint8Array> {
  const worker = new Worker('save-worker.js', { type: 'module' });
  try {
    const answer = await new Promise<SaveAnswer>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<SaveAnswer>) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message || 'the writer of sheets ended'));
      worker.postMessage(order);
    });
    if ('bytes' in answer) return answer.bytes;
    const { message, fault } = answer;
    throw Object.assign(new Error(message), fault && { fvMessage: `${fault.ref}: ${reasonOf(fault.code)}` });
  } finally {
    worker.terminate();
  }
}

const reasonOf = (code: NonNullable<Extract<SaveAnswer, { message: string }>['fault']>['code']): string =>
  code === 'blank' || code === 'open' || code === 'semicolon'
    ? t(`fm.xr.fault.${code}`)
    : t('fm.xr.readOnlyCell');
