import type { Handlers } from '../../shared/bridge/entry.ts';

/** Stands in for operations that are being built: each fails, and the user is told. */
export const coming = <C extends object>(contract: C) =>
  Object.fromEntries(
    Object.keys(contract).map(name => [name, () => Promise.reject(new Error(`${name} is being built`))]),
  ) as Handlers<C>;
