import { entriesOf, Op, placeMember, Stream } from '../../shared/bridge/entry.ts';
import { type BackEnd, contract, type ToPage } from '../../shared/bridge/index.ts';
import type { AppWindow, Handlers } from './types.ts';

/** The back end's handlers by their full names, as `openWindow` takes them. */
export function handlersOf(backEnd: BackEnd): Handlers {
  const handlers: Handlers = {};
  for (const [name, entry] of entriesOf(contract))
    if (entry instanceof Op)
      handlers[name] = name.split('.').reduce((group: any, key) => group[key], backEnd);
  return handlers;
}

/** One plain function for each event of the contract. */
export function createToPage(send: AppWindow['send']): ToPage {
  const toPage = {};
  for (const [name, entry] of entriesOf(contract))
    if (entry instanceof Stream) placeMember(toPage, name, (payload: unknown) => send(name, payload));
  return toPage as ToPage;
}
