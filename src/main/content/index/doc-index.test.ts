/*
 * Runs a real document index over a temporary library and checks what it finds, embeds, saves and
 * reports as documents, the model and the saved files change. Each test gets a desk from
 * openIndex, writes documents with put, and brings the index up to date with refresh, which also
 * tells how many texts were embedded. Tests swap desk.embed, desk.embedder or desk.key to play a
 * failing, missing or different model. A new start on the same data folder stands for a restart,
 * so the old index has to be disposed of first.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { vectorOf } from '../../../../test/kit/ai-server.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { openLibrary } from '../../../../test/kit/library.ts';
import type { DocIndexStatus, DocSearchHit } from '../../../shared/bridge/content.ts';
import { buildStructuredDocx } from '../../../shared/office/write-docx.ts';
import type { DocEmbedder, DocIndexDeps, NoEmbedder } from '../deps.ts';
import { createDocIndex, type DocIndex } from './doc-index.ts';

/** An index over the root "documents" of a real library. Its embedder knows common words. */
async function openIndex(
  t: TestContext,
  documents: Record<string, string | Uint8Array>,
  more: Partial<DocIndexDeps> = {},
) {
  const desk = {
    ...openLibrary(t, documents, {
      trashItem: async path => rmSync(path),
      // Looks up desk.index only when a change comes, since the library is opened before start()
      // has made an index, and a later start() replaces it.
      onChanged: change => desk.index.onFmChanged(change),
    }),
    heard: [] as DocIndexStatus[],
    /** How many texts were turned into vectors. */
    embedded: 0,
    key: 'builtin:a',
    embed: async (texts: string[]) => ({ ok: true, vectors: texts.map(vectorOf) }) as const,
    embedder: (): DocEmbedder | NoEmbedder => ({
      key: desk.key,
      kind: 'builtin',
      // Calls desk.embed anew each time, so a test that replaces it reaches the running index too.
      // Texts are counted before the call, so refused ones count as well.
      embed(texts) {
        desk.embedded += texts.length;
        return desk.embed(texts);
      },
    }),
    index: undefined as unknown as DocIndex,
    // May be called again after dispose: the new index finds what the former one left in the same
    // dataDir, as after a restart of the app.
    start(): DocIndex {
      const { library, dataDir } = desk;
      desk.index = createDocIndex({
        dataDir,
        library,
        throttleMs: 0,
        onStatus: status => desk.heard.push(status),
        embedder: () => desk.embedder(),
        extractWorker: join(process.env.TALVERO_BUILD!, 'main/text-worker.js'),
        ...more,
      });
      // Tests also dispose by hand, so dispose must bear a second call, and it is passed on
      // without its object.
      t.after(desk.index.dispose);
      return desk.index;
    },
    /** Lets the index look at the documents as they are now. */
    async refresh() {
      // The count starts anew, so the result holds only what this refresh embedded. The forced
      // scan comes before the kick because the index compares itself with the library's list, and
      // idle() has to be awaited before the status is final.
      desk.embedded = 0;
      await desk.library.scan({ force: true });
      desk.index.kick();
      await desk.index.idle();
      const { files, paused } = desk.index.status();
      return { files, paused, embedded: desk.embedded };
    },
    /** The names of the documents that a question finds. */
    async find(query: string): Promise<string[]> {
      const found = await desk.index.search(query);
      assert.ok(found.ok);
      return found.results.map(hit => hit.name);
    },
  };
  const index = desk.start();
  // One root is given twice and one doesn't exist; the first test expects that only a single
  // "documents" remains.
  assert.ok((await index.setRoots(['documents', 'documents', 'other'])).ok);
  assert.ok((await index.setEnabled(true)).ok);
  await index.idle();
  return desk;
}

test('documents are found by what they say, also after a new start', async t => {
  const docx = await buildStructuredDocx([
    { t: 'p', text: 'Hợp đồng thuê nhà tại Đà Nẵng, tiền cọc ba tháng' },
  ]);
  const desk = await openIndex(t, {
    'thuê nhà.docx': docx,
    'menu.txt': 'Phở bò, bún chả, cà phê sữa đá',
    'empty.txt': ' \n ',
    'broken.pdf': 'no pdf',
    'old.rtf': '{}',
  });
  const { files, chunks, skipped, errors, roots, problems } = desk.index.status();
  // Five documents: two are read, two skipped and one is an error. The problems name only
  // broken.pdf and empty.txt, so old.rtf is counted but not listed.
  assert.deepEqual([files, chunks, skipped, errors, roots], [2, 2, 2, 1, ['documents']]);
  assert.deepEqual(
    problems.sort((a, b) => (a.name < b.name ? -1 : 1)),
    [
      { name: 'broken.pdf', reason: 'corrupt' },
      { name: 'empty.txt', reason: 'empty' },
    ],
  );
  assert.equal(desk.heard.at(-1)!.running, false);

  // Typed without accents, yet the accented words have to be marked. Each mark is a start and an
  // end in the snippet, the end not included, as slice takes them.
  const found = await desk.index.search('tien coc o da nang');
  assert.ok(found.ok && found.mode === 'semantic');
  const [hit] = found.results;
  assert.equal(hit?.name, 'thuê nhà.docx');
  const words = hit.hl.map(([from, to]) => hit.snippet.slice(from, to));
  assert.deepEqual(words, ['Đà', 'Nẵng', 'tiền', 'cọc']);

  desk.index.dispose();
  // Set to 0 so that the check after the restart proves that the vectors came from the disk and
  // nothing was embedded again.
  desk.embedded = 0;
  const again = desk.start();
  again.kick();
  await again.idle();
  assert.deepEqual([again.status().files, desk.embedded], [2, 0]);
  assert.deepEqual(await desk.find('thue nha'), ['thuê nhà.docx']);

  // Without a model the words themselves are looked for.
  desk.embedder = () => ({ error: 'aiOff' });
  const byWords = await again.search('sữa bò', { withText: true });
  assert.ok(byWords.ok && byWords.mode === 'keyword');
  assert.deepEqual(
    byWords.results.map(({ name, text }) => [name, text]),
    [['menu.txt', 'Phở bò, bún chả, cà phê sữa đá']],
  );
  assert.deepEqual(await again.setEnabled(true), { ok: false, error: 'aiOff', status: again.status() });
  // This promise never settles, so a search that simply waited for the query's vector would hang
  // the test.
  desk.embedder = () => ({ key: desk.key, kind: 'local', embed: () => new Promise(() => {}) });
  assert.deepEqual(
    await desk.find('sữa bò'),
    ['menu.txt'],
    'a server that hangs is no reason to find nothing',
  );
  rmSync(desk.path('menu.txt'));
  await desk.refresh();
  assert.deepEqual(await desk.find('sữa bò'), []);
});

test('codes, names and amounts are found among documents that mean the same', async t => {
  const desk = await openIndex(t, {});
  const { embed } = desk;
  const common = 'Hợp đồng thuê văn phòng năm 2024 tại Đà Nẵng, giá trị hợp đồng';
  // Every text, the question included, gets the same vector. The vectors can't prefer a document,
  // so the right order must come from words and numbers.
  desk.embed = texts => embed(texts.map(() => common)); // models know nothing of them
  for (let i = 100; i < 160; i++) desk.put(`${i}.txt`, `${common} ${i}000000 đồng, số HĐ-2024/${i}`);
  desk.put('name.txt', `${common}. Bên thuê: bà Trần Thị Thắng`);
  desk.put('list.txt', `${common}, 2017 đến 2024: 1.999 đồng`);
  desk.put('table.txt', '2024 | 119 | 120');
  // The name is stored with its accents as separate characters, while the query below has them
  // composed. Both must match, and the hit must still give the name as it is on the disk.
  const guide = 'Cẩm nang.txt'.normalize('NFD');
  desk.put(guide, common);
  // These hold the syllables of "Trần Thị Thắng" and "Dự án Hải Âu", but scattered. Only a search
  // that heeds which words stand together puts name.txt and project.txt before them.
  for (let i = 0; i < 5; i++)
    desk.put(
      `syllables ${i}.txt`,
      `${common}. Thị trường, quyết thắng, trần nhà; âu tàu, hải quan; một dự án`,
    );
  desk.put(
    'project.txt',
    `${common}. Dự án Hải Âu chậm hai tuần, thiếu 48.650.000 đồng, người lo: NV0088, 0905 123 456`,
  );
  // Each line is padded to 1,900 characters to spread the document over several passages, of which
  // only the first has the number 2024/777.
  desk.put(
    'long.txt',
    ['Số 2024/777', 'Bảo hành', 'Chữ ký'].map(text => text.padEnd(1_900, ' lorem ipsum')).join('\n'),
  );
  await desk.refresh();
  // Numbers must match however they are grouped: "131.000.000" finds 131000000, "1999" finds
  // 1.999, and "0905.123.456" finds 0905 123 456. With k at 1 only the very first hit counts.
  for (const [query, name] of [
    ['HĐ-2024/117', '117.txt'],
    ['giá trị hợp đồng HĐ 2024/117 là bao nhiêu?', '117.txt'],
    ['trần thị thắng', 'name.txt'],
    ['tran thi thang', 'name.txt'],
    ['131.000.000 đ', '131.txt'],
    ['1999', 'list.txt'],
    ['Dự án Hải Âu thế nào rồi?', 'project.txt'],
    ['ai con no 48650000', 'project.txt'],
    ['Lương của NV0088 là bao nhiêu?', 'project.txt'],
    ['0905123456', 'project.txt'],
    ['cẩm nang hợp đồng', guide],
    ['số 0905.123.456 của ai?', 'project.txt'],
  ] as const) {
    const found = await desk.index.search(query, { k: 1 });
    assert.ok(found.ok && found.mode === 'semantic');
    // The query is part of both sides, so that a failure shows which one it was.
    assert.deepEqual([query, found.results[0]?.name], [query, name]);
  }
  assert.deepEqual(await desk.find('Giá trị của hợp đồng số 117?'), ['117.txt']);
  assert.deepEqual(await desk.find('HĐ-2024/119'), ['119.txt'], 'a table has both numbers, but apart');
  // Passages without the number have to come along too, marked as named, because their document is
  // the one asked for.
  const told = await desk.index.search('Hợp đồng 2024/777 có gì?', { withText: true });
  assert(told.ok && told.results.length > 2 && told.results.every(({ isNamed }) => isNamed));
  // A year that all contracts share, or an amount such as 118 thousand, is no contract number.
  // Neither may narrow the result to one document, though there is a 118.txt.
  for (const query of ['Giá trị hợp đồng năm 2024', 'Phạt 118 ngàn khi nào?'])
    assert.ok((await desk.find(query)).length > 9, query);
  desk.embedder = () => ({ error: 'noModel' });
  // No document has this number. The other words occur in dozens of them, and 2024/117 comes
  // close, but nothing is the right answer.
  assert.deepEqual(await desk.find('hợp đồng thuê văn phòng 2024/017'), []);
});

test('documents are found as people ask for them, by words alone', async t => {
  const desk = await openIndex(t, {});
  const common = 'Bên A và Bên B thỏa thuận hợp đồng, thanh toán theo quy định, phạt khi giao hàng chậm. ';
  // Contract 14, for one, has the number HĐ-2024/014 and the value 143.500.000, which a question
  // may call "143,5 triệu". The repeated text makes all ten alike in everything else.
  for (let i = 10; i < 20; i++)
    desk.put(`HĐ ${i}.txt`, `Số HĐ-2024/0${i}. ${common}Giá trị: ${i}3.500.000 đồng. ${common.repeat(9)}`);
  // This list holds all ten numbers, so it competes with each contract when a question names one.
  const numbers = Array.from({ length: 10 }, (_, i) => `HĐ-2024/01${i}, đã ký`);
  desk.put('Sổ hợp đồng.txt', numbers.join('\n'));
  // Repeats words of the questions twenty times over. Were hits ranked by mere frequency, this
  // text would push the short "Nội quy PCCC.txt" aside.
  desk.put(
    'Luật.txt',
    `${common.repeat(15)}Tập trung, quy định, nội dung, nội bộ, ở đâu, cháy.\n`.repeat(20),
  );
  desk.put('Nội quy PCCC.txt', 'Khi có chuông, tất cả tập trung ở bãi xe.');
  desk.put('Kinh doanh.txt', 'Báo cáo kết quả quý I năm 2024. Doanh thu 9 tỷ.');
  desk.put('Kinh doanh 2.txt', 'Báo cáo kết quả quý II năm 2024. Doanh thu 8 tỷ.');
  desk.put('Doanh thu.txt', 'Doanh thu T7.2024: 420 triệu. Doanh nghiệp nộp thuế.');
  desk.put('Danh bạ.txt', 'Đỗ Kim Oanh, số nội bộ 205');
  await desk.refresh();
  desk.embedder = () => ({ error: 'noModel' });
  for (const [question, ...names] of [
    ['so sánh giá trị hợp đồng 2024/013 và 2024/016', 'HĐ 13.txt', 'HĐ 16.txt'],
    ['hop dong 17 bao nhieu tien', 'HĐ 17.txt'],
    ['khoản 143,5 triệu là gì?', 'HĐ 14.txt'],
    ['báo cáo quý 1 2024', 'Kinh doanh.txt'],
    ['nội quy pccc tập trung ở đâu', 'Nội quy PCCC.txt'],
    ['doanh thu tháng 7', 'Doanh thu.txt'],
    ['số nội bộ của Oanh?', 'Danh bạ.txt'],
  ] as const) {
    // A wanted document must be among the first two for each name: within two hits for one name,
    // within four for the comparison of contracts 13 and 16.
    const found = new Set((await desk.find(question)).slice(0, 2 * names.length));
    for (const name of names) assert.ok(found.has(name), `${question}: ${[...found]}`);
  }
  // "Doanh" ends in the same letters, so a search for parts of words would bring the business
  // reports too.
  assert.deepEqual(await desk.find('Oanh'), ['Danh bạ.txt']);

  // The search goes on while somebody types.
  for (const [begun, name] of [
    ['Oa', 'Danh bạ.txt'],
    ['HĐ-2024/01', 'HĐ 17.txt'],
    ['giá trị 143.5', 'HĐ 14.txt'],
    ['nội quy pc', 'Nội quy PCCC.txt'],
  ] as const)
    assert.ok((await desk.find(begun)).includes(name), begun);

  // An index from before has no words yet, and an answer needs no copies.
  desk.put('HĐ 13 (1).txt', readFileSync(desk.path('HĐ 13.txt')));
  // Both texts have the same length in bytes and get the same time. By size and time, which is
  // what the comparison looks at, the workbook seems unchanged.
  const putWorkbook = (text: string) => utimesSync(desk.put('Kho.csv', text), 1e9, 1e9);
  putWorkbook('Hµng');
  desk.embedder = () => ({ key: desk.key, kind: 'builtin', embed: desk.embed });
  await desk.refresh();
  desk.index.dispose();
  putWorkbook('Hàng');
  rmSync(join(desk.dataDir, 'fm-index/words.bin'));
  await desk.start().load();
  assert.ok(desk.index.status().running, 'nobody hears why the first search takes its time');
  // Lets the event loop turn until at least one document is done, so that dispose comes in the
  // middle of the work. The next start must then still have something left to do.
  while (!desk.index.status().done) await setImmediate();
  desk.index.dispose(); // midway, which is saved
  await desk.start().load();
  assert.ok(desk.index.status().running);
  const copies = await desk.find('Số 2024/013');
  // With texts, one of the two equal contracts is left out, hence one result less than the search
  // for names gives.
  const told = await desk.index.search('Số 2024/013', { withText: true });
  assert.ok(told.ok && copies.includes('HĐ 13.txt') && copies.includes('HĐ 13 (1).txt'));
  assert.deepEqual(told.results.length, copies.length - 1);

  // Nor did it know old fonts, so workbooks are read again, though they are the same.
  assert.equal(desk.index.status().running, false);
  await desk.refresh();
  assert.deepEqual((await desk.find('hàng')).slice(0, 1), ['Kho.csv']);

  // A later version did, but had other days in workbooks. Of all else only the words are made anew.
  desk.index.dispose();
  const words = readFileSync(join(desk.dataDir, 'fm-index/words.bin'));
  // Overwrites the four bytes at offset 4, so the words file passes for one of another version.
  // The total of 1 below shows that only Kho.csv is read again.
  words.writeUInt32LE(3, 4);
  writeFileSync(join(desk.dataDir, 'fm-index/words.bin'), words);
  desk.start();
  await desk.refresh();
  assert.equal(desk.index.status().total, 1);
  assert.deepEqual((await desk.find('hàng')).slice(0, 1), ['Kho.csv']);
});

test('a passage comes with its table’s columns or its document’s title, whose words don’t choose it', async t => {
  // The rows run from NV1000 to NV1199. NV1170 stands far below the column names, so its passage
  // can have them only as its head.
  const rows = Array.from({ length: 200 }, (_, i) => `NV${1000 + i},Nguyễn Văn ${i},${i}`);
  const common = 'Hai bên giao hàng, nhận hàng và thanh toán đúng hạn, theo các phụ lục đã ký. ';
  // The long filler keeps clause 7 away from the title. The question repeats the title's words,
  // which abound at the start, yet the passage with 0,3% has to win.
  const contract = [
    'HỢP ĐỒNG THUÊ KHO SAO MAI',
    'Số: HĐ-2026/017',
    'Bên A cho thuê kho, bên B là Sao Mai thuê kho theo hợp đồng thuê kho này. '.repeat(4) +
      common.repeat(18),
    common.repeat(21),
    `Điều 7. Bên chậm trễ chịu phạt 0,3% mỗi ngày. ${common.repeat(20)}`,
    common.repeat(21),
    common,
  ];
  const desk = await openIndex(t, {
    'list.csv': ['Danh sách, tháng 8', 'Mã NV,Họ tên,Ngày phép', ...rows].join('\n'),
    'scan 12.txt': contract.join('\n'),
  });
  desk.embedder = () => ({ error: 'aiOff' });
  // The table's head is the line with the column names, not the heading above it. The last query
  // has only words of the title, and then the first passage is right.
  for (const [query, text, head] of [
    ['NV1170', /NV1170/, /^Mã NV,Họ tên,Ngày phép$/],
    ['hợp đồng thuê kho Sao Mai phạt bao nhiêu', /0,3%/, /^HỢP ĐỒNG THUÊ KHO SAO MAI\nSố: HĐ-2026\/017/],
    ['hợp đồng thuê kho Sao Mai', /^HỢP ĐỒNG/, /^HỢP ĐỒNG/],
  ] as const) {
    const found = await desk.index.search(query, { withText: true });
    const [best] = found.ok ? found.results : [];
    assert.match(best?.text ?? '', text, query);
    assert.match(best?.head ?? '', head, query);
  }
});

test('the index hears of documents that only a new scan has found', async t => {
  let told = 0;
  const { library, put } = openLibrary(t, {}, { onOtherList: () => told++ });
  await library.scan();
  // The first scan may have told of its list already, so counting starts after it. The forced scan
  // that finds one new document must then tell exactly once.
  told = 0;
  put('a.txt');
  await library.scan({ force: true });
  assert.equal(told, 1);
});

test('the index follows the library, but a drive that has gone keeps its texts', async t => {
  const desk = await openIndex(t, { 'a.txt': 'alpha', 'b.txt': 'beta', 'c.txt': 'gamma' });
  assert.ok((await desk.library.trash([desk.path('a.txt')])).ok);
  // There is no scan or refresh in between: the library's own report of the change must have
  // removed the document already.
  assert.equal(desk.index.status().files, 2);
  desk.put('d.txt');
  await desk.library.scan({ force: true });
  // Kicks every 20 ms while d.txt waits to be read. Repeated kicks must not put the work off for
  // as long as they go on.
  const busy = setInterval(desk.index.kick, 20, 200);
  await eventually(() => assert.equal(desk.index.status().files, 3)).finally(() => clearInterval(busy));
  rmSync(desk.path('d.txt'));

  rmSync(desk.path('b.txt'));
  // "delta" is as long as "gamma", so the size stays and only the file's time tells that it
  // changed.
  desk.put('c.txt', 'delta');
  assert.deepEqual(await desk.refresh(), { files: 1, paused: null, embedded: 1 });
  assert.deepEqual(await desk.find('delta'), ['c.txt']);

  mkdirSync(desk.path('Hồ sơ'));
  // Name, size and time stay the same, so the comparison takes it for the same document elsewhere
  // and moves its record. That is why nothing is embedded, and the search below must give the new
  // path with the old text.
  renameSync(desk.path('c.txt'), desk.path('Hồ sơ/c.txt'));
  assert.deepEqual(await desk.refresh(), { files: 1, paused: null, embedded: 0 });
  const found = await desk.index.search('delta', { withText: true });
  assert.ok(found.ok);
  const [{ path, text }] = found.results as [DocSearchHit];
  assert.deepEqual([path, text], [desk.path('Hồ sơ/c.txt'), 'delta']);

  const away = `${desk.documents} away`;
  // With the root's folder away, isThere is false and findGone leaves its records alone. Were they
  // dropped, the text would have to be embedded again after the folder is back.
  renameSync(desk.documents, away);
  assert.deepEqual(await desk.refresh(), { files: 1, paused: null, embedded: 0 });
  renameSync(away, desk.documents);
  assert.deepEqual(await desk.refresh(), { files: 1, paused: null, embedded: 0 });
});

test('one document that the model refuses keeps no others waiting; a model that is gone does', async t => {
  const desk = await openIndex(t, { 'a.txt': 'alpha' });
  const { embed } = desk;
  const failed = { ok: false, error: 'ai.err.timeout' } as never;
  // A call fails as a whole if any of its texts has the word, so b.txt must get through even if it
  // was sent along with poison.txt.
  desk.embed = async texts => (texts.some(text => text.includes('poison')) ? failed : embed(texts));
  for (const name of ['poison', 'b']) desk.put(`${name}.txt`, name);
  assert.equal((await desk.refresh()).files, 2);
  assert.deepEqual(desk.index.status().problems, [{ name: 'poison.txt', reason: 'failed' }]);

  desk.embed = async () => failed;
  desk.put('c.txt', 'gamma');
  assert.deepEqual(
    { ...(await desk.refresh()), embedded: 0 },
    { files: 2, paused: 'embedFail', embedded: 0 },
  );
  desk.embed = embed;
  // A plain refresh would leave poison.txt alone, since a document that failed rests for an hour.
  // Reading everything anew brings it in, which makes four: a, b, c and poison.
  assert.ok((await desk.index.reindex()).ok);
  await desk.index.idle();
  assert.deepEqual([desk.index.status().files, desk.index.status().paused], [4, null]);

  // Another model's vectors mean something else.
  desk.key = 'builtin:b';
  const found = await desk.index.search('gamma');
  assert.ok(found.ok && found.mode === 'keyword');
  desk.embed = async () => failed;
  assert.equal((await desk.refresh()).paused, 'embedFail');
  assert.deepEqual(await desk.find('gamma'), ['c.txt'], 'what is known stays until the new model answers');
  desk.embed = embed;
  assert.deepEqual(await desk.refresh(), { files: 4, paused: null, embedded: 5 }); // and one text to try it
  // The key stays, but each vector is one number longer than the saved ones. Adding d.txt alone
  // therefore has the other documents embedded again too.
  desk.embed = async texts => ({ ok: true, vectors: texts.map(text => [...vectorOf(text), 0]) });
  desk.put('d.txt', 'delta');
  assert.deepEqual(await desk.refresh(), { files: 5, paused: null, embedded: 7 });
});

test('what failed for a moment, or lay only in the cloud, is read once it can be', async t => {
  const desk = await openIndex(t, {}, { retryMs: 5 });
  const { embed } = desk;
  // The first six calls fail. There is only one refresh, so the index must try again by itself,
  // after retryMs, until a call succeeds.
  let failures = 6;
  desk.embed = async texts =>
    failures-- > 0 ? ({ ok: false, error: 'ai.err.http' } as never) : embed(texts);
  desk.put('a.txt', 'alpha');
  desk.put('b.txt', 'beta');
  await desk.refresh();
  await eventually(() => assert.equal(desk.index.status().files, 2));
  assert.ok(desk.heard.some(({ paused }) => paused === 'embedFail'));

  for (const reason of ['cloud', 'failed']) {
    await desk.index.idle();
    desk.index.dispose();
    const path = join(desk.dataDir, 'fm-index/index.json');
    const index = JSON.parse(readFileSync(path, 'utf8'));
    // With a time of 0 the last try is more than an hour ago, so even the slow reasons are due
    // again. The other record is cut off, and its document comes in as a new one.
    Object.assign(index.files[0], { status: 'skip', reason, n: 0, at: 0 });
    index.files.length = 1;
    writeFileSync(path, JSON.stringify(index));
    desk.start();
    assert.equal((await desk.refresh()).files, 2, reason);
  }
});

test('a server that takes few calls at a time gets the next one later', async t => {
  const desk = await openIndex(t, {}, { limits: { chunkChars: 300 } });
  const { embed } = desk;
  let calls = 0;
  // Every third call is refused as busy. Four calls in all mean that the third was repeated once
  // and went through, without a pause and without starting over.
  desk.embed = async texts => (++calls % 3 ? embed(texts) : ({ ok: false, error: 'ai.err.busy' } as never));
  desk.put('a.txt', Array.from({ length: 24 }, (_, i) => `${i} ${'lorem ipsum '.repeat(20)}`).join('\n'));
  const { files, paused } = await desk.refresh();
  assert.deepEqual([files, paused, calls], [1, null, 4]);
});

test('what is saved while thousands of documents are read doesn’t wait for them', async t => {
  const desk = await openIndex(t, {});
  const { embed } = desk;
  const order: string[] = [];
  desk.embed = async texts => {
    order.push(...texts);
    // The first call with a single text is the moment to add a document, while the other fifty are
    // still being worked on.
    if (order.length === 1) {
      desk.put('new.txt', 'new');
      await desk.library.scan({ force: true });
      desk.index.kick();
    }
    return embed(texts);
  };
  for (let i = 0; i < 50; i++) desk.put(`${i}.txt`);
  assert.equal((await desk.refresh()).files, 51);
  // The embedded text is the name, a line break and the content. Before position 40 means that the
  // newcomer didn't have to queue behind all fifty.
  assert.ok(order.indexOf('new.txt\nnew') < 40);
  const { done, total } = desk.index.status();
  assert.deepEqual([done, total], [51, 51]);
});

test('after a small change only the passages with other words are embedded, also when the power went', async t => {
  const lines = Array.from({ length: 40 }, (_, i) => `${i} ${'lorem ipsum '.repeat(20)}`);
  const desk = await openIndex(t, { 'a.txt': lines.join('\n') });
  const { chunks } = desk.index.status();
  assert.ok(chunks > 3 && desk.embedded === chunks);
  const folder = join(desk.dataDir, 'fm-index');
  const before = ['index.json', 'vectors.bin'].map(name => [name, readFileSync(join(folder, name))] as const);
  // Only the last line changes, so the passages before it keep their words and their vectors, and
  // one text is embedded.
  lines[39] = 'ngày 31 tháng 12';
  desk.put('a.txt', lines.join('\n'));
  assert.equal((await desk.refresh()).embedded, 1);
  assert.ok((await desk.find('31 thang 12')).includes('a.txt'));

  // Its texts were written, but not yet the index.
  desk.index.dispose();
  // Only the index and the vectors go back to their former state, while the texts stay new. The
  // old vectors no longer belong to these texts, so all passages are embedded again.
  for (const [name, content] of before) writeFileSync(join(folder, name), content);
  desk.start();
  assert.equal((await desk.refresh()).embedded, chunks);

  // The texts themselves are gone, which a search finds out, or a new version that makes their words anew.
  const lose = () => rmSync(join(folder, 't'), { recursive: true });
  lose();
  // The search can't show a text that is gone, so it finds nothing, but it must also note the
  // loss, or the next refresh would take the unchanged document for indexed.
  assert.deepEqual(await desk.find('31 thang 12'), []);
  assert.equal((await desk.refresh()).embedded, chunks);
  desk.index.dispose();
  lose();
  // Now the words have to be made from texts that don't exist, so the loss must show at the start,
  // without any search.
  rmSync(join(folder, 'words.bin'));
  desk.start();
  assert.equal((await desk.refresh()).embedded, chunks);
  assert.ok((await desk.find('31 thang 12')).includes('a.txt'));
});

test('a document that can never be read doesn’t have the index saved each time', async t => {
  const desk = await openIndex(t, {});
  // The library never gives the document out, which ends as "denied". That reason may pass, so
  // each refresh tries again.
  desk.library.locate = async () => null;
  desk.put('a.txt', 'alpha');
  await desk.refresh();
  assert.deepEqual(desk.index.status().problems, [{ name: 'a.txt', reason: 'denied' }]);
  const saved = () => readFileSync(join(desk.dataDir, 'fm-index/index.json'), 'utf8');
  const before = saved();
  await desk.refresh();
  // Equal to the letter: the second vain try may not even leave a new time in the saved index.
  assert.equal(saved(), before);
});

test('a text that is lost while nothing can be read anew has the index saved once', async t => {
  const desk = await openIndex(t, { 'a.txt': 'alpha' });
  desk.embedder = () => ({ error: 'aiOff' });
  const folder = join(desk.dataDir, 'fm-index');
  rmSync(join(folder, 't'), { recursive: true });
  const saved = async () => {
    assert.deepEqual(await desk.find('alpha'), []);
    await desk.index.idle();
    return readFileSync(join(folder, 'index.json'), 'utf8');
  };
  // The first call finds the loss and saves it. The second searches again and must leave the file
  // just as it was, though without a model the document can't be read anew.
  assert.equal(await saved(), await saved());
});

test('a full index takes what fits, and the rest once there is room', async t => {
  const long = Array.from({ length: 40 }, (_, i) => `${'word '.repeat(20)}${i}`).join('\n');
  // The long text has some 4,000 characters, far more than four passages of 500. It takes all the
  // room, is cut short, and leaves none for the six small ones: seven problems.
  const desk = await openIndex(t, { 'a.txt': long }, { limits: { maxTotalChunks: 4, chunkChars: 500 } });
  for (let i = 0; i < 6; i++) desk.put(`${i}.txt`, 'beta');
  assert.equal((await desk.refresh()).files, 1);
  const { chunks, limitHit, problems } = desk.index.status();
  assert.deepEqual([chunks, limitHit, problems.length], [4, true, 7]);
  assert.deepEqual([problems[0]!.reason, problems.at(-1)], ['limit', { name: 'a.txt', reason: 'truncated' }]);
  rmSync(desk.path('a.txt'));
  // Once a.txt is dropped, the room is 4 - 0 = 4, so the comparison hands on only four of the six
  // that were left out.
  assert.equal((await desk.refresh()).files, 4);
  assert.equal(desk.index.status().total, 4); // and not all that are left out
});

test('deleting the index leaves nothing on the disk, also while it is at work', async t => {
  const desk = await openIndex(t, { 'a.txt': 'alpha' });
  const { index } = desk;
  let release = () => {};
  const waiting = new Promise<void>(resolve => {
    release = resolve;
  });
  let isAsked = false;
  desk.embed = async texts => {
    isAsked = true;
    await waiting;
    return { ok: true, vectors: texts.map(vectorOf) };
  };
  desk.put('b.txt', 'beta');
  // Not awaited, as it can't end before release() is called.
  void desk.refresh();
  await eventually(() => assert.ok(isAsked));
  // Clearing begins while the model still owes its answer, and only then is the answer let go.
  // What comes so late must not write the folder again.
  const cleared = index.clear();
  release();
  assert.ok((await cleared).ok);
  const { enabled, roots, files } = index.status();
  assert.deepEqual([enabled, roots, files], [false, [], 0]);
  assert.ok(!readdirSync(desk.dataDir).includes('fm-index'));
});

test('a single document is read without the index, if the library has it', async t => {
  const desk = await openIndex(t, { 'a.txt': 'một\r\nhai', 'b.rtf': '{}', 'c.txt': '\0' });
  const { index } = desk;
  await index.setEnabled(false);
  // The path is unknown in type, so that something other than a string, such as 7, can be passed
  // too.
  const read = (path: unknown) => index.extractFile(path, { maxChars: 1000 });
  const segs = [{ loc: null, text: 'một\nhai' }];
  assert.deepEqual(await read(desk.path('a.txt')), { ok: true, name: 'a.txt', segs, truncated: false });
  // A file that exists outside the library gets the same answer as one that doesn't exist, so the
  // caller can't tell the two apart.
  for (const [path, error] of [
    [desk.path('b.rtf'), 'unsupported'],
    [desk.path('c.txt'), 'corrupt'],
    [desk.path('none.txt'), 'denied'],
    [join(desk.dataDir, 'fm-index/settings.json'), 'denied'],
    [`${desk.path('a')}${'a'.repeat(1024)}.txt`, 'denied'],
    [7, 'denied'],
  ] as const)
    assert.deepEqual(await read(path), { ok: false, error }, String(path));
});
