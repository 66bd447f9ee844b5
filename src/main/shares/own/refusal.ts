import type { ShareCode } from '../protocol.ts';

/** Ends a colleague's request with a code. */
export class Refusal extends Error {
  constructor(
    readonly code: ShareCode,
    /** When asking again makes sense; only with "busy". */
    readonly retryMs?: number,
  ) {
    super(code);
  }
}
