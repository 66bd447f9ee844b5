import assert from 'node:assert/strict';
import { on, once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { basename, join } from 'node:path';
import { after, before, test } from 'node:test';
import { WebSocket } from 'ws';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { type Link, openLink } from './link.ts';
import { createUploads } from './uploads.ts';

const folder = temporaryFolder();
const uploads = createUploads();
let link: Link;

before(async () => {
  writeFileSync(join(folder, 'index.html'), '<head></head>');
  writeFileSync(join(folder, 'clip.webm'), '0123456789');
  link = await openLink({
    window: async () => ({
      icon: '',
      root: join(folder, '.'),
      localeData: () => ({}),
      media: id => (id === 'm/1' ? { path: join(folder, 'clip.webm'), type: 'audio/webm' } : null),
    }),
    script: '',
    handlers: {
      double: bytes => Buffer.concat([bytes, bytes]),
      fail: () => {
        throw new Error('không được');
      },
      cyclic: () => {
        const value: { self?: unknown } = {};
        value.self = value;
        return value;
      },
    },
    upload: uploads.store,
    connected: () => {},
    disconnected: () => {},
    port: 0,
  });
});
after(() => {
  link.close();
  uploads.remove();
});

/** `fetch` would not let us choose the Host. */
async function ask(
  path: string,
  options: { method?: string; headers?: Record<string, string>; body?: string } = {},
) {
  const sent = request({ port: link.port, host: '127.0.0.1', path, ...options }).end(options.body);
  const [response] = await once(sent, 'response');
  let text = '';
  for await (const data of response) text += data;
  return { status: response.statusCode, headers: response.headers, text };
}

/** Opens the bridge, and tells how that went and the text frames that follow. */
async function dial(options: { token?: string; origin?: string; host?: string } = {}) {
  const { token = link.token, origin = link.origin, host = `127.0.0.1:${link.port}` } = options;
  const socket = new WebSocket(`ws://127.0.0.1:${link.port}/bridge`, token || [], {
    origin,
    headers: { host },
  });
  const frames = on(socket, 'message');
  const next = async () => {
    const [data, isBinary] = (await frames.next()).value;
    return isBinary ? String(data) : JSON.parse(data).message;
  };
  const opened = await Promise.race([
    once(socket, 'open').then(() => 101),
    once(socket, 'unexpected-response').then(([, response]) => response.statusCode),
  ]);
  return { socket, opened, next };
}

test('only the own page with the token of this start reaches the bridge', async () => {
  for (const [why, options, status] of [
    ['the page', {}, 101],
    ['no token', { token: '' }, 403],
    ['another token', { token: '0'.repeat(64) }, 403],
    ['another page', { origin: 'http://evil.example' }, 403],
    ['a name made to point here', { host: 'evil.example', origin: 'http://evil.example' }, 403],
  ] as const) {
    const { socket, opened } = await dial(options);
    socket.on('error', () => {}).terminate();
    assert.equal(opened, status, why);
  }
});

test('a stranger who hangs up at once does no harm', async t => {
  const crash = t.mock.fn(); // the test runner would survive it
  process.on('uncaughtException', crash);
  t.after(() => void process.off('uncaughtException', crash));
  for (let i = 0; i < 20; i++) {
    const stranger = connect(link.port, '127.0.0.1');
    await once(stranger, 'connect');
    stranger.write('GET /bridge HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
    await new Promise(setImmediate);
    stranger.resetAndDestroy();
  }
  assert.equal((await ask('/')).status, 200);
  assert.equal(crash.mock.callCount(), 0);
});

test('nothing but the page’s folder is served without a token', async () => {
  assert.equal((await ask('/')).status, 200);
  for (const path of [
    '/../link.test.ts',
    '/%2e%2e/x',
    '/..%2fpackage.json',
    '/%00',
    '/%',
    '/media/file/m%2F1',
  ])
    assert.ok([403, 404].includes((await ask(path)).status), path);
  assert.equal((await ask('/', { headers: { host: `evil.example:${link.port}` } })).status, 421);
  assert.equal((await ask('/', { method: 'DELETE' })).status, 405);
});

test('the browser reads only what has changed since it was there last', async () => {
  const headers = { 'if-none-match': String((await ask('/')).headers.etag) };
  const { status, text } = await ask('/', { headers });
  assert.deepEqual([status, text], [304, '']);
  assert.equal((await ask('/bridge.js', { headers })).status, 200);
});

test('media are answered by message, whole or in ranges', async () => {
  const { socket, next } = await dial();
  const root = (await next()).payload;
  socket.close();
  assert.notEqual(root.split('/')[2], link.token);

  const clip = `${root}file/m%2F1`;
  for (const [range, status, text, part] of [
    [undefined, 200, '0123456789', undefined],
    ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['bytes=7-', 206, '789', 'bytes 7-9/10'],
    ['bytes=-2', 206, '89', 'bytes 8-9/10'],
    ['bytes=4-99', 206, '456789', 'bytes 4-9/10'],
    ['bytes=10-', 416, '', 'bytes */10'],
    ['lines=1-2', 200, '0123456789', undefined],
  ] as const) {
    const answer = await ask(clip, { headers: range ? { range } : {} });
    assert.deepEqual(
      [answer.status, answer.text, answer.headers['content-range']],
      [status, text, part],
      range,
    );
    assert.equal(answer.headers['content-type'], 'audio/webm');
    assert.match(answer.headers['content-security-policy'], /sandbox/);
  }
  for (const [path, status] of [
    [`${root}file/m2`, 404],
    [`${root}other/m%2F1`, 404],
    [`${root}file/..%2F..%2Fclip.webm`, 404],
    [`/media/${'0'.repeat(64)}/file/m%2F1`, 403],
  ] as const)
    assert.equal((await ask(path)).status, status, path);
});

test('only the page hands files over, and they stay in their folder', async () => {
  const Authorization = link.token;
  const { origin } = link;
  for (const headers of [{ origin }, { Authorization, origin: 'http://evil.example' }, { Authorization }])
    assert.equal(
      (await ask('/upload/a.txt', { method: 'POST', headers: headers as any, body: 'x' })).status,
      403,
    );
  for (const [name, stored] of [
    ['Báo cáo.txt', 'Báo cáo.txt'],
    ['../../a.txt', '.._.._a.txt'],
    ['..', '_'],
  ] as const) {
    const options = { method: 'POST', headers: { Authorization, origin }, body: 'Xin chào' };
    const path = JSON.parse((await ask(`/upload/${encodeURIComponent(name)}`, options)).text);
    assert.equal(basename(path), stored);
    assert.equal(readFileSync(path, 'utf8'), 'Xin chào');
  }
});

test('a faulty call is answered with an error', async () => {
  const { socket, next } = await dial();
  await next();
  for (const [name, error] of [
    ['fail', /^không được$/],
    ['toString', /no operation/],
    ['cyclic', /./],
  ] as const) {
    socket.send(JSON.stringify({ message: { id: 1, name, args: [] } }));
    assert.match((await next()).error, error);
  }
  socket.close();
});

test('a malformed or oversized frame ends its connection, and the next one works', async () => {
  const tooLong = Buffer.from([0x82, 0xff, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0]); // announces 4 GB
  for (const [why, send, code] of [
    ['no JSON', (socket: any) => socket.send('{'), 1007],
    ['no call', (socket: any) => socket.send('{"message":{"id":"x"}}'), 1007],
    ['bytes out of place', (socket: any) => socket.send(new Uint8Array(9)), 1007],
    ['too long', (socket: any) => socket._socket.write(tooLong), 1009],
  ] as const) {
    const { socket } = await dial();
    send(socket);
    assert.equal((await once(socket, 'close'))[0], code, why);
  }
  const { socket, next } = await dial();
  await next();
  socket.send('{"message":{"id":7,"name":"double","args":[null]},"blocks":[["bytes","3","args","0"]]}');
  socket.send(Buffer.from('xin'));
  assert.deepEqual(await next(), { id: 7, result: null });
  assert.equal(await next(), 'xinxin');
  socket.close();
});
