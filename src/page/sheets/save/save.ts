import { t } from '../../ui/texts.ts';
import { askWorker } from '../ask-worker.ts';
import { copiedFmts } from '../numbers/format-ids.ts';
import { copyToSend } from '../reader/pace.ts';
import type { SaveAnswer, SaveOrder } from './save-worker.ts';

/** The workbook with its edited cells. Where a cell is the reason that it can't be written, the user learns which, and may go there. */
export async function saveSheets(
  order: Omit<SaveOrder, 'formats'>,
  goTo?: (ref: string) => void,
): Promise<Uint8Array> {
  const bytes = await copyToSend(order.bytes);
  const whole: SaveOrder = { ...order, bytes, formats: copiedFmts() };
  const answer = await askWorker<SaveAnswer>('save-worker.js', whole, [bytes.buffer]);
  if ('bytes' in answer) return answer.bytes;
  const { message, fault } = answer;
  const { ref, code } = fault ?? {};
  throw Object.assign(
    new Error(message),
    ref && code && { fvMessage: `${ref}: ${reasonOf(code)}` },
    ref && goTo && { actions: [{ label: t('fm.xr.goToCell'), run: () => goTo(ref) }] },
  );
}

const reasonOf = (code: NonNullable<Extract<SaveAnswer, { message: string }>['fault']>['code']): string =>
  code === 'locked' || code === 'array formula' || code === 'shared formula'
    ? t('fm.xr.readOnlyCell')
    : t(`fm.xr.fault.${code}`);
