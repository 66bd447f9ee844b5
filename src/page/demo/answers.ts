import type { Op, Push, Stream } from '../../shared/bridge/entry.ts';
import type { Contract } from '../../shared/bridge/index.ts';

/** The demo's half of the contract: an answer to every operation, and how it sends events. */
export type Answers<C = Contract> = {
  [K in keyof C as C[K] extends Stream<any> ? never : K]: C[K] extends Op<infer F>
    ? (...args: Parameters<F>) => ReturnType<F> | Promise<Awaited<ReturnType<F>>>
    : Answers<C[K]>;
};
export type Emit = Push<Contract>;

/** Real computers take their time, too. */
export const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
