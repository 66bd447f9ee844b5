import { entriesOf, Op, placeMember } from '../shared/bridge/entry.ts';
import { contract, type LocaleData, type Talvero } from '../shared/bridge/index.ts';

/** How a host carries calls and events between the page and the back end. */
interface Transport {
  call(name: string, args: unknown[]): Promise<unknown>;
  /** Registers a listener; the answered function removes exactly this registration. */
  listen(stream: string, listener: (payload: any) => void): () => void;
  /** The page has made its subscriptions; an event sent earlier would have been lost. */
  listening(): void;
  localeData(): LocaleData;
  pathForFile(file: File): string;
}

/** The page's bridge object, the same on every host: plain functions, one for each entry of the contract. */
export function bridgeObject({ call, listen, listening, localeData, pathForFile }: Transport): Talvero {
  let subscribed = false;
  const talvero = { getLocaleData: localeData, getPathForFile: pathForFile };
  for (const [name, entry] of entriesOf(contract)) {
    const subscribe = (listener: (payload: unknown) => void) => {
      const end = listen(name, listener);
      if (!subscribed) setTimeout(listening); // a page subscribes in one go, and this runs after it
      subscribed = true;
      return name.startsWith('fm.') ? end : undefined; // the others last for the life of the page
    };
    placeMember(talvero, name, entry instanceof Op ? (...args: unknown[]) => call(name, args) : subscribe);
  }
  return talvero as Talvero;
}
