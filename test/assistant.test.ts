import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { StoredMessage } from '../src/shared/messages/kinds.ts';
import { openAiServer } from './kit/ai-server.ts';
import { openBackEnd, peerNamed } from './kit/back-end.ts';
import { eventually } from './kit/eventually.ts';
import { openTwoComputers, withoutNetwork } from './kit/network.ts';
import { dataOf } from './kit/program.ts';

test('messages and documents are found by their meaning, and the assistant answers from them', {
  skip: withoutNetwork,
}, async t => {
  const computers = await openTwoComputers(t);
  const server = await openAiServer(
    t,
    ({ body }) => `Theo Bình: ${body.messages.at(-1).content}`,
    computers[0],
  );
  const [an, binh] = await Promise.all([
    openBackEnd(t, 'An', computers[0]),
    openBackEnd(t, 'Trần Bình', computers[1]),
  ]);
  const { ai } = an.talvero;
  const config = await ai.setConfig({ mode: 'local', localUrl: server.url, cloudKey: 'bi-mat' });
  assert.deepEqual([config.mode, config.cloudKeySet, config.keyNotKept], ['local', true, undefined]);

  const { deviceId: anId } = await peerNamed(binh, 'An');
  await binh.talvero.send(anId, 'Kho Thủ Đức cho thuê 45 triệu một tháng');
  await binh.talvero.send(anId, 'Trưa nay ăn phở nhé');
  await eventually(async () => {
    const [first] = await an.talvero.searchSemantic('giá thuê kho');
    assert.match(first?.text ?? '', /^Kho Thủ Đức/);
  });

  const news: StoredMessage[] = [];
  an.talvero.onMessageNew(message => news.push(message));
  const { id } = await an.talvero.createAiChat();
  const answer = await ai.assistantAsk('s', 'Hôm nay Bình nói gì về kho?', id);
  assert(answer.ok);
  assert.match(
    answer.assistantMsg.text,
    /^Theo Bình:.*hôm nay; Trần Bình.*\[1\] \(Trần Bình, .*Kho Thủ Đức/s,
  );
  assert.equal(answer.assistantMsg.senderName, 'Trợ lý AI');
  assert.deepEqual(news, [answer.userMsg, answer.assistantMsg]);
  assert.equal((await an.talvero.listAiChats())[0]?.name, 'Hôm nay Bình nói gì về kho?');

  const { index } = an.talvero.fm;
  mkdirSync(join(an.home, 'Documents'));
  writeFileSync(join(an.home, 'Documents/Báo giá.txt'), 'Máy in laser 4,5 triệu, bảo hành hai năm');
  assert((await index.setRoots(['documents'])).ok && (await index.setEnabled(true)).ok);
  await eventually(async () => assert.equal((await index.status()).files, 1));
  const found = await index.search('bao hanh may in', { k: 3 });
  assert(found.ok && found.mode === 'semantic');
  assert.deepEqual(
    found.results.map(hit => hit.name),
    ['Báo giá.txt'],
  );
  const fromDocument = await ai.assistantAsk('s', 'Máy in bảo hành mấy năm?', id);
  assert(
    fromDocument.ok && fromDocument.assistantMsg.aiSources?.some(({ doc }) => doc?.name === 'Báo giá.txt'),
  );
  const trashed = await an.talvero.fm.trash([found.results[0]!.path]);
  assert(trashed.ok && trashed.done.length === 1);
  assert.equal((await index.status()).files, 0);

  await an.quit();
  assert(!readFileSync(join(dataOf(an.home), 'data.json'), 'utf8').includes('bi-mat'));
  await an.start();
  assert.equal((await an.talvero.getMessages(id)).items.length, 4);
  await eventually(async () =>
    assert.equal((await an.talvero.searchSemantic('phở'))[0]?.text, 'Trưa nay ăn phở nhé'),
  );
  assert.deepEqual(await an.talvero.deleteAiChat(id), []);
});
