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
