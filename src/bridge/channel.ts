import { itemsOf } from '../shared/bridge/long-answer.ts';

/** What the two ends of the bridge send each other, the same on every host and all on one ordered way. */
export type ToBackEnd = { id: number; name: string; args: unknown[] };
export type FromBackEnd =
  | { id: number; result?: unknown }
  | { id: number; lines: Uint8Array }
  | { id: number; long: { rest: object; list: string } }
  | { id: number; error: string }
  | { stream: string; payload?: unknown };

export const GONE = 'Error: the back end is gone';

type Listener = (payload: any) => void;
interface Call {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  /** What has come of a long answer. */
  items: unknown[];
}

/** The page's end: matches answers to calls and hands events to their listeners. */
export function createChannel(post: (message: ToBackEnd) => void) {
  const calls = new Map<number, Call>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;

  return {
    call(name: string, args: unknown[]) {
      return new Promise<any>((resolve, reject) => {
        const id = ++lastId;
        calls.set(id, { resolve, reject, items: [] });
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
    receive(message: FromBackEnd) {
      if ('stream' in message) {
        for (const listener of listeners.get(message.stream) ?? []) listener(message.payload);
        return;
      }
      const call = calls.get(message.id);
      if ('lines' in message) {
        for (const item of itemsOf(message.lines)) call?.items.push(item);
        return;
      }
      calls.delete(message.id);
      if ('error' in message) call?.reject(new Error(`Error: ${message.error}`));
      else if ('long' in message) call?.resolve({ ...message.long.rest, [message.long.list]: call.items });
      else call?.resolve(message.result);
    },
    /** The back end is gone: nothing will answer what was asked. */
    lost() {
      for (const call of calls.values()) call.reject(new Error(GONE));
      calls.clear();
    },
  };
}
