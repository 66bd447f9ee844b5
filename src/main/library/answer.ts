import type { FmFailure, FmResult } from '../../shared/bridge/library.ts';
import { codeOf, isGone } from '../disk/errors.ts';

export type ErrorCode =
  'denied' | 'notFound' | 'busy' | 'failed' | 'invalid' | 'tooBig' | 'exists' | 'conflict';

/** Ends an operation with a code that the page has a text for. */
export class Refusal extends Error {
  constructor(
    readonly error: ErrorCode,
    /** What the page is told beside the code. */
    readonly details: { message?: string; code?: string } = {},
  ) {
    super(details.message ?? error);
  }
}

/** Runs an operation of the library. Whatever it throws becomes the answer, so the page's call never fails. */
export async function answer<T extends object>(work: () => T | Promise<T>): Promise<FmResult<T>> {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    return fail(error);
  }
}

const HELD = ['EBUSY', 'EPERM', 'EACCES'];

/** An error as the page gets it: a refusal with its own code, a system error by its meaning. */
export function fail(error: unknown): FmFailure {
  if (error instanceof Refusal) return { ok: false, error: error.error, ...error.details };
  if (isGone(error)) return { ok: false, error: 'notFound' };
  if (!codeOf(error)) console.error('[library]', error); // a fault of ours, not of the disk
  const message = error instanceof Error ? error.message : String(error);
  return { ok: false, error: HELD.includes(codeOf(error)) ? 'busy' : 'failed', message };
}
