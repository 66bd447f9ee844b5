import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import type { FmChange } from '../src/shared/bridge/library.ts';
import { openTwoBackEnds, peerNamed } from './kit/back-end.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';

test('a document that came from a colleague is at hand, and known to come from them', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { deviceId: binhId } = await peerNamed(an, 'Bình');
  mkdirSync(join(binh.home, 'Documents'), { recursive: true });
  writeFileSync(join(binh.home, 'Documents/Ghi chú.txt'), 'của tôi');
  const original = join(an.home, 'Kế hoạch.txt');
  writeFileSync(original, 'kế hoạch năm');

  const { fm } = binh.talvero;
  const heard: FmChange[] = [];
  fm.onChanged(change => heard.push(change));
  binh.talvero.onMessageNew(message => void binh.talvero.acceptFile(message.id));
  assert.deepEqual(
    (await fm.scan()).files.map(({ name }) => name),
    ['Ghi chú.txt'],
  );
  await an.talvero.sendFiles(binhId, [original]);

  const listed = await eventually(
    async () => (await fm.scan()).files.find(({ source }) => source) ?? assert.fail('nothing has come yet'),
  );
  assert.deepEqual(
    [listed.name, listed.rootId, listed.source!.direction, listed.source!.peerName, listed.source!.chatName],
    ['Kế hoạch.txt', 'talvero', 'in', 'An', 'An'],
  );
  // The folder for such files has come into being with this one, so the page is told to ask for the whole list.
  await eventually(() =>
    assert.ok(heard.some(({ upserted, full }) => full || upserted.some(({ id }) => id === listed.id))),
  );

  const { msgId } = listed.source!;
  const read = await fm.recv.readText(msgId);
  assert.ok(read.ok && read.text === 'kế hoạch năm');
  assert.deepEqual(await fm.recv.readText('unknown'), { ok: false, error: 'denied' });
  assert.equal((await fm.recv.locate(msgId))!.path, listed.path);

  // Quitting writes the list down, and the next start has it at once.
  await binh.quit();
  const cache = join(binh.home, '.config/Talvero/fm-cache.json');
  assert.ok(existsSync(cache) && readFileSync(cache, 'utf8').includes('Kế hoạch.txt'));
  await binh.start();
  const cached = await binh.talvero.fm.getCached();
  assert.deepEqual(
    cached!.files.map((file: { name: string; source?: object }) => [file.name, !!file.source]).sort(),
    [
      ['Ghi chú.txt', false],
      ['Kế hoạch.txt', true],
    ],
  );

  // Who files it away before they have looked at their documents still opens it from the chat.
  const filed = join(binh.home, 'Documents/2025/Kế hoạch.txt');
  mkdirSync(dirname(filed));
  renameSync(listed.path, filed);
  const again = await binh.talvero.fm.recv.readText(msgId);
  assert.ok(again.ok && again.text === 'kế hoạch năm');
  const sourceOf = async (path: string) =>
    (await binh.talvero.fm.scan()).files.find(file => file.path === path)?.source;
  await eventually(async () => assert.equal((await sourceOf(filed))?.msgId, msgId));

  // So does a copy that they keep, under another name and when no other is left.
  const saved = await binh.talvero.fm.recv.saveToRoot([msgId], 'documents');
  assert.ok(saved.ok);
  const renamed = await binh.talvero.fm.rename(saved.kept[0]!.file!.path, 'Năm 2025');
  assert.ok(renamed.ok);
  assert.ok((await binh.talvero.fm.trash([filed])).ok && !existsSync(filed));
  const left = await binh.talvero.fm.recv.readText(msgId);
  assert.ok(left.ok && left.text === 'kế hoạch năm');
  assert.equal((await binh.talvero.fm.recv.locate(msgId))?.path, renamed.file.path);
  await eventually(async () => {
    const { msgId: from, isKept } = (await sourceOf(renamed.file.path)) ?? {};
    assert.deepEqual([from, isKept], [msgId, true]);
  });
});
