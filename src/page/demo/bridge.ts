import { entriesOf, Op, type Push, placeMember, type Stream } from '../../shared/bridge/entry.ts';
import { type Contract, contract, type Talvero } from '../../shared/bridge/index.ts';
import { chatAnswers } from './chats.ts';
import { deviceAnswers } from './device.ts';

/** What the demo answers: the contract's operations, without any of the rest. */
export type Answers<C = Contract> = {
  [K in keyof C as C[K] extends Stream<any> ? never : K]?: C[K] extends Op<infer F>
    ? (...args: Parameters<F>) => ReturnType<F> | Promise<Awaited<ReturnType<F>>>
    : Answers<C[K]>;
};
export type Emit = Push<Contract>;

/** Answers the bridge's operations on the page itself, from sample data; nothing is sent anywhere. */
export function createDemo(): Talvero {
  const demo = {};
  const emit = {};
  for (const [name, entry] of entriesOf(contract)) {
    if (entry instanceof Op) continue;
    const listeners: ((payload: unknown) => void)[] = [];
    placeMember(demo, name, (listener: (payload: unknown) => void) => void listeners.push(listener));
    placeMember(emit, name, (payload: unknown) => {
      for (const listener of listeners) listener(structuredClone(payload));
    });
  }
  const answers: Answers = { ...deviceAnswers(emit as Emit), ...chatAnswers(emit as Emit) };
  for (const [name, entry] of entriesOf(contract)) {
    if (!(entry instanceof Op)) continue;
    const answer = name.split('.').reduce<any>((group, key) => group?.[key], answers);
    placeMember(demo, name, async (...args: unknown[]) => {
      if (!answer) throw new Error(`The demo can't answer ${name}.`);
      return structuredClone(await answer(...args)); // what crosses a bridge is a copy
    });
  }
  return demo as Talvero;
}
