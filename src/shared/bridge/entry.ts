/**
 * The contract between page and back end is a tree of these entries. It is a value, from which both transports
 * build plain functions, and a type, from which both ends get theirs.
 */

type Fn = (...args: any[]) => unknown;

export class Op<F extends Fn> {
  declare call: F;
}
export class Stream<T> {
  declare payload: T;
}
/** An operation the page calls and the back end answers. */
export const op = <F extends Fn>() => new Op<F>();
/** Events the back end pushes; `void` for one without a payload. */
export const stream = <T = void>() => new Stream<T>();

/** Every entry of a contract with its full name, such as "fm.convert.save". */
export function* entriesOf(contract: object, group = ''): Generator<[string, Op<Fn> | Stream<unknown>]> {
  for (const [key, member] of Object.entries(contract)) {
    if (member instanceof Op || member instanceof Stream) yield [group + key, member];
    else yield* entriesOf(member, `${group + key}.`);
  }
}

/** Puts a member at its full name, making the groups on the way. */
export function placeMember(root: Record<string, any>, name: string, member: unknown) {
  const groups = name.split('.');
  const key = groups.pop()!;
  let target = root;
  for (const group of groups) target = target[group] ??= {};
  target[key] = member;
}

/** What the page sees as `talvero`. Only subscriptions inside `fm` can be ended. */
export type PageApi<C, Unsubscribe = void> = {
  [K in keyof C]: C[K] extends Op<infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : C[K] extends Stream<infer T>
      ? (listener: (payload: T) => void) => Unsubscribe
      : PageApi<C[K], K extends 'fm' ? () => void : Unsubscribe>;
};

/** The back end's half: one handler for each operation, whose arguments are unchecked until it has read them. */
export type Handlers<C> = {
  [K in keyof C as C[K] extends Stream<any> ? never : K]: C[K] extends Op<infer F>
    ? (...args: Unchecked<Parameters<F>>) => ReturnType<F> | Promise<Awaited<ReturnType<F>>>
    : Handlers<C[K]>;
};
type Unchecked<A extends unknown[]> = { [I in keyof A]: unknown };

/** How the back end pushes an event to the page. */
export type Push<C> = {
  [K in keyof C as C[K] extends Op<any> ? never : K]: C[K] extends Stream<infer T>
    ? (payload: T) => void
    : Push<C[K]>;
};

/** The answer of operations that can refuse. */
export type Result<T = unknown> = ({ ok: true } & T) | { ok: false; error: string };
