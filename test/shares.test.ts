import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { RemoteJob, ShareRequest } from '../src/shared/bridge/shares.ts';
import { openTwoBackEnds, peerNamed } from './kit/back-end.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';

/** Megabytes a second: at this speed the document takes minutes, so there is time to disturb it. */
const SLOW = 0.1;

test('a colleague asks, looks into a folder, and gets a document whatever comes between', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { share } = an.talvero.fm;
  const remote = () => binh.talvero.fm.remote;

  const folder = join(an.home, 'Hợp đồng');
  const old = join(folder, 'Cũ: 2025'); // Windows couldn't call it so
  mkdirSync(old, { recursive: true });
  const plan = randomBytes(10 * 1_048_576);
  writeFileSync(join(folder, 'Kế hoạch.pdf'), plan);
  writeFileSync(join(old, 'Ghi chú?.txt'), 'Đã ký');
  writeFileSync(join(folder, 'setup.exe'), 'MZ');
  an.pickNext(folder);
  const added = await share.addFolder({ kind: 'folder' });
  assert(added.ok);
  const { id } = added.share;
  await share.setEnabled(true);
  await share.setLimits({ mbps: SLOW });

  // They have to have met in the chat.
  const { deviceId: anId } = await peerNamed(binh, 'An');
  await binh.talvero.send(anId, 'Cho mình xem hợp đồng nhé');
  await eventually(async () => assert.equal((await remote().peers())[0]?.name, 'An'));

  const asked = new Promise<ShareRequest>(resolve => share.onRequest(resolve));
  assert.deepEqual(await remote().shares(anId), { ok: false, error: 'pending' });
  const { deviceId: binhId, name, fpShort } = await asked;
  assert.equal(name, 'Bình');
  assert((await share.decide(binhId, 'allow', fpShort)).ok);
  const found = await remote().shares(anId);
  assert.deepEqual(found, { ok: true, shares: [{ id, label: 'Hợp đồng', kind: 'folder' }], hidden: 0 });
  const page = await remote().list(anId, id);
  assert.deepEqual(page.ok && page.entries.map(entry => entry.name), ['Cũ_ 2025', 'Kế hoạch.pdf']);
  const preview = await remote().preview(anId, id, 'Cũ_ 2025/Ghi chú_.txt');
  assert(preview.ok);
  const notes = await remote().list(anId, id, 'Cũ_ 2025');
  assert(notes.ok);
  const { size, mtimeMs } = notes.entries[0]!;
  const now = await remote().stat(anId, id, 'Cũ_ 2025/Ghi chú_.txt');
  assert(now.ok);
  for (const told of [preview, now])
    assert.deepEqual([told.size, told.mtimeMs], [size, mtimeMs], 'the same version');
  const text = await remote().readText(preview.token);
  assert.equal(text.ok && text.text, 'Đã ký');

  const download = async () => {
    const begun = await remote().download(anId, id, 'Kế hoạch.pdf');
    assert(begun.ok);
    const received = async () => (await remote().jobs()).find(({ jobId }) => jobId === begun.jobId)!.received;
    return { ...begun, received };
  };
  const first = await download();
  await eventually(async () => assert((await first.received()) > 0));
  // An's end of the connection is gone, and Bình can't hear of it before the cable is back.
  an.computer.pullCable();
  await share.setEnabled(false);
  await share.setEnabled(true);
  an.computer.plugCable();
  const [cut] = await eventually(async () => {
    const aborted = (await share.readLog()).filter(({ result }) => result === 'aborted');
    assert.equal(aborted.length, 1);
    return aborted;
  });
  await eventually(async () => assert((await first.received()) > cut!.bytes!));
  await binh.quit();

  await binh.start();
  await share.setLimits({ mbps: 1_000 });
  await eventually(async () => assert.equal((await remote().peers())[0]?.name, 'An'));
  const done = new Promise<RemoteJob>(resolve => {
    remote().onProgress(job => job.state === 'done' && job.kind === 'download' && resolve(job));
  });
  await download();
  const { file, name: kept } = await done;
  assert.equal(kept, 'Kế hoạch.pdf');
  assert(readFileSync(file!.path).equals(plan));
  assert.deepEqual(readdirSync(join(file!.path, '..')), [kept]);

  const [last] = (await share.readLog()).filter(({ op }) => op === 'GET');
  assert(last!.bytes! < plan.length, 'it began anew');

  await share.setEnabled(false);
  assert.deepEqual(await remote().stat(anId, id, 'Kế hoạch.pdf'), { ok: false, error: 'denied' });
});

test('nobody finds what was sent privately in the shared folder around it', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { share } = an.talvero.fm;
  const folder = join(an.home, 'Tài liệu');
  const received = join(folder, 'Đã nhận');
  mkdirSync(received, { recursive: true });
  writeFileSync(join(folder, 'Nội quy.txt'), '');
  an.pickNext(folder);
  const added = await share.addFolder({ kind: 'folder' });
  assert(added.ok);
  await share.setEnabled(true);
  await share.setApprove(false);
  an.pickNext(received);
  await an.talvero.pickDownloadDir();

  const { deviceId: anId } = await peerNamed(binh, 'An');
  const salaries = join(binh.home, 'Lương.txt');
  writeFileSync(salaries, 'Bí mật');
  an.talvero.onMessageNew(({ id }) => void an.talvero.acceptFile(id));
  await binh.talvero.sendFiles(anId, [salaries]);
  await eventually(() => assert(existsSync(join(received, 'Bình', 'Lương.txt'))));
  const found = async () => {
    const page = await binh.talvero.fm.remote.list(anId, added.share.id);
    return page.ok && page.entries.map(({ name }) => name);
  };
  assert.deepEqual(await found(), ['Nội quy.txt']);
  an.pickNext(an.home);
  await an.talvero.pickDownloadDir();
  assert.deepEqual(await found(), ['Nội quy.txt'], 'it still lies there');
});
