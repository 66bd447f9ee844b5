import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { Store } from '../../src/main/store/store.ts';
import type { AnyPayload, StoredMessage } from '../../src/shared/messages/kinds.ts';
import { temporaryFolder } from './temporary-folder.ts';

export type Fields = Partial<Omit<StoredMessage, 'kind'>> & AnyPayload & { kind?: StoredMessage['kind'] };

let count = 0;
/** A message received from Bình, but for the given fields; each is a second newer than the last. */
export const message = (given: Fields = {}): StoredMessage =>
  ({
    id: `m${++count}`,
    peerId: 'binh',
    out: false,
    ts: count * 1000,
    kind: 'text',
    text: '',
    state: given.out ? 'sending' : 'delivered',
    ...given,
  }) as StoredMessage;

/** A data folder with the given files, and a store on it; `restart` saves everything and opens it anew. */
export function openStore(t: TestContext, files: Record<string, unknown> = {}) {
  const folder = temporaryFolder();
  t.after(() => store.flush());
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  const clock = { now: 1e12 };
  const open = () => new Store(folder, { now: () => clock.now });
  let store = open();
  return {
    folder,
    clock,
    get store() {
      return store;
    },
    /** Adds messages in this order and answers them. */
    add<F extends Fields[]>(...given: F): StoredMessage[] {
      const messages = given.map(message);
      for (const each of messages) store.addMessage(each);
      return messages;
    },
    restart(): Store {
      store.flush();
      store = open();
      return store;
    },
  };
}
