import type { FmResult } from '../../shared/bridge/library.ts';
import { answered } from '../ui/answered.ts';
import { appToast } from '../ui/toast.ts';
import { refusalText } from '../viewer/refusals.ts';

/** The answer; after a refusal the user is told, and it is null: `if (!(await done(API.fm.open(path)))) return;` */
export async function done<T>(asked: Promise<FmResult<T>>): Promise<({ ok: true } & T) | null> {
  const answer = await answered(asked);
  if (answer.ok) return answer;
  appToast(refusalText(answer));
  return null;
}
