import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, mkdirSync, realpathSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { connect as connectPlainly } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { connect, type TLSSocket } from 'node:tls';
import { lendKey, until } from '../../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import type { ShareLogEntry, ShareRequest } from '../../../shared/bridge/shares.ts';
import { fpShort } from '../../../shared/people.ts';
import { askFar } from '../../disk/far-folder.ts';
import { fpOfPem } from '../../lan/connection/fingerprint.ts';
import { encode } from '../../lan/connection/frames.ts';
import { FileTransfer } from '../../lan/file-channel.ts';
import { sanitizeShareConfig } from './config.ts';
import type { ShareLimits } from './limits.ts';
import { createShareServer } from './server.ts';

const SHARE = 's_00000001';

/** An shares a folder with Bình and Chi, who were met in the chat. */
async function openShare(t: TestContext, settings: object = {}, limits: Partial<ShareLimits> = {}) {
  t.mock.method(console, 'log', () => {});
  const folder = realpathSync(temporaryFolder());
  const { tlsKey: key, tlsCert: cert } = lendKey(t);
  const keys = { binh: lendKey(t), chi: lendKey(t) };
  const config = sanitizeShareConfig({
    enabled: true,
    approve: false,
    limits: { mbps: 1_000 },
    shares: [{ id: SHARE, path: folder, label: 'Chung' }],
    ...settings,
  });
  const known = new Map(Object.entries(keys).map(([id, { tlsCert }]) => [id, fpOfPem(tlsCert)!]));
  const warned = new Set<string>();
  const chatFiles: string[] = [];
  const log: ShareLogEntry[] = [];
  const asked: ShareRequest[] = [];
  const server = createShareServer({
    config: () => config,
    isForbidden: () => false,
    chatFiles: async () => chatFiles,
    getFingerprint: id => known.get(id),
    isShutOut: id => warned.has(id),
    warnKeyChanged: id => void warned.add(id),
    access: { isKnownPeer: id => known.has(id), groupMembers: () => null },
    peerName: id => id,
    onApprovalRequest: request => asked.push(request),
    onActivity: () => {},
    log: { add: entry => log.push(entry) },
    limits,
  });
  const transfer = new FileTransfer({ key, cert });
  transfer.setOpHook(server);
  await transfer.start();
  t.after(() => {
    server.stop();
    transfer.stop();
  });

  const open = (who: keyof typeof keys | null = 'binh') => {
    const own = who ? { key: keys[who].tlsKey, cert: keys[who].tlsCert } : {};
    const socket = connect({ port: transfer.port, host: '127.0.0.1', rejectUnauthorized: false, ...own });
    return socket.on('error', () => {});
  };
  /** Everything that comes back, or nothing where the connection is just closed. */
  const ask = async (request: object, who: keyof typeof keys | null = 'binh') => {
    const socket = open(who);
    socket.write(encode({ v: 1, from: who, ...request }));
    return read(socket);
  };
  return { folder, chatFiles, config, known, warned, log, asked, server, transfer, open, ask };
}

async function read(socket: TLSSocket): Promise<{ answer: any; bytes: Buffer }> {
  const chunks: Buffer[] = [];
  socket.on('data', chunk => chunks.push(chunk));
  await new Promise(closed => socket.on('close', closed)); // an error before it is no fault here
  const all = Buffer.concat(chunks);
  if (all.length < 4) return { answer: null, bytes: all };
  const end = 4 + all.readUInt32BE();
  return { answer: JSON.parse(all.toString('utf8', 4, end)), bytes: all.subarray(end) };
}

const file = { share: SHARE, path: 'Kế hoạch.pdf' };
const denied = { ok: false, code: 'denied' };

test('a colleague lists, checks and fetches a document', async t => {
  const { folder, ask, log } = await openShare(t);
  const content = randomBytes(3_000_000);
  writeFileSync(join(folder, file.path), content);
  mkdirSync(join(folder, 'Ảnh'));

  assert.deepEqual((await ask({ op: 'SHARES' })).answer, {
    ok: true,
    shares: [{ id: SHARE, label: 'Chung', kind: 'folder' }],
  });
  const { entries } = (await ask({ op: 'LIST', share: SHARE })).answer;
  assert.deepEqual(
    entries.map(({ n, t, s }: any) => [n, t, s]),
    [
      ['Ảnh', 'd', undefined],
      [file.path, 'f', content.length],
    ],
  );
  const { ok, sha256, ...expect } = (await ask({ op: 'STAT', ...file })).answer;
  assert.equal(sha256, createHash('sha256').update(content).digest('hex'));

  const rest = await ask({ op: 'GET', ...file, offset: 1_000, expect });
  assert.deepEqual(rest.answer, { ok: true, length: content.length - 1_000 });
  assert.ok(rest.bytes.equals(content.subarray(1_000)));
  await until(() => log.length === 4);
  assert.equal((await ask({ op: 'GET', ...file, offset: content.length, expect })).answer.length, 0);
  await until(() => log.length === 5);
  assert.deepEqual(
    log.map(({ op, result, path, bytes }) => [op, result, path, bytes]),
    [
      ['SHARES', 'ok', undefined, undefined],
      ['LIST', 'ok', '', undefined],
      ['STAT', 'ok', file.path, undefined],
      ['GET', 'ok', file.path, content.length - 1_000],
      ['GET', 'ok', file.path, 0],
    ],
  );

  appendFileSync(join(folder, file.path), 'x');
  assert.equal((await ask({ op: 'GET', ...file, offset: 0, expect })).answer.code, 'changed');
  renameSync(folder, `${folder}-moved`);
  assert.deepEqual((await ask({ op: 'SHARES' })).answer.shares, []);
  assert.deepEqual((await ask({ op: 'STAT', ...file })).answer, denied);
  renameSync(`${folder}-moved`, folder);
});

test('files of chats are shared only with their own folder, or one in it', async t => {
  const { folder, chatFiles, config, ask } = await openShare(t);
  const chats = join(folder, 'Talvero');
  const chat = join(chats, 'Bình');
  mkdirSync(chat, { recursive: true });
  for (const place of [folder, chat]) writeFileSync(join(place, 'a.pdf'), 'a');
  chatFiles.push(chats);
  for (const [shared, op, path, answered] of [
    [folder, 'LIST', '', 'a.pdf'],
    [folder, 'LIST', 'Talvero', 'notFound'],
    [folder, 'LIST', 'Talvero/Bình', 'notFound'],
    [folder, 'STAT', 'Talvero/Bình/a.pdf', 'notFound'],
    [folder, 'GET', 'Talvero/Bình/a.pdf', 'notFound'],
    [chats, 'LIST', '', 'Bình'],
    [chats, 'STAT', 'Bình/a.pdf', 'ok'],
    [chat, 'LIST', '', 'a.pdf'],
    [chat, 'STAT', 'a.pdf', 'ok'],
  ] as const) {
    config.shares[0]!.path = shared;
    const expect = { size: 1, mtimeMs: Math.trunc(statSync(join(chat, 'a.pdf')).mtimeMs) };
    const { answer } = await ask({ op, share: SHARE, path, ...(op === 'GET' && { offset: 0, expect }) });
    const names = answer.entries?.map(({ n }: { n: string }) => n).join();
    assert.equal(answer.code ?? names ?? 'ok', answered, `${op} ${path} in ${shared}`);
  }
});

test('a folder whose server is silent is busy, and there again once it answers', async t => {
  const { folder, ask } = await openShare(t);
  writeFileSync(join(folder, file.path), 'Kế hoạch');
  let answer = () => {};
  const silence = new Promise<void>(resolve => {
    answer = resolve;
  });
  await assert.rejects(askFar(folder, () => silence, 1));
  assert.deepEqual((await ask({ op: 'SHARES' })).answer, { ok: true, shares: [] });
  // A refusal would keep the colleague's program from looking at anything else here.
  const busy = { ok: false, code: 'busy', retryMs: 0 };
  assert.deepEqual((await ask({ op: 'LIST', share: SHARE })).answer, busy);
  assert.deepEqual((await ask({ op: 'STAT', ...file })).answer, busy);
  answer();
  assert.equal((await ask({ op: 'LIST', share: SHARE })).answer.entries.length, 1);
});

test('a malformed request is told apart from a forbidden one', async t => {
  const { folder, ask, transfer, open } = await openShare(t, {}, { bucketBurst: 100 });
  writeFileSync(join(folder, 'a.pdf'), '0123456789');
  const expect = { size: 10, mtimeMs: 1 };
  for (const [code, request] of [
    ['badReq', { op: 'SHARES', v: 2 }],
    ['badReq', { op: null }],
    ['badReq', { op: 'STAT', share: SHARE }],
    ['badReq', { op: 'LIST', share: SHARE, path: null }],
    ['badReq', { op: 'LIST', share: SHARE, limit: 501 }],
    ['badReq', { op: 'LIST', share: SHARE, limit: 0 }],
    ['badReq', { op: 'LIST', share: SHARE, cursor: 5 }],
    ['badReq', { op: 'LIST', share: SHARE, cursor: '12345678' }],
    ['badReq', { op: 'GET', share: SHARE, path: 'a.pdf', offset: -1, expect }],
    ['badReq', { op: 'GET', share: SHARE, path: 'a.pdf', offset: 0, expect: { size: 10 } }],
    ['changed', { op: 'GET', share: SHARE, path: 'a.pdf', offset: 0, expect }],
    ['notFound', { op: 'LIST', share: SHARE, path: 'none' }],
    ['denied', { op: 'LIST', share: SHARE, path: '..' }],
    ['denied', { op: 'LIST', share: 's_00000002' }],
    ['denied', { op: 'LIST', share: '__proto__' }],
    ['denied', { op: 'STAT', share: SHARE, path: '../a.pdf' }],
    ['denied', { op: 'STAT', share: SHARE, path: '' }],
  ] as const)
    assert.equal((await ask(request)).answer.code, code, JSON.stringify(request));
  const { answer: stat } = await ask({ op: 'STAT', share: SHARE, path: 'a.pdf' });
  const beyond = { offset: 11, expect: { size: 10, mtimeMs: stat.mtimeMs } };
  assert.equal((await ask({ op: 'GET', share: SHARE, path: 'a.pdf', ...beyond })).answer.code, 'badReq');

  const tooLong = open();
  tooLong.write(encode({ v: 1, from: 'binh', op: 'SHARES', x: 'x'.repeat(4_096) }));
  assert.equal((await read(tooLong)).answer, null);
  assert.ok(transfer.port);
});

test('only a device with the certificate that the chat remembers is let in', async t => {
  const { ask, known, warned, log, open, transfer } = await openShare(t);
  const warning = t.mock.method(console, 'warn', () => {}).mock;
  assert.deepEqual((await ask({ op: 'SHARES' }, null)).answer, denied);
  assert.deepEqual((await ask({ op: 'SHARES', from: 'dung' })).answer, denied);
  assert.equal(known.size, 2);
  assert.deepEqual([...warned], []);
  // Bình says that he is Chi. Nobody is served in her name until the user has looked at it.
  assert.deepEqual((await ask({ op: 'SHARES', from: 'chi' })).answer, denied);
  assert.deepEqual([...warned], ['chi']);
  assert.deepEqual((await ask({ op: 'SHARES' }, 'chi')).answer, denied);
  assert.equal((await ask({ op: 'SHARES' })).answer.ok, true);
  assert.deepEqual(log[0], {
    ts: log[0]!.ts,
    dir: 'served',
    deviceId: null,
    ip: '127.0.0.1',
    op: 'SHARES',
    result: 'denied',
  });

  for (let i = 0; i < 6; i++) await ask({ op: 'x' }, null);
  assert.equal(warning.callCount(), 1);
  assert.equal(log.at(-1)!.result, 'banned');
  assert.equal((await read(open())).answer, null);
  const plain = connectPlainly(transfer.port, '127.0.0.1')
    .on('error', () => {})
    .resume();
  await once(plain, 'close');
});

test('the user is asked about a new device once, and what they decide counts at once', async t => {
  const { ask, asked, config, known, server, log } = await openShare(t, { approve: true });
  const pending = { ok: false, code: 'pending' };
  for (let i = 0; i < 3; i++) assert.deepEqual((await ask({ op: 'SHARES' })).answer, pending);
  const fp = known.get('binh')!;
  assert.deepEqual(asked, [{ deviceId: 'binh', name: 'binh', fpShort: fpShort(fp) }]);
  assert.deepEqual(
    server.getPending().map(({ deviceId }) => deviceId),
    ['binh'],
  );
  assert.equal(log.length, 3);

  server.decided('binh');
  await ask({ op: 'SHARES' });
  assert.equal(asked.length, 2, 'the user wants to be asked again');

  config.approvals.set('binh', { state: 'allow', ts: 1, fp });
  assert.deepEqual(server.getPending(), []);
  assert.equal((await ask({ op: 'SHARES' })).answer.ok, true);
  for (const device of ['binh', undefined]) {
    server.disconnect(device);
    assert.deepEqual((await ask({ op: 'SHARES' })).answer, denied);
    server.decided('binh');
    assert.equal((await ask({ op: 'SHARES' })).answer.ok, true);
  }
  config.approvals.set('binh', { state: 'allow', ts: 1, fp: 'another certificate' });
  assert.deepEqual((await ask({ op: 'SHARES' })).answer, pending);
  config.approve = false;
  assert.equal((await ask({ op: 'SHARES' })).answer.ok, true);
  config.approvals.set('binh', { state: 'deny', ts: 1, fp: '' });
  assert.deepEqual((await ask({ op: 'SHARES' })).answer, denied);
  config.approvals.clear();
  config.enabled = false;
  assert.deepEqual((await ask({ op: 'SHARES' })).answer, denied);
});

test('whoever asks too much has to wait', async t => {
  const { folder, ask, open, server } = await openShare(
    t,
    { limits: { mbps: 0.1 } },
    { bucketBurst: 5, bucketRate: 0.01 },
  );
  writeFileSync(join(folder, 'a.pdf'), randomBytes(2_000_000));
  const { ok, sha256, ...expect } = (await ask({ op: 'STAT', share: SHARE, path: 'a.pdf' })).answer;
  const get = { op: 'GET', share: SHARE, path: 'a.pdf', offset: 0, expect };
  const download = () => {
    const socket = open();
    socket.write(encode({ v: 1, from: 'binh', ...get }));
    return once(socket, 'data').then(() => socket);
  };
  const running = await Promise.all([download(), download()]);
  assert.deepEqual((await ask(get)).answer, { ok: false, code: 'busy', retryMs: 2_000 });
  assert.equal(server.stats().gets, 2);
  writeFileSync(join(folder, 'a.txt'), 'Chào');
  const short = { size: 5, mtimeMs: Math.floor(statSync(join(folder, 'a.txt')).mtimeMs) };
  assert.equal((await ask({ ...get, path: 'a.txt', expect: short })).bytes.toString(), 'Chào');

  for (let i = 0; i < 4; i++) assert.equal((await ask({ op: 'LIST', share: SHARE })).answer.ok, true);
  const { code, retryMs } = (await ask({ op: 'LIST', share: SHARE })).answer;
  assert.equal(code, 'busy');
  assert.ok(retryMs > 0 && retryMs <= 100_000);
  assert.equal((await ask({ op: 'LIST', share: SHARE }, 'chi')).answer.ok, true);
  for (const socket of running) socket.destroy();
  await until(() => server.stats().gets === 0);
});

test('a download ends when it is no longer allowed', async t => {
  const { folder, ask, open, config, server, log } = await openShare(t, { limits: { mbps: 0.1 } });
  writeFileSync(join(folder, 'a.pdf'), randomBytes(3_000_000));
  const { ok, sha256, ...expect } = (await ask({ op: 'STAT', share: SHARE, path: 'a.pdf' })).answer;
  const socket = open();
  socket.write(encode({ v: 1, from: 'binh', op: 'GET', share: SHARE, path: 'a.pdf', offset: 0, expect }));
  await once(socket, 'data');
  assert.equal(server.revoke(), 0);
  config.shares[0]!.enabled = false;
  const closed = once(socket.resume(), 'close');
  assert.equal(server.revoke('chi') + server.revoke(), 1);
  await closed;
  await until(() => log.at(-1)!.result === 'aborted');
  assert.ok(log.at(-1)!.bytes! < 3_000_000);
});

test('silent connections keep neither colleagues nor chat files out', async t => {
  const { folder, ask, open, transfer, server, warned } = await openShare(
    t,
    {},
    { headerMs: 60_000, overflowHeaderMs: 60_000 },
  );
  writeFileSync(join(folder, 'photo'), 'a photo');
  transfer.register('f1', join(folder, 'photo'), 7);
  const silent = Array.from({ length: 6 }, () => open(null));
  t.after(() => silent.forEach(socket => void socket.destroy()));
  await until(() => server.stats().preAuth === 6);
  const busy = { ok: false, code: 'busy', retryMs: 1_000 };
  assert.deepEqual((await ask({ op: 'SHARES' }, null)).answer, busy);
  assert.deepEqual((await ask({ op: 'SHARES', from: 'chi' })).answer, busy);
  assert.equal(warned.size, 0);
  for (const who of ['binh', 'chi'] as const)
    assert.equal((await ask({ op: 'SHARES' }, who)).answer.ok, true);
  // A photo for the whole office is fetched by all at once.
  const photos = Array.from({ length: 40 }, async () => {
    const socket = open(null);
    socket.write(encode({ fileId: 'f1' }));
    const [photo] = await once(socket, 'data');
    return photo.toString();
  });
  assert.deepEqual(new Set(await Promise.all(photos)), new Set(['a photo']));
  for (const each of silent) each.destroy();
  await until(() => server.stats().preAuth === 0);
});
