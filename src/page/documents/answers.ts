import type { FmResult } from '../../shared/bridge/library.ts';
import { answered } from '../ui/answered.ts';
import { askModal } from '../ui/dialogs.ts';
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

/**
 * Asks for a name, and again with what was typed as long as that is refused; null when the user leaves it. `act` answers
 * null when they have thought better of the name.
 */
export async function askName<T>(
  question: Parameters<typeof askModal>[0],
  act: (name: string) => Promise<FmResult<T> | null>,
  own?: Parameters<typeof refusalText>[1],
): Promise<({ ok: true } & T) | null> {
  let name = await askModal(question);
  while (name && name !== question.value) {
    const answer = await answered(act(name));
    if (answer?.ok) return answer;
    const refusal = answer && { desc: refusalText(answer, own), invalid: true };
    name = await askModal({ ...question, value: name, ...refusal });
  }
  return null;
}
