import type { TextKey } from '../../shared/texts.ts';

type Reason<Key = TextKey> = Key extends `ai.err.${infer Name}` ? Name : never;

/** Why a call has no result, as the page tells the user. */
export const failed = (reason: Reason) => ({ ok: false as const, error: `ai.err.${reason}` });
