import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { createCanvas } from '@napi-rs/canvas';
import { type ChatDesk, openChatDesks } from '../../../test/kit/chat-desks.ts';
import { limitFiles } from '../../../test/kit/disk.ts';
import { until } from '../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { exceptOnWine, filesIn } from '../../../test/kit/wine.ts';
import { fileOf, type StoredMessage } from '../../shared/messages/kinds.ts';
import { createFreeFile } from '../disk/place.ts';
import { fpOfPem } from '../lan/connection/fingerprint.ts';
import { fileOrigins } from '../library/origins.ts';
import { WIN } from '../library/paths.ts';
import { pictureSize } from '../picture-size.ts';
import { Store } from '../store/store.ts';

/** The file part as a desk's store has it now. */
const held = (desk: ChatDesk, { id }: StoredMessage) => fileOf(desk.store.getById(id))!;
const contentOf = (desk: ChatDesk, message: StoredMessage) => readFileSync(held(desk, message).path!);

test('a file reaches the colleague, and both see that it did', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const content = randomBytes(300_000);
  const sent = (await an.files.sendFile(binh.id, an.file('Báo giá.pdf', content)))!;
  assert.equal(sent.kind, 'file');
  assert.equal(held(an, sent).path, join(an.downloads.dir, 'binh', 'Báo giá.pdf'));

  const offered = await binh.nextMessage();
  assert.equal(held(binh, offered).fstate, 'offered');
  await Promise.all([binh.operations.acceptFile(offered.id), binh.operations.acceptFile(offered.id)]);
  await binh.operations.acceptFile(offered.id);
  assert.deepEqual(contentOf(binh, offered), content);
  assert.deepEqual(filesIn(join(binh.downloads.dir, 'an')), ['Báo giá.pdf']);
  const states = binh.events.filter(([name]) => name === 'onFileUpdate').length;
  assert.equal(states, 2, 'downloading and done, once each');
  assert.deepEqual(binh.events.findLast(([name]) => name === 'onFileProgress')?.[1], {
    id: offered.id,
    peerId: an.id,
    received: content.length,
    size: content.length,
  });
  await until(() => held(an, sent).remoteDone);

  const again = (await an.files.sendFile(binh.id, an.file('Báo giá.pdf', 'new')))!;
  assert.equal(held(an, again).name, 'Báo giá (1).pdf');
  await binh.operations.openFile(offered.id);
  assert.deepEqual(binh.desktop.opened, [held(binh, offered).path]);

  const renamed = join(binh.downloads.dir, 'an', 'Báo giá tháng 3.pdf');
  renameSync(held(binh, offered).path!, renamed);
  binh.files.moved([{ from: held(binh, offered).path!, to: renamed }]);
  await binh.operations.openFile(offered.id);
  assert.deepEqual(binh.desktop.opened.at(-1), renamed);

  // Its drive is away, and may come back.
  renameSync(binh.downloads.dir, `${binh.downloads.dir} 2`);
  await assert.rejects(async () => binh.operations.openFile(offered.id), { message: 'notFound' });
  renameSync(`${binh.downloads.dir} 2`, binh.downloads.dir);
  await binh.operations.openFile(offered.id);
  // The user has tidied up, hears why nothing opens, and can have it again.
  rmSync(renamed);
  await assert.rejects(async () => binh.operations.showInFolder(offered.id), { message: 'notFound' });
  assert.equal(held(binh, offered).fstate, 'offered');
  await binh.operations.acceptFile(offered.id);
  assert.deepEqual(contentOf(binh, offered), content);
  rmSync(held(binh, offered).path!);
  assert.deepEqual(await binh.operations.forwardMessage(offered.id, [an.id]), []);
  assert.equal(held(binh, offered).fstate, 'offered');
});

test('of two versions the newer one is the one that was sent last, whichever is fetched first', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const offers: StoredMessage[] = [];
  for (const days of [2, 1]) {
    for (const desk of [an, binh]) desk.setClock(Date.now() - days * 86_400_000);
    await an.files.sendFile(binh.id, an.file('Báo giá.docx', `${days}`));
    offers.unshift(await binh.nextMessage());
  }
  for (const { id } of offers) await binh.files.acceptFile(id);
  const ages = offers.map(offer => Date.now() - statSync(held(binh, offer).path!).mtimeMs);
  assert.deepEqual(
    ages.map(age => Math.round(age / 86_400_000)),
    [1, 2],
  );
  // Whoever cleans up isn't offered what has just come.
  const origins = [...fileOrigins({ store: binh.store, names: { peerName: id => id } })];
  assert.deepEqual(
    origins.map(({ ts, fetchedTs }) => Math.round((fetchedTs! - ts) / 86_400_000)).sort(),
    [1, 2],
  );
});

test('a message never shows another file that got the name of its deleted one', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const get = async (content: string) => {
    const sent = (await an.files.sendFile(binh.id, an.file('Hợp đồng.docx', content)))!;
    rmSync(held(an, sent).path!); // or the next one would be called otherwise
    const message = await binh.nextMessage();
    await binh.files.acceptFile(message.id);
    return message;
  };
  const first = await get('one');
  const { path } = held(binh, first);
  rmSync(path!);
  const second = await get('the second');
  assert.deepEqual([held(binh, second).path, held(binh, first).fstate], [path, 'offered']);
  await binh.files.acceptFile(first.id);
  assert.deepEqual(
    [first, second].map(message => `${contentOf(binh, message)}`),
    ['one', 'the second'],
  );

  rmSync(path!);
  await binh.files.sendFile(an.id, binh.file('Hợp đồng.docx', 'an answer'));
  assert.equal(held(binh, second).fstate, 'offered');

  // The copy that the user keeps stands in for it, until that is another one, too.
  const kept = binh.file('Bản lưu.docx', 'one');
  const { path: place } = held(binh, first);
  binh.files.kept({ from: place!, to: kept });
  writeFileSync(kept, 'and more');
  const edited = await Promise.all([
    binh.files.editedTs(first.id, kept),
    binh.files.editedTs(first.id, place),
  ]);
  assert.deepEqual(edited, [statSync(kept).mtimeMs, null]);
  rmSync(place!);
  const third = await get('the third');
  assert.equal(held(binh, third).path, place);
  assert.equal(await binh.files.pathOf(first.id), kept);
  binh.files.kept({ from: place!, to: kept });
  assert.equal(await binh.files.pathOf(first.id), null);
  rmSync(place!);
  assert.equal(await binh.files.pathOf(third.id), kept);
});

test('nor does the message of whoever sent both, and the colleague gets each as it was sent', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const send = async (content: string) =>
    (await an.files.sendFile(binh.id, an.file('Báo giá.docx', content)))!;
  const first = await send('one');
  const { path } = held(an, first);
  rmSync(path!);
  const second = await send('the second');
  assert.equal(held(an, second).path, path);
  await assert.rejects(async () => an.operations.openFile(first.id), { message: 'notFound' });
  assert.ok(
    an.events.some(([name, update]) => name === 'onFileUpdate' && (update as StoredMessage).id === first.id),
  );
  await an.files.offers.tidy();
  for (const content of ['one', 'the second']) {
    const offer = await binh.nextMessage();
    await binh.files.acceptFile(offer.id);
    assert.equal(`${contentOf(binh, offer)}`, content);
  }
});

test('nor does whoever got a file once get another one that has its name by now', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const sent = (await an.files.sendFile(binh.id, an.file('Lương.xlsx', 'one')))!;
  const { fileId, path } = held(an, sent);
  await an.operations.forwardMessage(sent.id, [chi.id]);
  an.setClock(Date.now() + 31 * 86_400_000);
  await an.files.offers.tidy(); // from now on the file itself is served
  rmSync(path!);
  const next = (await an.files.sendFile(binh.id, an.file('Lương.xlsx', 'secret')))!;
  assert.equal(held(an, next).path, path);
  const savePath = chi.file('x', '');
  const address = { ip: '127.0.0.1', port: an.transfer.port };
  await chi.transfer.download({ ...address, fileId, totalSize: 3, savePath }).catch(() => {});
  assert.equal(readFileSync(savePath, 'utf8'), '');
});

test('a chosen file that can’t be sent is answered as missing', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  an.desktop.picked = [an.file('empty.txt', ''), an.file('list.txt', 'x')];
  const answer = (await an.operations.pickFiles(binh.id)) as unknown[];
  assert.deepEqual(
    answer.map(message => !!message),
    [false, true],
  );
});

test('pictures carry a preview, and only they an album', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const png = createCanvas(640, 480).toBuffer('image/png');
  const [photo, list] = (await an.operations.sendFiles(binh.id, [
    an.file('a.PNG', png),
    an.file('list.txt', 'x'),
    an.file('empty.txt', ''),
    dirname(an.file('b', 'x')),
    '/no/such/file',
  ])) as StoredMessage[];
  assert.equal(photo!.kind, 'image');
  assert(photo!.albumId);
  assert.match(
    held(an, photo!).thumb!,
    /^(data:image\/jpeg;base64,|file:)/,
    'inside the record, or moved out of it',
  );
  assert.equal(list!.kind, 'file');
  assert.equal(list!.albumId, undefined);

  const pasted = await an.operations.pasteImage(binh.id, new Uint8Array(png));
  assert.match(held(an, pasted!).name, /^clip-\d+\.png$/);
  assert.equal(readdirSync(join(an.downloads.dir, 'binh')).length, 3, 'a pasted picture is not copied');
});

test('a large photo is seen small, also by whoever was away or has it from somebody else', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const photo = (height: number) => createCanvas(640, height).toBuffer('image/png');
  const heightOf = (message: StoredMessage) =>
    pictureSize(Buffer.from(fileOf(message)?.thumb?.split(',')[1] ?? '', 'base64'))?.height;
  await binh.stop();
  const sent = (await an.files.sendFile(binh.id, an.file('Mặt bằng.png', photo(480))))!;
  an.store.flush(); // from here on the store has it in a file
  await binh.start();
  assert.equal(heightOf(await binh.nextMessage()), 240);
  await an.operations.forwardMessage(sent.id, [chi.id]);
  assert.equal(heightOf(await chi.nextMessage()), 240);
  writeFileSync(held(an, sent).path!, photo(600));
  await an.operations.forwardMessage(sent.id, [chi.id]);
  assert.equal(heightOf(await chi.nextMessage()), 300, 'what was drawn on it since');
});

test('a voice clip travels with its length', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const { operations } = an;
  for (const [seconds, kept] of [
    [2.5, 3],
    [-1, 0],
    ['x', 0],
  ])
    assert.equal(
      held(an, (await operations.sendVoice(binh.id, new Uint8Array([1, 2]), seconds))!).duration,
      kept,
    );
  assert.equal(await operations.sendVoice(binh.id, new Uint8Array(), 1), null);
  assert.equal(await operations.sendVoice(binh.id, 'sound', 1), null);

  const clip = await binh.nextMessage();
  assert.equal(clip.kind, 'voice');
  await binh.files.acceptFile(clip.id);
  assert.deepEqual(contentOf(binh, clip), Buffer.from([1, 2]));
  assert.deepEqual(await binh.files.media(clip.id, 'file'), {
    path: held(binh, clip).path,
    type: 'audio/webm',
  });
  rmSync(held(binh, clip).path!);
  assert.equal(await binh.files.media(clip.id, 'file'), null);
  assert.equal(held(binh, clip).fstate, 'offered');
});

test('pictures of one name that arrive together keep their own files', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const group = binh.chat.createGroup('Ảnh', [an.id, chi.id]);
  await until(() => an.store.getGroup(group.groupId) && chi.store.getGroup(group.groupId));
  const sent = (await an.files.sendFile(group.groupId, an.file('IMG_1.png', randomBytes(50_000))))!;
  await chi.files.sendFile(group.groupId, chi.file('IMG_1.png', randomBytes(60_000)));
  const offers = [await binh.nextMessage(), await binh.nextMessage()];
  await Promise.all(offers.map(({ id }) => binh.files.acceptFile(id)));
  assert.deepEqual(filesIn(join(binh.downloads.dir, 'Ảnh')), ['IMG_1 (1).png', 'IMG_1.png']);
  for (const offer of offers) {
    assert.equal(contentOf(binh, offer).length, held(binh, offer).size);
    assert.equal(
      held(binh, offer).name,
      basename(held(binh, offer).path!),
      'its card names the file that it is',
    );
  }

  // Its sender reads who has it, and who hasn't yet.
  const fetchedBy = () => held(an, sent).fetchedBy ?? [];
  await until(() => fetchedBy().includes(binh.id));
  await chi.files.acceptFile(sent.id);
  await until(() => fetchedBy().includes(chi.id));
  assert.equal(fetchedBy().length, 2);

  // Who was put out when they had just got it has it, too, and says nothing of the others.
  const next = (await an.files.sendFile(group.groupId, an.file('IMG_2.png', 'x')))!;
  await Promise.all([binh, chi].map(desk => until(() => desk.store.getById(next.id))));
  binh.chat.removeMember(group.groupId, chi.id);
  await until(() => an.store.getGroup(group.groupId)?.members.length === 2);
  chi.chat.sendFileDone(an.id, next.id);
  await until(() => held(an, next).fetchedBy);
  await binh.files.acceptFile(next.id);
  await until(() => held(an, next).fetchedBy?.length === 2);
});

test('an interrupted download goes on from what is really there', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const content = randomBytes(200_000);
  await an.files.sendFile(binh.id, an.file('plan.zip', content));
  const offer = await binh.nextMessage();
  await binh.files.acceptFile(offer.id);
  const whole = held(binh, offer).path!;
  const path = `${whole}.part`;

  for (const [why, damage] of [
    ['counted more than was written', () => truncateSync(path, 70_000)],
    ['wrote more than was counted', () => appendFileSync(path, 'surplus')],
    [
      'power cut',
      () => writeFileSync(path, Buffer.concat([content.subarray(0, 60_000), Buffer.alloc(40_000)])),
    ],
    ['lost the file', () => rmSync(path)],
  ] as const) {
    rmSync(whole);
    writeFileSync(path, content.subarray(0, 100_000));
    binh.store.updateFile(offer.id, { fstate: 'failed', received: 100_000, path });
    damage();
    await binh.files.acceptFile(offer.id);
    assert.deepEqual(contentOf(binh, offer), content, why);
    assert.equal(held(binh, offer).path, whole, why);
  }

  // The partial file was deleted, and another message's file got its name.
  await an.files.sendFile(binh.id, an.file('other', 'other'));
  const other = await binh.nextMessage();
  await binh.files.acceptFile(other.id);
  binh.store.updateFile(offer.id, { fstate: 'failed', received: 3, path: held(binh, other).path });
  await binh.files.acceptFile(offer.id);
  assert.equal(contentOf(binh, other).toString(), 'other');
  assert.deepEqual(contentOf(binh, offer), content);
});

test('a file without room on the disk leaves the room to messages', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  await an.files.sendFile(binh.id, an.file('plan.zip', randomBytes(3_000_000)));
  const offer = await binh.nextMessage();
  const isRefused = () => assert.rejects(binh.files.acceptFile(offer.id), { code: 'diskFull' });
  const left = () => [held(binh, offer).received, filesIn(join(binh.downloads.dir, 'an'))];

  const { size } = held(binh, offer);
  binh.store.updateFile(offer.id, { size: 2 ** 52 });
  const served = t.mock.method(binh.transfer, 'download');
  await isRefused();
  assert.equal(served.mock.callCount(), 0, 'known before anything comes');
  assert.deepEqual(left(), [0, []]);

  binh.store.updateFile(offer.id, { size });
  if (!limitFiles(1_500_000)) return t.skip('no limit can be set here');
  t.after(() => limitFiles('unlimited'));
  await isRefused();
  assert.deepEqual(left(), [0, []], 'others have filled the disk meanwhile');
  limitFiles('unlimited');
  await binh.files.acceptFile(offer.id);
  assert.equal(contentOf(binh, offer).length, size);
});

test('a large drawing that is saved between two halves of a download doesn’t pass for whole', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const size = 210 * 1024 * 1024;
  const sent = (await an.files.sendFile(binh.id, an.file('Bản vẽ.dwg', Buffer.alloc(size, 'old'))))!;
  const offer = await binh.nextMessage();
  const path = binh.file('Bản vẽ.dwg.part', Buffer.alloc(size / 2, 'old'));
  binh.store.updateFile(offer.id, { fstate: 'failed', received: size / 2, path });
  writeFileSync(held(an, sent).path!, Buffer.alloc(size, 'new'));
  await assert.rejects(binh.files.acceptFile(offer.id), { message: 'checksumError' });
  assert.ok(!existsSync(path));
});

test('colleagues get what was sent, whatever the user does with it until then', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const original = an.file('Hợp đồng.docx', 'first');
  utimesSync(original, 1e9, 1e9);
  const sent = (await an.files.sendFile(binh.id, original))!;
  const big = (await an.files.sendFile(binh.id, an.file('Bản vẽ.pdf', Buffer.alloc(2_000_000, 'x'))))!;
  const { path } = held(an, sent);
  const age = 1e12 - statSync(path!).mtimeMs;
  assert.ok(age > 0 && age < 10, 'the copy comes right behind its original');
  const [forwarded] = (await an.operations.forwardMessage(sent.id, [chi.id])) as StoredMessage[];
  const edited = () => Promise.all([sent, forwarded!, big].map(({ id }) => an.files.editedTs(id)));
  assert.deepEqual(await edited(), [null, null, null]);
  writeFileSync(path!, 'other');
  const { mtimeMs } = statSync(path!);
  assert.deepEqual(await edited(), [mtimeMs, mtimeMs, null]);
  writeFileSync(path!, 'second, and longer');
  rmSync(held(an, big).path!);
  const offers = [await binh.nextMessage(), await binh.nextMessage()];
  for (const offer of offers) await binh.files.acceptFile(offer.id);
  assert.equal(contentOf(binh, offers[0]!).toString(), 'first');
  assert.equal(contentOf(binh, offers[1]!).length, 2_000_000);

  await until(() => held(an, sent).remoteDone && held(an, big).remoteDone);
  await an.files.offers.tidy();
  const left = [held(an, sent), held(an, big)].map(({ offer }) => !!offer);
  assert.deepEqual(left, [true, false], 'Chi is still to get the first');
  rmSync(path!);
  const last = await chi.nextMessage();
  await chi.files.acceptFile(last.id);
  assert.equal(contentOf(chi, last).toString(), 'first');
  an.setClock(Date.now() + 31 * 86_400_000);
  await an.files.offers.tidy();
  assert.equal(held(an, forwarded!).offer, undefined);
});

test('a file that was taken back is given to nobody any more, unless another message has it', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const sent = (await an.files.sendFile(binh.id, an.file('Lương.xlsx', '4711')))!;
  const { fileId, offer } = held(an, sent);
  const [again] = (await an.operations.forwardMessage(sent.id, [binh.id])) as StoredMessage[];
  const fetched = () =>
    binh.transfer
      .download({
        ip: '127.0.0.1',
        port: an.transfer.port,
        fileId,
        totalSize: 4,
        savePath: binh.file('x', ''),
      })
      .catch(() => 0);
  await an.operations.recall(sent.id);
  assert.equal(await fetched(), 4);
  await an.operations.recall(again!.id);
  assert.equal(await fetched(), 0);
  await until(() => !existsSync(offer!));
});

test('a document whose message is gone still belongs to its chat, whatever it is called by now', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const ways: [isRecalled: true | undefined, remove: (id: string) => unknown][] = [
    [true, id => an.operations.recall(id)],
    [undefined, id => [an.operations.deleteForMe(id), binh.operations.deleteForMe(id)]],
    [undefined, () => [an.store.clearLocal(binh.id), binh.store.clearLocal(an.id)]],
  ];
  for (const [i, [isRecalled, remove]] of ways.entries()) {
    const own = an.file(`Báo giá ${i}.xlsx`, '185000');
    const drive = join(dirname(own), `drive ${i}`);
    if (!WIN) symlinkSync(dirname(own), drive);
    const { id } = (await an.files.sendFile(binh.id, WIN ? own : join(drive, basename(own))))!;
    await until(() => binh.store.getById(id));
    await binh.files.acceptFile(id);
    await until(() => an.store.getById(id)!.state === 'delivered');
    const origins = () =>
      [an, binh].map(({ store }) =>
        [...fileOrigins({ store, names: { peerName: id => id } })].find(({ msgId }) => msgId === id),
      );
    const [copy, received] = origins();
    assert.deepEqual([copy!.direction, copy!.original], ['out', own]);
    assert.deepEqual([received!.direction, received!.original], ['in', undefined]);
    await remove(id);
    await until(() => [an, binh].every(({ store }) => !store.getById(id) || store.getById(id)!.deleted));
    const recalled = isRecalled && { isRecalled };
    assert.deepEqual(origins(), [
      { ...copy, ...recalled },
      { ...received, ...recalled },
    ]);
    const to = join(dirname(own), `QT00${i}.xlsx`);
    an.files.moved([{ from: own, to }]);
    assert.equal(origins()[0]!.original, to);
    const { path } = received!;
    binh.files.moved([{ from: path, to: join(dirname(path), `Cũ ${i}.xlsx`) }]);
    assert.equal(basename(origins()[1]!.path), `Cũ ${i}.xlsx`);
  }
});

test('a new file has nothing to do with the one that had its name before', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const own = an.file('Báo giá.xlsx', '185000');
  const before = (await an.files.sendFile(binh.id, own))!;
  const { path } = held(an, before);
  an.operations.deleteForMe(before.id);
  rmSync(path!);
  const again = (await an.files.sendFile(binh.id, own))!;
  const found = [...fileOrigins({ store: an.store, names: { peerName: id => id } })];
  const places = found.map(({ msgId, path }) => [msgId, path]);
  assert.deepEqual(places, [[again.id, path]]);
});

test('whoever is out of a group gets none of its files any more, unless they have it from elsewhere', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Nhân sự', [binh.id, chi.id]);
  const content = randomBytes(60_000_000);
  const sent = (await an.files.sendFile(groupId, an.file('Lương.zip', content)))!;
  const [offer] = await Promise.all([binh.nextMessage(), chi.nextMessage()]);
  /** As a program would that doesn't know of any group. */
  const fetched = (desk: ChatDesk) =>
    desk.transfer
      .download({
        ip: '127.0.0.1',
        port: an.transfer.port,
        fileId: held(an, sent).fileId,
        totalSize: content.length,
        savePath: desk.file('x', ''),
      })
      .catch(() => 0);
  const refused = () => assert.rejects(binh.files.acceptFile(offer.id), { message: 'notMember' });

  const begun = assert.rejects(binh.files.acceptFile(offer.id));
  await until(() => binh.events.some(([name]) => name === 'onFileProgress'));
  an.chat.removeMember(groupId, binh.id);
  await begun;
  await until(() => binh.store.getGroup(groupId)?.left);
  await refused();
  assert.deepEqual([await fetched(binh), await fetched(chi)], [0, content.length]);

  an.chat.addMembers(groupId, [binh.id]);
  await until(() => !binh.store.getGroup(groupId)?.left);
  assert.equal(await fetched(binh), content.length);
  binh.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 2);
  await refused();
  assert.equal(await fetched(binh), 0);
  await an.operations.forwardMessage(sent.id, [binh.id]);
  const own = await binh.nextMessage();
  await binh.files.acceptFile(own.id);
  assert.deepEqual(contentOf(binh, own), content);
});

test('what is taken back or deleted while somebody fetches it doesn’t arrive, and leaves no part', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const folder = join(binh.downloads.dir, 'an');
  const content = randomBytes(60_000_000);
  const goes: [string, (sent: StoredMessage, offer: StoredMessage) => unknown][] = [
    ['recalled', sent => an.operations.recall(sent.id)],
    ['recalled in an older version, which gives the rest all the same', sent => an.chat.recall(sent.id)],
    ['deleted here', (_, offer) => binh.operations.deleteForMe(offer.id)],
    ['cleared here', () => binh.operations.clearLocalHistory(an.id)],
  ];
  for (const [why, go] of goes) {
    const sent = (await an.files.sendFile(binh.id, an.file('plan.zip', content)))!;
    const offer = await binh.nextMessage();
    binh.events.length = 0;
    // Whether the recall comes first or the end of the connection is for the network to say.
    const download = assert.rejects(binh.files.acceptFile(offer.id), /notFound|interrupted/, why);
    await until(() => binh.events.some(([name]) => name === 'onFileProgress'));
    go(sent, offer);
    await download;
    await until(() => !readdirSync(folder).length);

    // It had broken off before.
    const next = (await an.files.sendFile(binh.id, an.file('plan.zip', 'plan')))!;
    const broken = await binh.nextMessage();
    const path = join(folder, 'plan.zip.part');
    writeFileSync(path, 'pl');
    binh.store.updateFile(broken.id, { fstate: 'failed', received: 2, path });
    go(next, broken);
    await until(() => !existsSync(path));
  }
});

test('who removes a sent file from their own screen takes it from nobody, nor does a restart', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const sent: StoredMessage[] = [];
  for (const name of ['a.txt', 'b.txt']) sent.push((await an.files.sendFile(binh.id, an.file(name, name)))!);
  const offers = [await binh.nextMessage(), await binh.nextMessage()];
  await until(() => sent.every(({ state }) => state === 'delivered'));
  const { fileId } = held(an, sent[0]!);
  an.operations.deleteForMe(sent[0]!.id);
  an.operations.clearLocalHistory(binh.id);
  an.store.flush();
  const copy = temporaryFolder();
  cpSync(an.folder, copy, { recursive: true });
  assert.equal(new Store(copy).getSentFiles().length, 2);

  an.transfer.withdraw(fileId);
  await an.files.offers.tidy(); // as some seconds after each start
  for (const offer of offers) await binh.files.acceptFile(offer.id);
  assert.equal(contentOf(binh, offers[0]!).toString(), 'a.txt');
  await until(() => !an.store.getSentFiles().length);
});

test('a download that fails tells why and can be tried again', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const sent = (await an.files.sendFile(binh.id, an.file('a.txt', 'first')))!;
  const offer = await binh.nextMessage();
  const folder = join(binh.downloads.dir, 'an');
  const served = held(an, sent).offer!;
  rmSync(held(an, sent).path!);
  const fails = (reason: string) => assert.rejects(binh.files.acceptFile(offer.id), { message: reason });

  writeFileSync(served, 'other');
  await fails('changed');
  assert.equal(held(binh, offer).fstate, 'failed');
  assert.equal(held(binh, offer).path, undefined);
  rmSync(served);
  await fails('changed');
  assert.deepEqual(readdirSync(folder), [], 'no empty file stays behind');
  writeFileSync(served, 'fi');
  await fails('interrupted');
  assert.deepEqual(readdirSync(folder), ['a.txt.part'], 'nobody takes half a file for a whole one');
  await fails('changed');
  writeFileSync(served, 'thirst');
  await fails('checksumError');
  writeFileSync(served, 'first, and then more');

  const { port } = an.transfer;
  an.transfer.port = chi.transfer.port; // another device answers there
  await chi.chat.stop();
  binh.store.deleteFingerprint(chi.id);
  await fails('senderOffline'); // An is here, so this is somebody else
  await an.chat.stop();
  binh.store.setFingerprint(chi.id, fpOfPem(chi.identity.tlsCert)!);
  await fails('senderOffline'); // Chi has the address now
  assert(!binh.chat.isKeyWarned(an.id));
  binh.store.deleteFingerprint(chi.id);
  await fails('keyChanged');
  assert(binh.chat.isKeyWarned(an.id));
  an.transfer.port = port;

  renameSync(folder, `${folder} 2`);
  writeFileSync(folder, 'in the way');
  await fails('notSaved');
  rmSync(folder);

  await binh.files.acceptFile(offer.id);
  assert.equal(contentOf(binh, offer).toString(), 'first');
  await an.stop();
  rmSync(held(binh, offer).path!);
  await fails('senderOffline');
  await assert.rejects(an.files.acceptFile(sent.id), { message: 'notFound' });
});

test('a received name cannot leave the chat folder', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  an.transfer.register('f1', an.file('x', 'text'), 4);
  const file = {
    fileId: 'f1',
    name: '..\\../../.bashrc',
    size: 4,
    mime: 'text/html',
    fstate: 'done',
    received: 4,
  };
  an.chat.sendRich(binh.id, 'image', '', { file: file as never });
  const offer = await binh.nextMessage();
  await binh.files.acceptFile(offer.id);
  assert.equal(held(binh, offer).path, join(binh.downloads.dir, 'an', '.bashrc'));
  assert.equal(await binh.files.media(offer.id, 'file'), null, 'what is no picture is not served as one');
});

test('a folder follows the name of its chat, with every file in it', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const sent = (await an.files.sendFile(binh.id, an.file('a.txt', 'text')))!;
  const offer = await binh.nextMessage();
  const [forwarded] = (await an.operations.forwardMessage(sent.id, [chi.id])) as StoredMessage[];
  const rename = (name: string) => an.store.upsertPeer({ ...an.store.getPeer(binh.id)!, name });

  rename('Bình / Kế toán');
  an.edits.isOpen = true;
  const meanwhile = (await an.files.sendFile(binh.id, an.file('d.txt', 'text')))!;
  assert.equal(
    held(an, meanwhile).path,
    join(an.downloads.dir, 'binh/d.txt'),
    'somebody writes in a document',
  );
  an.edits.isOpen = false;
  const again = (await an.files.sendFile(binh.id, held(an, sent).path!))!;
  assert.equal(
    held(an, again).path,
    join(an.downloads.dir, 'binh/a.txt'),
    'a file being sent stays in place',
  );
  await an.files.sendFile(binh.id, an.file('b.txt', 'text'));
  const path = join(an.downloads.dir, 'Bình _ Kế toán', 'a.txt');
  for (const message of [sent, forwarded!, again]) assert.equal(held(an, message).path, path);
  const moved = an.events.filter(([name]) => name === 'folderMoved');
  assert.deepEqual(moved, [['folderMoved', join(an.downloads.dir, 'binh'), dirname(path)]]);
  assert(!existsSync(join(an.downloads.dir, 'binh')));
  const copy = temporaryFolder();
  cpSync(dirname(an.store.thumbsDir), copy, { recursive: true });
  assert.equal(
    fileOf(new Store(copy).getById(sent.id))!.path,
    path,
    'a start after a crash finds the files, too',
  );
  await binh.files.acceptFile(offer.id); // offered before, fetched after
  await chi.files.acceptFile((await chi.nextMessage()).id);

  // A name that another folder has already: the files stay where they are.
  mkdirSync(join(an.downloads.dir, 'Taken/full'), { recursive: true });
  rename('Taken');
  const kept = (await an.files.sendFile(binh.id, an.file('c.txt', 'text')))!;
  assert.equal(basename(dirname(held(an, kept).path!)), 'Bình _ Kế toán');
});

test('nobody moves the folders of the program itself by a name that they give themselves', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const rename = (name: string) => an.store.upsertPeer({ ...an.store.getPeer(binh.id)!, name });
  const { offer } = held(an, (await an.files.sendFile(chi.id, an.file('a.txt', 'text')))!);
  const shares = join(an.downloads.dir, 'Tủ chung');
  mkdirSync(shares);
  for (const [name, folder] of [
    ['.offered', '.offered_'],
    ['Tủ chung', 'Tủ chung_'],
    ['OFFERE~1', 'OFFERE~1_'],
    ['Bình', 'Bình'],
  ] as const) {
    rename(name);
    const sent = (await an.files.sendFile(binh.id, an.file('b.txt', 'text')))!;
    assert.equal(basename(dirname(held(an, sent).path!)), folder);
    assert(existsSync(offer!) && existsSync(shares), name);
  }
});

test('what an older version has fetched bears the name of a whole file only if it is one', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  await an.files.sendFile(binh.id, an.file('a.txt', 'text'));
  const offer = await binh.nextMessage();
  await binh.files.acceptFile(offer.id);
  const path = held(binh, offer).path!;
  renameSync(path, `${path}.part`);
  binh.store.updateFile(offer.id, { path: `${path}.part` });
  await binh.files.correctNames();
  assert.deepEqual([held(binh, offer).path, filesIn(dirname(path))], [path, ['a.txt']]);

  truncateSync(path, 2);
  binh.store.updateFile(offer.id, { fstate: 'failed', received: 2 });
  await binh.files.correctNames();
  assert.deepEqual([held(binh, offer).path, filesIn(dirname(path))], [`${path}.part`, ['a.txt.part']]);

  // The user has deleted it. Something else has the name now: a document of their own, or the same file, sent again.
  rmSync(`${path}.part`);
  const leave = () => binh.store.updateFile(offer.id, { fstate: 'failed', received: 2, path });
  leave();
  writeFileSync(path, 'own');
  await binh.files.correctNames();
  assert.deepEqual(filesIn(dirname(path)), ['a.txt']);
  rmSync(path);
  await an.files.sendFile(binh.id, an.file('a.txt', 'text'));
  const again = await binh.nextMessage();
  binh.store.updateFile(again.id, { name: 'a.txt' });
  await binh.files.acceptFile(again.id);
  leave();
  binh.store.updateFile(offer.id, { received: 4, size: 5 });
  await binh.files.correctNames();
  assert.deepEqual([held(binh, again).path, filesIn(dirname(path))], [path, ['a.txt']]);
  binh.store.updateFile(offer.id, { size: 4 });
  await binh.files.acceptFile(offer.id);
  assert.deepEqual(
    [contentOf(binh, again).toString(), contentOf(binh, offer).toString(), filesIn(dirname(path)).length],
    ['text', 'text', 2],
  );
});

test('a folder of the user’s own bears no colleague’s name', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const rename = (name: string) => an.store.upsertPeer({ ...an.store.getPeer(binh.id)!, name });
  const send = async (name: string) =>
    dirname(held(an, (await an.files.sendFile(binh.id, an.file(name, 'text')))!).path!);
  const own = join(an.downloads.dir, 'Dự án A');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'Hợp đồng.docx'), 'text');
  const stays = () => assert(existsSync(join(own, 'Hợp đồng.docx')));

  rename('Dự án A');
  assert.equal(await send('a.txt'), own);
  rename('Dự án B');
  assert.equal(basename(await send('b.txt')), 'Dự án B');
  rename('Dự án C');
  assert.equal(basename(await send('c.txt')), 'Dự án C');
  assert(!existsSync(join(an.downloads.dir, 'Dự án B')), 'that one was made for the chat');
  stays();

  // An older version has taken it for the chat's.
  an.store.setFileFolder(binh.id, 'Dự án A');
  rename('Dự án D');
  assert.equal(basename(await send('d.txt')), 'Dự án D');
  stays();

  // The downloads go elsewhere now, where the user has a folder of this name.
  const { dir } = an.downloads;
  an.downloads.dir = temporaryFolder();
  mkdirSync(join(an.downloads.dir, 'Dự án D/2026'), { recursive: true });
  rename('Dự án E');
  assert.equal(basename(await send('e.txt')), 'Dự án E');
  assert(existsSync(join(an.downloads.dir, 'Dự án D/2026')));
  assert(existsSync(join(dir, 'Dự án D/d.txt')));
});

test('a folder that two chats share moves with neither of them', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const rename = ({ id }: ChatDesk, name: string) => an.store.upsertPeer({ ...an.store.getPeer(id)!, name });
  rename(binh, 'lan anh'); // for Windows it is the same
  rename(chi, 'Lan Anh');
  const sent = (await an.files.sendFile(binh.id, an.file('a.txt', 'text')))!;
  await an.files.sendFile(chi.id, an.file('b.txt', 'text'));
  rename(chi, 'Lan Anh kế toán');

  const { platform } = process;
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const next = (await an.files.sendFile(chi.id, an.file('c.txt', 'text')))!;
  const path = join(an.downloads.dir, 'lan anh', 'a.txt');
  assert.equal(held(an, sent).path, path);
  assert.equal(held(an, next).path, join(an.downloads.dir, 'Lan Anh kế toán', 'c.txt'));
  rename(binh, 'Lan Anh thủ kho');
  await an.files.sendFile(binh.id, an.file('d.txt', 'text'));
  assert.equal(held(an, sent).path, path);
});

test('who shuts down while files are copied has them sent at the next start, or hears that they are gone', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const folder = join(an.downloads.dir, 'binh');
  const [plan, photo] = [an.file('Bản vẽ.dwg', 'whole'), an.file('a.png', 'x')];
  const sent = (await an.files.sendFile(binh.id, an.file('Đã gửi.txt', 'text')))!;
  const copy = join(folder, 'Bản vẽ.dwg');
  writeFileSync(copy, 'who');
  const left = { chatId: binh.id, path: plan };
  an.store.setUnsent('half', { ...left, copy });
  an.store.setUnsent('album', { ...left, path: photo, albumId: 'album' });
  an.store.setUnsent('sent', { ...left, copy: held(an, sent).path });
  an.store.setUnsent('gone', { ...left, path: '/gone' });
  an.store.setUnsent('again', { ...left, isSecondTry: true });
  const failed: unknown[] = [];
  await an.files.sendLeftOver(file => failed.push(file));
  assert.deepEqual(failed, [
    { ...left, path: '/gone' },
    { ...left, isSecondTry: true },
  ]);
  const offers = [await binh.nextMessage(), await binh.nextMessage(), await binh.nextMessage()];
  assert.deepEqual(
    offers.map(({ albumId, ...message }) => [held(binh, message as StoredMessage).name, albumId]),
    [
      ['Đã gửi.txt', undefined],
      ['Bản vẽ.dwg', undefined],
      ['a.png', 'album'],
    ],
  );
  await binh.files.acceptFile(offers[1]!.id);
  assert.equal(contentOf(binh, offers[1]!).toString(), 'whole');
  assert.deepEqual(filesIn(folder).sort(), ['a.png', 'Bản vẽ.dwg', 'Đã gửi.txt'].sort());
  assert.deepEqual(an.store.getUnsent(), []);
});

test('a file that another program keeps for itself is not offered', {
  skip: process.platform !== 'win32' && 'only Windows lets programs do so',
}, async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const path = an.file('Sổ quỹ.xlsx', 'text');
  const WITHOUT_SHARING = 0x10000000;
  const held = openSync(path, constants.O_RDWR | WITHOUT_SHARING);
  assert.equal(await an.files.sendFile(binh.id, path), null);
  closeSync(held);
  assert.ok(await an.files.sendFile(binh.id, path));
});

test('Windows hears that a received file came from elsewhere', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const { platform } = process;
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const marks = async (name: string) => {
    await an.files.sendFile(binh.id, an.file(name, 'content'));
    const offer = await binh.nextMessage();
    await binh.files.acceptFile(offer.id);
    // Elsewhere than on Windows, the mark is a file of its own, and stays where it was made.
    const mark = `${held(binh, offer).path}.part:Zone.Identifier`;
    return existsSync(mark) && readFileSync(mark, 'utf8');
  };
  const mark = '[ZoneTransfer]\r\nZoneId=3\r\n';
  assert.deepEqual([await marks('setup.exe'), await marks('Lương.xlsm')], [mark, mark]);
  binh.send(an.id, 'Cảm ơn');
  assert.deepEqual(
    [await marks('b.lnk'), await marks('b.zip'), await marks('b.xlsm'), await marks('b.docx')],
    [mark, mark, false, false],
    'documents of people whom the user knows open like any other',
  );
});

test('on Windows a long title is shortened until Word can open its path', async () => {
  const folder = temporaryFolder();
  const name = `${'Nghị định '.repeat(17)}.docx`;
  for (const end of ['.docx', ' (1).docx']) {
    const path = await createFreeFile(folder, name, 100);
    assert.ok(path.length <= 100 && path.startsWith(join(folder, 'Nghị định')) && path.endsWith(end), path);
  }
});

const skip = exceptOnWine('names have as many bytes as on the disk below');
test('a second file with a long Thai name keeps nearly all of it', { skip }, async () => {
  const folder = temporaryFolder();
  const name = `${'ก'.repeat(83)}.doc`; // 253 bytes
  const take = async () => basename(await createFreeFile(folder, name, Number.POSITIVE_INFINITY));
  assert.equal(await take(), name);
  assert.match(await take(), /^ก{74,83}( \(1\))?\.doc$/);
});

test('the page is served nothing but pictures, clips and previews', async t => {
  const { an } = await openChatDesks(t, 'an');
  const png = createCanvas(8, 8).toBuffer('image/png');
  const [photo, text] = [
    (await an.files.sendFile('self', an.file('a.png', png)))!,
    (await an.files.sendFile('self', an.file('a.txt', 'text')))!,
  ];
  assert.deepEqual(await an.files.media(photo.id, 'file'), { path: held(an, photo).path, type: 'image/png' });
  assert.equal(await an.files.media(text.id, 'file'), null);
  while (!(await an.files.media(photo.id, 'thumb'))) await pause(5);
  const preview = (await an.files.media(photo.id, 'thumb'))!;
  assert(existsSync(preview.path));
  rmSync(held(an, photo).path!);
  assert.deepEqual(await an.files.media(photo.id, 'file'), preview, 'in place of a deleted picture');
  const next = (await an.files.sendFile('self', an.file('a.png', createCanvas(9, 9).toBuffer('image/png'))))!;
  assert.equal(basename(held(an, next).path!), 'a.png');
  assert.deepEqual(await an.files.media(photo.id, 'file'), preview, 'also once another has its name');
  for (const thumb of ['data:image/png;base64,AA==', pathToFileURL('/etc/passwd').href, 'https://x/y']) {
    an.store.updateFile(photo.id, { thumb });
    assert.equal(await an.files.media(photo.id, 'thumb'), null, thumb);
  }
  an.store.updateFile(photo.id, { fstate: 'failed' });
  assert.equal(await an.files.media(photo.id, 'file'), null);
  assert.equal(await an.files.media('unknown', 'file'), null);
});
