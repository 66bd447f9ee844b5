import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Computer } from './network.ts';
import { temporaryFolder } from './temporary-folder.ts';
import { openTunnel } from './tunnel.ts';

const LOOPBACK = { host: '127.0.0.1', port: 0 };

/**
 * A server on this computer, or on one of a test's network, until the test ends. Answers its address, without a slash at
 * the end.
 */
export async function openHttpServer(
  t: TestContext,
  answer: RequestListener,
  computer?: Computer,
): Promise<string> {
  const file = computer && { path: join(temporaryFolder(), 'http.sock') };
  const server = createServer(answer).listen(file ?? LOOPBACK);
  await once(server, 'listening');
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const port = file ? await openTunnel(t, computer, LOOPBACK, file) : (server.address() as AddressInfo).port;
  return `http://127.0.0.1:${port}`;
}
