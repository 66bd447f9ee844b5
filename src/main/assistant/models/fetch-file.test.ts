/*
 * Runs fetchFile against a local HTTP server that breaks off, falls silent, refuses or sends the
 * wrong thing, then compares the file on disk with the bytes served. Each test hands download a
 * request listener that plays the server, built mostly from sendFrom, and counts or inspects the
 * connections it gets. Waits between tries last a millisecond, so the retries cost hardly any
 * time.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import type { RequestListener, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openHttpServer } from '../../../../test/kit/http-server.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { fetchFile } from './fetch-file.ts';

/**
 * 251 doesn't divide the offsets used here, so a part put in the wrong place shows: byte 150,000
 * is 153, while byte 0 is 0.
 */
const FILE = Buffer.from(Array.from({ length: 300_000 }, (_, index) => index % 251));
const HALF = 150_000;

async function download(
  t: TestContext,
  serve: RequestListener,
  { signal = new AbortController().signal, silenceMs = 60_000 } = {},
) {
  const path = join(temporaryFolder(), 'model.part');
  const told: [number, number][] = [];
  await fetchFile({
    fetch,
    path,
    url: `${await openHttpServer(t, serve)}/model`,
    signal,
    onReceived: (received, total) => told.push([received, total]),
    limits: { silenceMs, tries: 3, waitMs: () => 1 },
  });
  return { file: readFileSync(path), told };
}

const startOf = (range = '') => Number(/^bytes=(\d+)-$/.exec(range)?.[1] ?? 0);
/** Sends what was asked for, as a server of large files does. */
function sendFrom(response: ServerResponse, start: number, end = FILE.length) {
  // The length promises everything up to the end of FILE even when `end` stops short, which is how
  // the client can tell that bytes are lacking.
  const headers = { 'content-length': FILE.length - start, etag: '"1"' };
  if (start)
    response.writeHead(206, {
      ...headers,
      'content-range': `bytes ${start}-${FILE.length - 1}/${FILE.length}`,
    });
  else response.writeHead(200, headers);
  return new Promise<unknown>(sent => response.write(FILE.subarray(start, end), sent));
}
const breakOff = (response: ServerResponse) => sendFrom(response, 0, HALF).then(() => response.destroy());

for (const [why, begin, silenceMs] of [
  ['breaks off', breakOff, undefined],
  ['falls silent', (response: ServerResponse) => sendFrom(response, 0, HALF), 3_000],
] as const)
  test(`a download whose connection ${why} goes on where it was`, async t => {
    const starts: number[] = [];
    const serve: RequestListener = ({ headers }, response) => {
      const start = startOf(headers.range);
      starts.push(start);
      if (!start) return void begin(response);
      assert.equal(headers['if-range'], '"1"');
      void sendFrom(response, start).then(() => response.end());
    };
    const { file, told } = await download(t, serve, { silenceMs });
    assert.equal(starts[0], 0);
    // Not compared with HALF, since bytes may be lost on their way when the socket is destroyed.
    assert.ok(starts[1]! > 0);
    assert.ok(file.equals(FILE));
    assert.deepEqual(told.at(-1), [FILE.length, FILE.length]);
  });

test('a server that only sends whole files starts again, and the page of a proxy is not taken for the rest', async t => {
  let connections = 0;
  const { file } = await download(t, (_, response) => {
    connections++;
    // The login page comes as a 200 whose length isn't 300,000, so fetchFile keeps its half and
    // asks again. The third answer has the right length and replaces that half from byte 0.
    if (connections === 1) void breakOff(response);
    else if (connections === 2) response.end('<html>Please log in');
    else void sendFrom(response, 0).then(() => response.end());
  });
  assert.equal(connections, 3);
  assert.ok(file.equals(FILE));
});

test('gives up at once when nothing comes at all, and after some tries when the line stays dead', async t => {
  let connections = 0;
  const missing: RequestListener = (_, response) => response.writeHead(404).end();
  await assert.rejects(download(t, missing), { status: 404 });
  const dead: RequestListener = (_, response) => {
    connections++;
    if (connections > 1) response.destroy();
    else void breakOff(response);
  };
  await assert.rejects(download(t, dead));
  // One connection that brought half, then the three tries allowed without a new byte.
  assert.equal(connections, 4);
  const refusing: RequestListener = (_, response) => {
    connections++;
    response.destroy();
  };
  await assert.rejects(download(t, refusing));
  // Just one more on the same counter: without a first answer fetchFile doesn't try again.
  assert.equal(connections, 5);
});

test('stops when it is told to', async t => {
  const cancel = new AbortController();
  const endless: RequestListener = (_, response) => {
    void sendFrom(response, 0, HALF).then(() => cancel.abort());
  };
  await assert.rejects(download(t, endless, { signal: cancel.signal }), { name: 'AbortError' });
});
