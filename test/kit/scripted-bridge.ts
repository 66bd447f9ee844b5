/**
 * Stands in for the back end in a page test: the demo's answers, and events that the test sends with `tell`. The test
 * may put its own answers on `talvero` before the page starts.
 */
import { createDemo } from '../../src/page/demo/bridge.ts';
import { entriesOf, Stream } from '../../src/shared/bridge/entry.ts';
import { contract } from '../../src/shared/bridge/index.ts';
import type { StoredMessage } from '../../src/shared/messages/kinds.ts';
import { LOCALES } from '../../src/shared/texts.ts';

const talvero = createDemo() as any;
const listeners = new Map<string, ((payload: unknown) => void)[]>();
for (const [name, entry] of entriesOf(contract))
  if (entry instanceof Stream && !name.includes('.'))
    talvero[name] = (listener: (payload: unknown) => void) =>
      void listeners.set(name, [...(listeners.get(name) ?? []), listener]);

function textsOf(locale: string) {
  const request = new XMLHttpRequest();
  request.open('GET', `/locales/${locale}.json`, false);
  request.send();
  return JSON.parse(request.responseText);
}
const dicts = Object.fromEntries(LOCALES.map(locale => [locale, textsOf(locale)]));
talvero.getLocaleData = () => ({ locale: 'en', dicts });

/** The newest of each chat that the test has told of. */
const told = new Map<string, StoredMessage>();
const { getLast } = talvero;
talvero.getLast = async (chatId: string) => told.get(chatId) ?? getLast(chatId);

Object.assign(globalThis, {
  talvero,
  tell: (name: string, payload: unknown) => {
    if (name === 'onMessageNew') told.set((payload as StoredMessage).peerId, payload as StoredMessage);
    for (const listener of listeners.get(name) ?? []) listener(payload);
  },
});
