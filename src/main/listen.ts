import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { codeOf } from './disk/errors.ts';

/** Another instance holds the port; or Windows has set a range with it aside, as it does for virtual machines. */
const TAKEN = ['EADDRINUSE', 'EACCES'];

/**
 * Listens on a port, or when it is taken on another, which is any free one unless it is named; answers which. Without a
 * host the whole network may call.
 */
export async function listen(server: Server, wished: number, host?: string, another = 0): Promise<number> {
  try {
    await once(server.listen(wished, host), 'listening');
  } catch (error) {
    if (!wished || !TAKEN.includes(codeOf(error))) throw error;
    return listen(server, another, host);
  }
  // When the system has no room for another connection, the next one may still be accepted.
  server.on('error', error => console.error('[port] lỗi cổng:', error.message));
  return (server.address() as AddressInfo).port;
}
