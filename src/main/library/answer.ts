import type { FmFailure, FmRefusal } from '../../shared/bridge/library.ts';
import { codeOf, isGone } from '../disk/errors.ts';
import { answering, CodedError } from '../refusal.ts';

/** Ends an operation of the library. */
export class Refusal extends CodedError<FmRefusal> {
  constructor(
    code: FmRefusal,
    /** What the page is told beside the code. */
    readonly details: Pick<FmFailure, 'message' | 'code'> = {},
  ) {
    super(code, details.message);
  }
}

/** Another program holds the file, or it can only be read. */
const HELD = ['EBUSY', 'EPERM', 'EACCES', 'EROFS'];

/** An error as the page gets it: a refusal with its own code, a system error by its meaning. */
export function fail(error: unknown): FmFailure {
  if (error instanceof Refusal) return { ok: false, error: error.code, ...error.details };
  if (isGone(error)) return { ok: false, error: 'notFound' };
  if (!codeOf(error)) console.error('[library]', error); // a fault of ours, not of the disk
  const message = error instanceof Error ? error.message : String(error);
  return { ok: false, error: HELD.includes(codeOf(error)) ? 'busy' : 'failed', message };
}

export const answer = answering(fail);

/** For work whose answer nobody waits for. The text of a system error would name a document. */
export const logged = (error: unknown): void => console.error('[library]', codeOf(error) || error);
