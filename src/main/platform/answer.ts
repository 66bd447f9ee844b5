import type { ToPage } from '../../bridge/channel.ts';
import { LongAnswer } from '../../shared/bridge/long-answer.ts';
import type { Handlers } from './types.ts';

/** Runs the handler that a message of the page asks for. A message that is no call gets no answer. */
export async function answerCall(handlers: Handlers, message: unknown): Promise<ToPage | null> {
  const { id, name, args } = Object(message) as Record<string, unknown>;
  if (typeof id !== 'number' || typeof name !== 'string' || !Array.isArray(args)) return null;
  try {
    const handler = Object.hasOwn(handlers, name) ? handlers[name] : undefined;
    if (!handler) throw new Error(`no operation "${name.slice(0, 100)}"`);
    const result = await handler(...args);
    return result instanceof LongAnswer ? { id, long: { ...result } } : { id, result };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
