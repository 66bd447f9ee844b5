import type { FromBackEnd } from '../../bridge/channel.ts';
import { LongAnswer } from '../../shared/bridge/long-answer.ts';
import { fields } from '../../shared/fields.ts';
import { runsOf } from '../../shared/runs.ts';
import { yieldNow } from '../../shared/web.ts';
import type { Handlers } from './types.ts';

/** Each message costs the page a moment, however small it is. */
const LINES_AT_ONCE = 20;

/**
 * Runs the handler that a message of the page asks for. A message that is no call gets no answer. The lines of a long one
 * are sent ahead.
 */
export async function answerCall(
  handlers: Handlers,
  message: unknown,
  send: (lines: FromBackEnd) => void,
): Promise<FromBackEnd | null> {
  const { id, name, args } = fields(message);
  if (typeof id !== 'number' || typeof name !== 'string' || !Array.isArray(args)) return null;
  try {
    const handler = Object.hasOwn(handlers, name) ? handlers[name] : undefined;
    if (!handler) throw new Error(`no operation "${name.slice(0, 100)}"`);
    const result = await handler(...args);
    if (!(result instanceof LongAnswer)) return { id, result };
    const { rest, list, lines } = result;
    for (const some of runsOf(lines, LINES_AT_ONCE)) {
      send({ id, lines: Buffer.concat(some) });
      await yieldNow();
    }
    return { id, long: { rest, list } };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
