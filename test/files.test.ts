import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { createCanvas } from '@napi-rs/canvas';
import type { Message } from '../src/shared/messages/kinds.ts';
import { openTwoBackEnds, peerNamed } from './kit/back-end.ts';
import { blackPng } from './kit/black-png.ts';
import { chat, colleague, openDesks } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('a download goes on after a power cut', { skip: withoutNetwork }, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { deviceId: binhId } = await peerNamed(an, 'Bình');
  const { deviceId: anId } = await peerNamed(binh, 'An');
  const content = randomBytes(20_000_000);
  const original = join(an.home, 'Bản vẽ.zip');
  writeFileSync(original, content);
  const offerOf = async () => (await binh.talvero.getMessages(anId)).items[0] as Message<'file'>;

  const begun = new Promise(done => {
    const { talvero } = binh;
    talvero.onMessageNew(message => void talvero.acceptFile(message.id).catch(() => {}));
    talvero.onFileProgress(done);
  });
  an.computer.useNarrowLine(true); // else everything may have arrived before the cable is out
  await an.talvero.sendFiles(binhId, [original]);
  await begun;
  an.computer.pullCable();
  const saved = join(binh.home, '.config/Talvero/data.json');
  const isCounted = () => existsSync(saved) && /"received":[1-9]/.test(readFileSync(saved, 'utf8'));
  while (!isCounted()) await pause(20);
  const partial = join(binh.home, 'Downloads/Talvero/An/Bản vẽ.zip.part');
  while (!existsSync(partial) || !statSync(partial).size) await pause(20);
  await binh.kill();
  const written = statSync(partial).size;
  an.computer.useNarrowLine(false);
  an.computer.plugCable();

  await binh.start();
  await peerNamed(binh, 'An');
  const { id, file } = await offerOf();
  assert.equal(file!.fstate, 'failed');
  const first = await new Promise<number>((done, failed) => {
    binh.talvero.onFileProgress(({ received }) => done(received));
    binh.talvero.acceptFile(id).catch(failed);
  });
  // Either may be behind: what was counted is saved now and then, and what was written waits for the disk.
  const kept = Math.min(file!.received, written);
  assert(first > kept, `from ${kept} to ${first}`);
  let now = await offerOf();
  for (; now.file!.fstate === 'downloading'; now = await offerOf()) await pause(20);
  assert(readFileSync(now.file!.path!).equals(content));
  assert.deepEqual(readdirSync(join(binh.home, 'Downloads/Talvero/An')), ['Bản vẽ.zip']);
});

test('photos arrive whole and without a click, whoever was gone meanwhile', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { deviceId: binhId } = await peerNamed(an, 'Bình');
  const { deviceId: anId } = await peerNamed(binh, 'An');
  const photos = Array.from({ length: 6 }, () => randomBytes(700_000));
  const paths = photos.map((photo, i) => {
    const path = join(an.home, `${i}.jpg`);
    writeFileSync(path, photo);
    return path;
  });
  an.computer.useNarrowLine(true);
  const isComing = () => new Promise(done => binh.talvero.onFileProgress(done));
  const begun = isComing();
  await an.talvero.sendFiles(binhId, paths);
  await begun;
  await an.kill();
  const goesOn = isComing();
  await an.start();
  await goesOn;
  await binh.kill();
  an.computer.useNarrowLine(false);
  await binh.start();
  await eventually(async () => {
    const { items } = await binh.talvero.getMessages(anId);
    const files = items.map(message => (message as Message<'image'>).file!);
    assert.deepEqual(
      files.map(({ fstate }) => fstate),
      photos.map(() => 'done'),
    );
    for (const [i, photo] of photos.entries()) assert(readFileSync(files[i]!.path!).equals(photo));
  });
});

test('the timeline decodes previews alone, and a giant picture freezes nobody', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const [an, binh] = await openDesks(t, 'An', 'Bình');
  const photo = join(an!.home, 'photo.png');
  writeFileSync(photo, createCanvas(4000, 3000).toBuffer('image/png'));
  const giant = join(an!.home, 'giant.png');
  writeFileSync(giant, blackPng(16_000));
  const { page } = binh!;
  await chat(page, 'An').click();
  let letCome = () => {};
  const mayCome = new Promise<void>(done => {
    letCome = done;
  });
  await page.route('**/preview/*', route => mayCome.then(() => route.continue()));
  const { deviceId: binhId } = await colleague(an!.page, 'Bình');
  await an!.page.evaluate(([to, ...paths]) => talvero.sendFiles(to!, paths), [binhId, giant, photo]);
  // Until the preview is made, the small picture that came with the message stands there.
  const small = page.locator('#messages .photo[style*="url("]:has(.photo-open)');
  await small.waitFor();
  letCome();
  await small.waitFor({ state: 'detached' });
  const pictures = page.locator('#messages .photo img');
  const sizes = () => pictures.evaluateAll(all => all.map(img => (img as HTMLImageElement).naturalWidth));
  // The sign in place of a picture is 320 points wide.
  while (`${await sizes()}` !== '320,720') await pause(20);
});
