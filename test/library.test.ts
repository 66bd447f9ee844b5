import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { FmChange } from '../src/shared/bridge/library.ts';
import { openDesks } from './kit/desks.ts';
import { withoutNetwork } from './kit/network.ts';
import { type Desk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;
declare const heard: FmChange[];

test('a document that came from a colleague is at hand, and known to come from them', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const [an, binh] = (await openDesks(t, 'An', 'Bình')) as [Desk, Desk];
  mkdirSync(join(binh.home, 'Documents'), { recursive: true });
  writeFileSync(join(binh.home, 'Documents/Ghi chú.txt'), 'của tôi');
  const original = join(an.home, 'Kế hoạch.txt');
  writeFileSync(original, 'kế hoạch năm');

  await binh.page.evaluate(async () => {
    Object.assign(globalThis, { heard: [] });
    talvero.fm.onChanged(change => void heard.push(change));
    talvero.onMessageNew(message => void talvero.acceptFile(message.id));
  });
  const before = await binh.page.evaluate(async () =>
    (await talvero.fm.scan()).files.map(({ name }) => name),
  );
  assert.deepEqual(before, ['Ghi chú.txt']);
  await an.page.evaluate(async (path: string) => {
    const [peer] = await talvero.getPeers();
    await talvero.sendFiles(peer!.deviceId, [path]);
  }, original);

  const listed = await binh.page.evaluate(async () => {
    for (;;) {
      const file = (await talvero.fm.scan()).files.find(({ source }) => source);
      if (file) return file;
      await new Promise(next => setTimeout(next, 50));
    }
  });
  assert.deepEqual(
    [listed.name, listed.rootId, listed.source!.direction, listed.source!.peerName, listed.source!.chatName],
    ['Kế hoạch.txt', 'talvero', 'in', 'An', 'An'],
  );
  // The folder for such files has come into being with this one, so the page is told to ask for the whole list.
  await binh.page.waitForFunction(
    (id: string) => heard.some(({ upserted, full }) => full || upserted.some(file => file.id === id)),
    listed.id,
  );

  const read = await binh.page.evaluate(async (id: string) => {
    const text = await talvero.fm.recv.readText(id);
    return [text, await talvero.fm.recv.readText('unknown'), await talvero.fm.recv.locate(id)] as const;
  }, listed.source!.msgId);
  assert.ok(read[0].ok && read[0].text === 'kế hoạch năm');
  assert.deepEqual(read[1], { ok: false, error: 'denied' });
  assert.equal(read[2]!.path, listed.path);

  // Quitting writes the list down, and the next start has it at once.
  await binh.quit();
  const cache = join(binh.home, '.config/Talvero/fm-cache.json');
  assert.ok(existsSync(cache) && readFileSync(cache, 'utf8').includes('Kế hoạch.txt'));
  await binh.start();
  const cached = await binh.page.evaluate(() => talvero.fm.getCached());
  assert.deepEqual(
    cached!.files.map((file: { name: string; source?: object }) => [file.name, !!file.source]).sort(),
    [
      ['Ghi chú.txt', false],
      ['Kế hoạch.txt', true],
    ],
  );
});
