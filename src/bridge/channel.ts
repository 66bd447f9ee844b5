import { type LongAnswer, readLongAnswer } from '../shared/bridge/long-answer.ts';

/** What the two ends of the bridge send each other, the same on every host and all on one ordered way. */
export type ToBackEnd = { id: number; name: string; args: unknown[] };
export type ToPage =
  | { id: number; result?: unknown }
  | { id: number; long: LongAnswer<object> }
  | { id: number; error: string }
  | { stream: string; payload?: unknown };

export const GONE = 'Error: the back end is gone';

type Listener = (payload: any) => void;

/** The page's end: matches answers to calls and hands events to their listeners. */
export function createChannel(post: (message: ToBackEnd) => void) {
  const calls = new Map<number, { resolve: (result: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;

  return {
    call(name: string, args: unknown[]) {
      return new Promise<any>((resolve, reject) => {
        const id = ++lastId;
        calls.set(id, { resolve, reject });
        try {
          post({ id, name, args });
        } catch (error) {
          calls.delete(id);
          reject(error);
        }
      });
    },
    listen(stream: string, listener: Listener) {
      const registration: Listener = payload => listener(payload); // the same listener twice hears everything twice
      if (!listeners.has(stream)) listeners.set(stream, new Set());
      listeners.get(stream)!.add(registration);
      return () => void listeners.get(stream)!.delete(registration);
    },
    receive(message: ToPage) {
      if ('stream' in message) {
        for (const listener of listeners.get(message.stream) ?? []) listener(message.payload);
        return;
      }
      const call = calls.get(message.id);
      calls.delete(message.id);
      if ('error' in message) call?.reject(new Error(`Error: ${message.error}`));
      else call?.resolve('long' in message ? readLongAnswer(message.long) : message.result);
    },
    /** The back end is gone: nothing will answer what was asked. */
    lost() {
      for (const call of calls.values()) call.reject(new Error(GONE));
      calls.clear();
    },
  };
}
