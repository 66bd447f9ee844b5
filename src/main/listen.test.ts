import assert from 'node:assert/strict';
import { createServer } from 'node:net';
import { test } from 'node:test';
import { listen } from './listen.ts';

test('a second instance gets a port of its own', async t => {
  const [first, second] = [createServer(), createServer()];
  t.after(() => [first, second].map(server => server.close()));
  const port = await listen(first, 0);
  assert.notEqual(await listen(second, port), port);
});

for (const [code, isTaken] of [
  ['EACCES', true],
  ['EMFILE', false],
] as const)
  test(`${code} ${isTaken ? 'means another port' : 'ends the start'}`, async t => {
    const server = createServer();
    t.after(() => server.close());
    const { listen: really } = server;
    t.mock.method(server, 'listen', (port: number) => {
      if (!port) return really.call(server, port);
      process.nextTick(() => server.emit('error', Object.assign(new Error(code), { code })));
      return server;
    });
    if (isTaken) assert.ok((await listen(server, 45455)) > 0);
    else await assert.rejects(listen(server, 45455), { code });
  });
