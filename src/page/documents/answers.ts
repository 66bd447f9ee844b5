/** What the back end refused, in words. */
import type { FmFailure, FmResult } from '../../shared/bridge/library.ts';
import { answered } from '../ui/answered.ts';
import { t, textOf } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { systemText } from '../viewer/cards.ts';

const KNOWN = ['denied', 'notFound', 'busy'];

export const refusalText = ({ error = '', message }: Partial<FmFailure> = {}): string =>
  KNOWN.includes(error)
    ? textOf(`fm.err.${error}`)
    : t('fm.err.generic', { msg: systemText(message || error) });

/** The answer; after a refusal the user is told, and it is null: `if (!(await done(API.fm.open(path)))) return;` */
export async function done<T>(asked: Promise<FmResult<T>>): Promise<({ ok: true } & T) | null> {
  const answer = await answered(asked);
  if (answer.ok) return answer;
  appToast(refusalText(answer));
  return null;
}
