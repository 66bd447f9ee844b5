import { codeOf } from '../disk/errors.ts';
import { CodedError } from '../refusal.ts';
import type { ShareCode } from './protocol.ts';

/** Why a colleague's documents don't come: what their computer answered, or what this one found. */
export type RemoteError =
  | ShareCode
  | 'invalid'
  | 'offline'
  | 'unsupported'
  | 'untrusted'
  | 'keyChanged'
  | 'network'
  | 'timeout'
  | 'protocol'
  | 'cancelled'
  | 'integrity'
  | 'noSpace'
  | 'failed';

/** Ends a request or a download with a code. */
export class Refusal extends CodedError<RemoteError> {
  constructor(
    code: RemoteError,
    /** When asking again makes sense. */
    readonly retryMs?: number,
  ) {
    super(code);
  }
}

/** Whatever was thrown, without any text or path of this computer. */
export function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  // The text of a system error names the file.
  console.error('[share]', codeOf(error) || error);
  return new Refusal('failed');
}
