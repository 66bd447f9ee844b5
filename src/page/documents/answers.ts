import type { FmResult } from '../../shared/bridge/library.ts';
import { answered } from '../ui/answered.ts';
import { appToast } from '../ui/toast.ts';
import { refusalText } from '../viewer/refusals.ts';

/**
 * The answer; after a refusal the user is told, and it is null: `if (!(await done(API.fm.open(path)))) return;` Whoever
 * knows better words gives them, as to `refusalText`.
 */
export async function done<T>(
  asked: Promise<FmResult<T>>,
  own?: Parameters<typeof refusalText>[1],
): Promise<({ ok: true } & T) | null> {
  const answer = await answered(asked);
  if (answer.ok) return answer;
  appToast(refusalText(answer, own));
  return null;
}
