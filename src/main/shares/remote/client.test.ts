import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createServer, type TLSSocket } from 'node:tls';
import { holdFile, limitFiles } from '../../../../test/kit/disk.ts';
import { until } from '../../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import type { RemoteJob, ShareLogEntry } from '../../../shared/bridge/shares.ts';
import { askFar } from '../../disk/far-folder.ts';
import { generateTlsMaterial } from '../../lan/certificate.ts';
import { fpOfPem } from '../../lan/connection/fingerprint.ts';
import { createShareClient, type ShareClientDeps } from './client.ts';
import { finish } from './partial-files.ts';

const { tlsKey: key, tlsCert: cert } = generateTlsMaterial();
const SHARE = 's_0000000a';
const PLAN = 'Kế hoạch/Kế hoạch 2027.pdf';
type Request = Record<string, any>;
type Answer = (request: Request, socket: TLSSocket) => void;

const frame = (value: unknown): Buffer => {
  const body = Buffer.isBuffer(value) ? value : Buffer.from(JSON.stringify(value));
  const length = Buffer.alloc(4);
  length.writeUInt32BE(body.length);
  return Buffer.concat([length, body]);
};
const say =
  (value: unknown, ...more: (string | Buffer)[]): Answer =>
  (_, socket) =>
    void socket.end(Buffer.concat([frame(value), ...more.map(Buffer.from)]));

/** An looks into Bình's folder, whose computer serves one document and answers as a test tells it to. */
async function visit(t: TestContext, changes: Partial<ShareClientDeps> = {}) {
  const requests: Request[] = [];
  // Without zeros: those at the end of a partial file count as missing.
  const document = {
    bytes: Buffer.from(randomBytes(300_000).map(byte => byte || 1)),
    mtimeMs: 1_700_000_000_123,
  };
  /** Taken one after another, before the usual answer. */
  const next: Record<string, Answer[]> = {};
  const usual: Record<string, Answer> = {
    STAT: (_, socket) => {
      const { bytes, mtimeMs } = document;
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      say({ ok: true, size: bytes.length, mtimeMs, sha256 })(_, socket);
    },
    GET: ({ offset, expect }, socket) => {
      const rest = document.bytes.subarray(offset);
      if (expect.mtimeMs !== document.mtimeMs) say({ ok: false, code: 'changed' })({}, socket);
      else say({ ok: true, length: rest.length }, rest)({}, socket);
    },
  };
  const server = createServer({ key, cert, requestCert: true, rejectUnauthorized: false }, socket => {
    socket.on('error', () => {});
    socket.once('data', data => {
      assert.equal(data.readUInt32BE(), data.length - 4);
      const request = JSON.parse(data.toString('utf8', 4));
      requests.push(request);
      (next[request.op]?.shift() ?? usual[request.op]!)(request, socket);
    });
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');

  const home = temporaryFolder();
  const binh = {
    deviceId: 'binh',
    name: 'Bình',
    ip: '127.0.0.1',
    chatPort: 1,
    caps: 1,
    online: true,
    lastSeen: 0,
    filePort: (server.address() as AddressInfo).port,
  };
  const events: RemoteJob[] = [];
  const log: ShareLogEntry[] = [];
  const deps: ShareClientDeps = {
    tls: { key, cert },
    selfId: () => 'an',
    getPeer: id => (id === 'binh' ? binh : undefined),
    getFingerprint: () => fpOfPem(cert)!,
    peerName: () => 'Bình',
    downloadDir: () => home,
    tmpDir: join(home, 'share-tmp'),
    onProgress: event => events.push(event),
    log: { add: entry => log.push(entry) },
    motw: true,
    ...changes,
    limits: { maxRetryWaitMs: 1, ...changes.limits },
  };
  const folder = join(home, 'Tủ chung', 'Bình');
  const client = createShareClient(deps);
  t.after(() => client.stop());
  return {
    client,
    binh,
    document,
    next,
    requests,
    events,
    log,
    folder,
    home,
    server,
    /** The same user on another day. */
    restart: () => createShareClient(deps),
    /** Without the marks, which are files of their own except on Windows. */
    inFolder: () =>
      readdirSync(folder)
        .filter(name => !name.includes(':'))
        .sort(),
    /** Downloads the document, or tries to, and answers what became of it. */
    async fetch(by = client) {
      const begun = await by.download('binh', SHARE, PLAN);
      return begun.ok ? by.result(begun.jobId)! : begun;
    },
  };
}

test('one frame asks, and only a whole sound answer counts', async t => {
  // The other computer may have to read a large file before it answers.
  const { client, next, requests, log } = await visit(t, { limits: { idleMs: 1 } });
  next.SHARES = [say({ ok: true, shares: [{ id: SHARE, label: 'Tủ', kind: 'folder' }] })];
  assert.deepEqual(await client.shares('binh'), {
    ok: true,
    hidden: 0,
    shares: [{ id: SHARE, label: 'Tủ', kind: 'folder' }],
  });
  next.LIST = [
    async (_, socket) => {
      for (const byte of frame({ ok: true, entries: [], next: '400' })) {
        await new Promise(sent => socket.write(Buffer.from([byte]), sent));
      }
      socket.end();
    },
  ];
  assert.deepEqual(await client.list('binh', SHARE, '', '200'), {
    ok: true,
    entries: [],
    hidden: 0,
    next: '400',
  });
  assert.equal((await client.stat('binh', SHARE, PLAN)).ok, true);
  assert.deepEqual(requests, [
    { v: 1, from: 'an', op: 'SHARES' },
    { v: 1, from: 'an', op: 'LIST', share: SHARE, path: '', cursor: '200' },
    { v: 1, from: 'an', op: 'STAT', share: SHARE, path: PLAN },
  ]);
  assert.deepEqual(
    log.map(({ op, result, name, path }) => [op, result, name, path]),
    [
      ['SHARES', 'ok', 'Bình', undefined],
      ['LIST', 'ok', 'Bình', ''],
      ['STAT', 'ok', 'Bình', PLAN],
    ],
  );

  for (const [answer, error] of [
    [say({ ok: true, shares: [] }, 'more'), 'protocol'],
    [say({ ok: true, shares: 1 }), 'protocol'],
    [say({ ok: 1 }), 'protocol'],
    [say([]), 'protocol'],
    [say(Buffer.from('{"ok"')), 'protocol'],
    [say({ ok: false, code: 'forbidden' }), 'protocol'],
    [(_, socket) => socket.end(Buffer.from([0, 0x10, 0, 1])), 'protocol'],
    [(_, socket) => socket.end(frame({ ok: true, shares: [] }).subarray(0, 9)), 'network'],
    [(_, socket) => socket.destroy(), 'network'],
    [say({ ok: false, code: 'pending' }), 'pending'],
  ] as [Answer, string][]) {
    next.SHARES = [answer];
    assert.deepEqual(await client.shares('binh'), { ok: false, error }, `${answer}`);
  }
});

test('an answer or a document that never comes is given up', async t => {
  const { client, next } = await visit(t, { limits: { headerMs: 50 } });
  next.SHARES = [() => {}];
  const timeout = { ok: false, error: 'timeout' };
  assert.deepEqual(await client.shares('binh'), timeout);

  const stalled = await visit(t, { limits: { idleMs: 50, resumeTries: 0 } });
  stalled.next.GET = [(_, socket) => void socket.write(frame({ ok: true, length: 300_000 }))];
  assert.deepEqual(await stalled.fetch(), timeout);
});

test('nobody is asked who was not met, or who shows another certificate', async t => {
  const warned: string[] = [];
  let isAnothers = true;
  const { client, binh, requests } = await visit(t, {
    getFingerprint: () => '0'.repeat(64),
    isAnother: () => isAnothers,
    isShutOut: id => warned.includes(id),
    onKeyMismatch: id => void warned.push(id),
  });
  const ask = async () => (await client.shares('binh')) as { error: string };
  assert.deepEqual([(await ask()).error, warned], ['offline', []], 'a colleague who has the address now');
  isAnothers = false;
  assert(client.usable('binh'));
  assert.equal((await ask()).error, 'keyChanged');
  assert(!client.usable('binh'));
  assert.equal((await ask()).error, 'keyChanged');
  assert.deepEqual([warned, requests], [['binh'], []]);

  for (const [changes, error] of [
    [{ filePort: 70_000 }, 'unsupported'],
    [{ caps: 2 }, 'unsupported'],
    [{ ip: 'binh.example' }, 'offline'],
    [{ online: false }, 'offline'],
  ] as const) {
    Object.assign(binh, changes);
    assert.equal((await ask()).error, error);
  }
  for (const answer of [
    await client.shares('no id'),
    await client.list('binh', 's_1', ''),
    await client.list('binh', SHARE, '../a'),
    await client.list('binh', SHARE, '', '10000'),
    await client.stat('binh', SHARE, 'setup.exe'),
    await client.download('binh', SHARE, ''),
  ])
    assert.deepEqual(answer, { ok: false, error: 'invalid' });
});

test('who refuses or is busy is left alone for a while', async t => {
  const { client, next, requests } = await visit(t);
  // A short wait is part of the answer: long folders are read faster than one device may ask.
  next.LIST = [say({ ok: false, code: 'busy', retryMs: 5 }), say({ ok: true, entries: [] })];
  assert((await client.list('binh', SHARE, '')).ok);

  next.STAT = [
    say({ ok: false, code: 'busy', retryMs: 0 }),
    say({ ok: false, code: 'busy', retryMs: 900_000 }),
  ];
  assert.deepEqual(await client.stat('binh', SHARE, PLAN), { ok: false, error: 'busy', retryMs: 0 });
  assert.deepEqual(await client.stat('binh', SHARE, PLAN), { ok: false, error: 'busy', retryMs: 600_000 });
  const { length } = requests;
  const still = (await client.shares('binh')) as { error: string; retryMs: number };
  assert(still.error === 'busy' && still.retryMs > 1_000 && still.retryMs <= 60_000);
  assert.equal(requests.length, length);
});

test('"denied" counts for everything', async t => {
  const { client, next, requests } = await visit(t);
  next.LIST = [say({ ok: false, code: 'denied' })];
  assert.deepEqual(await client.list('binh', SHARE, ''), { ok: false, error: 'denied' });
  const { error, retryMs } = (await client.stat('binh', SHARE, PLAN)) as { error: string; retryMs: number };
  assert(error === 'denied' && retryMs > 0 && retryMs <= 10_000);
  assert.equal(requests.length, 1);
});

test('a download goes on where it broke off, and overwrites nothing', async t => {
  const { client, next, document, requests, events, log, folder, inFolder, fetch } = await visit(t);
  const { length } = document.bytes;
  const breakOff: Answer = ({ offset }, socket) => {
    const header = frame({ ok: true, length: length - offset });
    socket.end(Buffer.concat([header, document.bytes.subarray(offset, offset + 100_000)]));
  };
  next.GET = [breakOff, breakOff];
  const [first, second] = await Promise.all([
    client.download('binh', SHARE, PLAN),
    client.download('binh', SHARE, PLAN),
  ]);
  assert(first.ok && second.ok);
  assert.deepEqual(second, { ...first, existing: true });
  const result = await client.result(first.jobId);
  const path = join(folder, 'Kế hoạch 2027.pdf');
  const mtimeMs = 1_700_000_000_000;
  assert.deepEqual(result, { ok: true, path, name: 'Kế hoạch 2027.pdf', size: length, mtimeMs, motw: true });
  assert.deepEqual(readFileSync(path), document.bytes);

  const offsets = requests.filter(({ op }) => op === 'GET').map(({ offset }) => offset);
  assert.deepEqual(offsets, [0, 100_000, 200_000]);
  assert.deepEqual([...new Set(events.map(({ state }) => state))], ['downloading', 'verifying', 'done']);
  assert.deepEqual(log.at(-1)!.bytes, length);

  assert.equal(((await fetch()) as { name: string }).name, 'Kế hoạch 2027 (1).pdf');
  assert.deepEqual(inFolder(), ['Kế hoạch 2027 (1).pdf', 'Kế hoạch 2027.pdf']);
  document.bytes = Buffer.alloc(0);
  assert.equal(((await fetch()) as { size: number }).size, 0);
});

test('on Windows a long title is shortened until Word can open its path', async () => {
  const folder = temporaryFolder();
  for (const end of ['.docx', ' (1).docx']) {
    const partial = join(folder, 'a.part');
    writeFileSync(partial, 'a');
    const path = await finish(partial, folder, `${'Nghị định '.repeat(17)}.docx`, 100);
    assert.ok(path.length <= 100 && path.startsWith(join(folder, 'Nghị định')) && path.endsWith(end), path);
    assert.equal(readFileSync(path, 'utf8'), 'a');
  }
});

test('what has come stays when the colleague goes, for the next day', async t => {
  const { next, document, binh, requests, inFolder, fetch, restart, events } = await visit(t);
  next.GET = [
    (_, socket) => {
      binh.online = false;
      const header = frame({ ok: true, length: document.bytes.length });
      socket.end(Buffer.concat([header, document.bytes.subarray(0, 200_000)]));
    },
  ];
  assert.deepEqual(await fetch(), { ok: false, error: 'offline' });
  assert.deepEqual(events.at(-1)!.state, 'failed');
  assert.match(inFolder().join(), /^Kế hoạch 2027\.pdf\.[0-9a-f]{12}\.part$/);

  binh.online = true;
  assert((await fetch(restart())).ok);
  assert.equal(requests.at(-1)!.offset, 200_000);
  assert.deepEqual(inFolder(), ['Kế hoạch 2027.pdf']);
});

test('a scanner that holds the fresh file costs a second try, not the content', {
  skip: process.platform === 'win32' && 'needs a hold that nothing gets past',
}, async t => {
  let letGo: (() => void) | null | undefined;
  const { requests, inFolder, folder, fetch } = await visit(t, {
    onProgress({ state }) {
      if (state === 'verifying') letGo ??= holdFile(join(folder, inFolder()[0]!));
    },
  });
  const first = await fetch();
  if (!letGo) return t.skip('only root can hold a file');
  letGo();
  assert.deepEqual(first, { ok: false, error: 'failed' });
  assert.match(inFolder().join(), /^[^,]+\.part$/);
  const { length } = requests;
  assert((await fetch()).ok);
  assert.deepEqual(inFolder(), ['Kế hoạch 2027.pdf']);
  assert.deepEqual(
    requests.slice(length).map(({ op }) => op),
    ['STAT'],
  );
});

test('a download waits while others fetch large files, a preview is told soon', async t => {
  const { client, next, fetch, events } = await visit(t);
  const busy = say({ ok: false, code: 'busy', retryMs: 1 });
  next.GET = Array.from({ length: 8 }, () => busy);
  assert((await fetch()).ok);
  assert.deepEqual(
    events.map(({ state }) => state).filter((state, i, all) => state !== all[i - 1]),
    ['downloading', 'queued', 'downloading', 'verifying', 'done'],
  );
  next.GET = Array.from({ length: 4 }, () => busy);
  assert.equal(((await client.preview('binh', SHARE, PLAN)) as { error: string }).error, 'busy');
});

test('a document that is saved meanwhile is fetched anew, once', async t => {
  const { next, document, fetch, folder } = await visit(t);
  const save: Answer = (_, socket) => {
    document.mtimeMs++;
    document.bytes = randomBytes(1_000);
    say({ ok: false, code: 'changed' })(_, socket);
  };
  next.GET = [save];
  assert((await fetch()).ok);
  assert.deepEqual(readFileSync(join(folder, 'Kế hoạch 2027.pdf')), document.bytes);
  next.GET = [save, save];
  assert.deepEqual(await fetch(), { ok: false, error: 'changed' });
});

test('nothing is left of a download that went wrong', async t => {
  let free = Infinity;
  const { next, document, fetch, inFolder, log } = await visit(t, { freeBytes: async () => free });
  const { length } = document.bytes;
  const wrong = { ok: true, size: length, mtimeMs: document.mtimeMs, sha256: '0'.repeat(64) };
  for (const [answers, error] of [
    [{ GET: [say({ ok: true, length }, document.bytes, 'more')] }, 'protocol'],
    [{ GET: [say({ ok: true, length: length + 1 }, document.bytes, 'm')] }, 'protocol'],
    [{ STAT: [say(wrong)] }, 'integrity'],
    [{ STAT: [say({ ...wrong, size: 209_715_201 })] }, 'tooBig'],
    [{ GET: [say({ ok: false, code: 'notFound' })] }, 'notFound'],
  ] as [Record<string, Answer[]>, string][]) {
    Object.assign(next, answers);
    assert.deepEqual(await fetch(), { ok: false, error });
    assert.deepEqual(inFolder(), [], error);
  }
  assert.equal(log.filter(({ result }) => result === 'integrity').length, 1);

  free = 100 * 1_048_576 + length - 1;
  assert.deepEqual(await fetch(), { ok: false, error: 'noSpace' });
  free = Infinity;
  if (!limitFiles(100_000)) return;
  t.after(() => limitFiles('unlimited'));
  assert.deepEqual(await fetch(), { ok: false, error: 'noSpace' });
  assert.deepEqual(inFolder(), []);
});

test('a download into a folder whose server is silent is given up', async t => {
  const { client, home, document, inFolder } = await visit(t);
  let answer = () => {};
  const silence = new Promise<void>(resolve => {
    answer = resolve;
  });
  await assert.rejects(askFar(home, () => silence, 1));
  assert.deepEqual(await client.download('binh', SHARE, PLAN), { ok: false, error: 'failed' });
  answer();
  await silence;
  const begun = await client.download('binh', SHARE, PLAN);
  assert(begun.ok);
  const fetched = await client.result(begun.jobId);
  assert(fetched?.ok && fetched.size === document.bytes.length);
  assert.deepEqual(inFolder(), [fetched.name]);
});

test('a cancelled download ends, also one that still waits for its turn', async t => {
  const { client, next, events, inFolder, document, requests } = await visit(t, {
    limits: { perPeerGets: 1 },
  });
  const header = frame({ ok: true, length: document.bytes.length });
  next.GET = [(_, socket) => void socket.write(Buffer.concat([header, document.bytes.subarray(0, 9_000)]))];
  const jobs = [await client.download('binh', SHARE, PLAN), await client.download('binh', SHARE, 'b.pdf')];
  const ids = jobs.map(job => (job as { jobId: string }).jobId);
  await until(() => client.jobs()[0]!.received > 0);
  assert.deepEqual(
    client.jobs().map(({ state }) => state),
    ['downloading', 'queued'],
  );
  // A preview comes before the downloads that wait.
  next.STAT = [() => {}];
  void client.preview('binh', SHARE, 'c.pdf');
  await until(() => client.jobs().length === 3);
  assert(client.cancel(ids[0]));
  await until(() => requests.at(-1)!.path === 'c.pdf');
  assert(client.cancel(ids[1]));
  client.stop();
  for (const id of ids) assert.deepEqual(await client.result(id), { ok: false, error: 'cancelled' });
  assert(!client.cancel(ids[0]) && !client.cancel('j_0'));
  assert.deepEqual(inFolder(), []);
  assert.equal(events.filter(({ error }) => error === 'cancelled').length, 2);
});

test('a document that was cancelled comes after all when it is asked for again', async t => {
  const { client, next, inFolder, document } = await visit(t, { limits: { perPeerGets: 1 } });
  const header = frame({ ok: true, length: document.bytes.length });
  next.GET = [(_, socket) => void socket.write(Buffer.concat([header, document.bytes.subarray(0, 9_000)]))];
  const start = async (path: string) => {
    const begun = await client.download('binh', SHARE, path);
    assert(begun.ok && !begun.existing);
    return begun.jobId;
  };
  const [running, waiting] = [await start(PLAN), await start('b.pdf')];
  await until(() => client.jobs()[0]!.received > 0);
  client.cancel(waiting);
  assert.deepEqual(await client.result(waiting), { ok: false, error: 'cancelled' });
  const again = await start('b.pdf');
  client.cancel(running);
  for (const id of [await start(PLAN), again]) assert((await client.result(id)!).ok);
  assert.deepEqual(inFolder(), ['Kế hoạch 2027.pdf', 'b.pdf']);
});

test('a preview is a copy behind a token, and the last ones stay', async t => {
  const { client, document, home, next, requests } = await visit(t, {
    limits: { previewKeep: 2, perPeerGets: 1 },
  });
  // The user has gone on to another document before this one came.
  next.STAT = [() => {}];
  const passedBy = client.preview('binh', SHARE, PLAN);
  await until(() => requests.length === 1);
  const tokens: string[] = [];
  for (let i = 0; i < 3; i++) {
    const preview = await client.preview('binh', SHARE, PLAN);
    assert(preview.ok && preview.ext === 'pdf' && preview.size === document.bytes.length);
    assert.equal(preview.mtimeMs, 1_700_000_000_000);
    tokens.push(preview.token);
  }
  assert.deepEqual(await passedBy, { ok: false, error: 'cancelled' });
  assert.deepEqual(readFileSync(client.previewPath(tokens[2])!), document.bytes);
  const about = { name: 'Kế hoạch 2027.pdf', ext: 'pdf', size: document.bytes.length, peerId: 'binh' };
  assert.deepEqual(client.previewInfo(tokens[2]), about);
  assert.equal(client.previewPath(tokens[0]), null);
  assert.equal(client.previewPath(tokens[2]!.toUpperCase()), null);
  assert(client.closePreview(tokens[1]) && !client.closePreview(tokens[1]));
  next.GET = [say({ ok: false, code: 'notFound' })];
  assert.deepEqual(await client.preview('binh', SHARE, PLAN), { ok: false, error: 'notFound' });
  const copies = () => readdirSync(join(home, 'share-tmp'));
  await until(() => copies().length === 1);
  client.stop();
  assert.throws(copies);
});

test('only what nobody has gone on with for a day is swept', async t => {
  const { client, folder, home, inFolder } = await visit(t);
  mkdirSync(join(home, 'share-tmp', 'old'), { recursive: true });
  mkdirSync(folder, { recursive: true });
  const add = (name: string, ageHours: number) => {
    writeFileSync(join(folder, name), 'x');
    const time = Date.now() / 1_000 - ageHours * 3_600;
    utimesSync(join(folder, name), time, time);
  };
  add('a.pdf.0123456789ab.part', 25);
  add('b.pdf.0123456789ab.part', 23);
  add('c.part', 25);
  add('d.pdf', 25);
  await client.sweep();
  assert.deepEqual(inFolder(), ['b.pdf.0123456789ab.part', 'c.part', 'd.pdf']);
  assert.throws(() => statSync(join(home, 'share-tmp')));
});
