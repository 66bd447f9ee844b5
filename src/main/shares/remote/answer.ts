import { answering } from '../../refusal.ts';
import { type Refusal, type RemoteError, refusalOf } from '../refusal.ts';

interface Refused {
  ok: false;
  error: RemoteError;
  retryMs?: number;
}
export type Answer<T> = ({ ok: true } & T) | Refused;

export const refused = ({ code, retryMs }: Refusal): Refused => ({
  ok: false,
  error: code,
  ...(retryMs !== undefined && { retryMs }),
});

export const answer = answering(error => refused(refusalOf(error)));
