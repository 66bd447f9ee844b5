import { HOUR_MS, MINUTE_MS } from '../../shared/units.ts';
import { unlessLate } from '../patience.ts';
import { type Call, type Connection, failed, TIMEOUT_MS } from './connection.ts';

type Answer = ReturnType<Call>;

/** Jira may be slow to add something, and goes on with it when nobody waits any more. */
const MAX_ADDING_MS = 5 * MINUTE_MS;

const findNothing = async (_since: number): Answer => ({ ok: true, body: null });

/** Adds something to Jira once: whoever presses again while it is at it waits for the same answer. */
export function createAdding({ call, baseUrl }: Pick<Connection, 'call' | 'baseUrl'>) {
  /** What isn't added as far as is known, by what it says, and since when. */
  const adding = new Map<string, { since: number; answer: Answer }>();

  /** `find` looks for what was added although no answer has come; its body is null when nothing was. */
  return async function add(path: string, body: object, find = findNothing): Answer {
    const what = `${baseUrl()}${path} ${JSON.stringify(body)}`;
    const post = () => call('POST', path, body, MAX_ADDING_MS);
    async function postAgain(before: Answer, since: number) {
      const answer = await before;
      if (answer.ok) return answer;
      const found = await find(since);
      return found.ok && !found.body ? post() : found;
    }

    const { since, answer: before } = adding.get(what) ?? { since: 0 };
    const now = Date.now();
    const next =
      before && now - since < HOUR_MS
        ? { since, answer: postAgain(before, since) }
        : { since: now, answer: post() };
    adding.set(what, next);
    const answer = await unlessLate(next.answer, TIMEOUT_MS, failed('timeout'));
    if (answer.ok) adding.delete(what);
    return answer;
  };
}
