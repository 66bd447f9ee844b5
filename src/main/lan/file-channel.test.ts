import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { connect, createServer, type TLSSocket } from 'node:tls';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { askFar } from '../disk/far-folder.ts';
import { generateTlsMaterial } from './certificate.ts';
import { fpOfPem } from './connection/fingerprint.ts';
import { type Download, DownloadError, FileTransfer, type OpHook } from './file-channel.ts';

const { tlsKey: key, tlsCert: cert } = generateTlsMaterial();
const tls = { key, cert };

async function channel(t: TestContext) {
  const transfer = new FileTransfer(tls);
  await transfer.start();
  const folder = temporaryFolder();
  t.after(() => transfer.stop());
  const path = (name: string) => join(folder, name);
  const offer = (content: string | Buffer, size = content.length) => {
    writeFileSync(path('offered'), content);
    transfer.register('f1', path('offered'), size);
  };
  const fetch = (options: Partial<Download> = {}) =>
    transfer.download({
      ip: '127.0.0.1',
      port: transfer.port,
      fileId: 'f1',
      savePath: path('saved'),
      totalSize: 10,
      ...options,
    });
  return { transfer, path, offer, fetch };
}

/** What a plain TLS client gets for the bytes it writes; the connection's end is awaited. */
async function answerTo(port: number, ...writes: (string | Buffer)[]): Promise<string> {
  const socket = connect({ port, rejectUnauthorized: false });
  socket.on('error', () => {});
  const chunks: Buffer[] = [];
  socket.on('data', chunk => chunks.push(chunk));
  for (const bytes of writes) socket.write(bytes);
  await new Promise(closed => socket.on('close', closed));
  return Buffer.concat(chunks).toString();
}
const frame = (body: string) => Buffer.concat([Buffer.from([0, 0, 0, body.length]), Buffer.from(body)]);

const failsWith = (message: string | RegExp, received: number) => (error: unknown) => {
  assert(error instanceof DownloadError);
  assert.match(error.message, new RegExp(message));
  assert.equal(error.received, received);
  return true;
};

test('a request frame is answered with the bytes from its offset on', async t => {
  const { transfer, offer, path } = await channel(t);
  offer('0123456789');
  const bytes = Buffer.from('0000001e7b2266696c654964223a226631222c22726573756d6546726f6d223a347d', 'hex');
  assert.equal(await answerTo(transfer.port, bytes), '456789');
  assert.equal(await answerTo(transfer.port, ...Array.from(bytes, byte => Buffer.from([byte]))), '456789');

  for (const [resumeFrom, expected] of [
    ['-5', '0123456789'],
    ['7.9', '789'],
    ['"7"', '0123456789'],
    ['10', ''],
    ['1e300', ''],
  ] as const)
    assert.equal(
      await answerTo(transfer.port, frame(`{"fileId":"f1","resumeFrom":${resumeFrom}}`)),
      expected,
      resumeFrom,
    );

  appendFileSync(path('offered'), 'grown');
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '0123456789');
});

test('a request that is none closes the connection without a byte', async t => {
  const { transfer, offer, path } = await channel(t);
  offer('0123456789');
  for (const request of [
    Buffer.from([0, 0, 0x10, 1]),
    Buffer.from([255, 255, 255, 255]),
    frame('null'),
    frame('[]'),
    frame('5'),
    frame('{"fileId"'),
    frame(''),
    frame('{"fileId":"other"}'),
    frame('{"fileId":["f1"]}'),
    frame('{"fileId":"__proto__"}'),
    frame('{"fileId":"f1","op":"list"}'),
  ])
    assert.equal(await answerTo(transfer.port, request), '', request.toString());
  rmSync(path('offered'));
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '');
});

test('requests with an operation go to the hook, which also admits connections and sets the deadline', async t => {
  const { transfer, offer } = await channel(t);
  offer('0123456789');
  let admitted = true;
  let plain = 0;
  const requests: unknown[] = [];
  const hook: OpHook = {
    admit: () => admitted,
    headerMs: () => 150,
    handle: (connection, request) => {
      requests.push(request);
      connection.end('shared');
      return true;
    },
    preAuthDone: () => plain++,
  };
  transfer.setOpHook(hook);
  assert.equal(await answerTo(transfer.port, frame('{"op":null}')), 'shared');
  assert.deepEqual(requests, [{ op: null }]);
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '0123456789');
  assert.equal(plain, 1);

  // Bytes that trickle in don't extend the deadline.
  const slow = connect({ port: transfer.port, rejectUnauthorized: false });
  slow.on('error', () => {});
  slow.write(Buffer.from([0, 0, 0, 100]));
  let sent = 0;
  const trickle = setInterval(() => slow.write('{', () => sent++), 20);
  await new Promise(closed => slow.on('close', closed));
  clearInterval(trickle);
  assert(sent < 100);

  admitted = false;
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '');
});

test('a whole office that fetches at once takes little memory, and nothing more once the file is withdrawn', async t => {
  const { transfer, offer } = await channel(t);
  offer(Buffer.alloc(20_000_000));
  const before = process.memoryUsage().arrayBuffers;
  const slow = await Promise.all(
    Array.from({ length: 40 }, async () => {
      const socket = connect({ port: transfer.port, rejectUnauthorized: false }).pause();
      socket.on('error', () => {});
      socket.write(frame('{"fileId":"f1"}'));
      await once(socket, 'readable');
      return socket;
    }),
  );
  assert.ok(process.memoryUsage().arrayBuffers - before < 40e6);

  const ends = slow.map(socket => new Promise(closed => socket.resume().once('close', closed)));
  transfer.withdraw('f1');
  await Promise.all(ends);
  for (const { bytesRead } of slow) assert.ok(bytesRead < 20_000_000);
});

test('a file that is withdrawn while its disk is still being asked for it is given to nobody', async t => {
  const { transfer, offer } = await channel(t);
  offer('0123456789');
  const preAuthDone = () => queueMicrotask(() => transfer.withdraw('f1'));
  transfer.setOpHook({ admit: () => true, headerMs: () => 5_000, handle: () => false, preAuthDone });
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '');
});

test('a download takes the whole file, or the rest of one begun before', async t => {
  const { fetch, offer, path } = await channel(t);
  const content = randomBytes(3_000_000);
  offer(content);
  const reports: number[] = [];
  const hash = createHash('sha256');
  const totalSize = content.length;
  const expectFp = fpOfPem(cert)!;
  assert.equal(await fetch({ totalSize, hash, expectFp, onProgress: n => reports.push(n) }), totalSize);
  assert.deepEqual(readFileSync(path('saved')), content);
  assert.equal(hash.digest('hex'), createHash('sha256').update(content).digest('hex'));
  assert(reports[0]! < totalSize);
  assert.equal(reports.at(-1), totalSize);

  // A crash can leave more on disk than was counted.
  truncateSync(path('saved'), 2_000_000);
  appendFileSync(path('saved'), 'never counted');
  assert.equal(await fetch({ totalSize, resumeFrom: 2_000_000 }), totalSize);
  assert.deepEqual(readFileSync(path('saved')), content);
  assert.equal(await fetch({ totalSize, resumeFrom: totalSize }), totalSize);
});

test('a failed download tells why and how much it holds', async t => {
  const { fetch, offer, path } = await channel(t);
  offer('0123456789', 12);
  await assert.rejects(fetch({ totalSize: 12 }), failsWith('incomplete', 10));
  assert.equal(readFileSync(path('saved'), 'utf8'), '0123456789');
  await assert.rejects(fetch({ totalSize: 12, fileId: 'unknown' }), failsWith('incomplete', 0));

  writeFileSync(path('saved'), '0123');
  await assert.rejects(fetch({ resumeFrom: 3, expectFp: '0'.repeat(64) }), failsWith('key-changed', 3));
  assert.equal(statSync(path('saved')).size, 4);

  await assert.rejects(fetch({ savePath: path('no/folder') }), failsWith('ENOENT', 0));
  await assert.rejects(fetch({ port: 1 }), failsWith('ECONNREFUSED', 0));
  await assert.rejects(fetch({ port: 99_999 }));
});

test('while a file server is down, whoever asks for its files may go on later, and others get theirs', async t => {
  const { transfer, offer } = await channel(t);
  const path = '/mnt/down/offered';
  await assert.rejects(askFar(path, () => new Promise(() => {}), 1));
  transfer.register('f2', path, 10);
  const waiting = connect({ port: transfer.port, rejectUnauthorized: false });
  await once(waiting, 'secureConnect');
  waiting.write(frame('{"fileId":"f2"}'));
  offer('0123456789');
  assert.equal(await answerTo(transfer.port, frame('{"fileId":"f1"}')), '0123456789');
  // Were it closed, the colleague would be told that the file is gone.
  assert.ok(!waiting.closed);
  waiting.destroy();
});

test('a hostile sender can neither overfill the file nor speak first', async t => {
  const { fetch, path } = await channel(t);
  const requests: Buffer[] = [];
  let greet = false;
  const server = createServer(tls, (socket: TLSSocket) => {
    socket.on('error', () => {});
    if (greet) socket.write('0123456789');
    socket.on('data', request => {
      requests.push(request);
      socket.write('01234');
      setImmediate(() => socket.end('5678901'));
    });
  }).listen(0);
  t.after(() => server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  await assert.rejects(fetch({ port, savePath: path('a') }), (error: DownloadError) => {
    assert.equal(error.message, 'overflow');
    assert.equal(readFileSync(path('a')).length, error.received);
    return error.received <= 10;
  });
  assert.equal(
    requests[0]!.toString('hex'),
    '0000001e7b2266696c654964223a226631222c22726573756d6546726f6d223a307d',
  );
  greet = true;
  await assert.rejects(fetch({ port, savePath: path('b') }), /protocol|overflow/);
});
