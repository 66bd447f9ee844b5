import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { codeOf } from './disk/errors.ts';

/** Another instance holds the port; or Windows has set a range with it aside, as it does for virtual machines. */
const TAKEN = ['EADDRINUSE', 'EACCES'];

/** Listens on a port, or on a free one when it is taken; answers which. Without a host the whole network may call. */
export async function listen(server: Server, wished: number, host?: string): Promise<number> {
  try {
    await once(server.listen(wished, host), 'listening');
  } catch (error) {
    if (!TAKEN.includes(codeOf(error))) throw error;
    await once(server.listen(0, host), 'listening');
  }
  // When the system has no room for another connection, the next one may still be accepted.
  server.on('error', error => console.error('[port] lỗi cổng:', error.message));
  return (server.address() as AddressInfo).port;
}
