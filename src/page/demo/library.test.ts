import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import '../../../test/kit/page-texts.ts';
import type { ConvProgress } from '../../shared/bridge/library.ts';
import { scanZip } from '../../shared/office/template.ts';

const { libraryAnswers } = await import('./library.ts');

const progress: ConvProgress[] = [];
const openLibrary = () =>
  libraryAnswers({ fm: { convert: { onProgress: (event: ConvProgress) => progress.push(event) } } } as any);
const found = <T extends { ok: boolean }>(answer: T) => {
  assert.ok(answer.ok, JSON.stringify(answer));
  return answer as Extract<T, { ok: true }>;
};
const phases = () => progress.splice(0).map(({ jobId, phase }) => `${jobId} ${phase}`);

test('there are documents of every kind, size and origin', async () => {
  const fm = openLibrary();
  const { files } = await fm.scan();
  const count = (is: (file: (typeof files)[number]) => unknown) => files.filter(is).length;
  assert.equal(files.length, 602);
  assert.equal(files[0]!.path, 'C:\\Users\\demo\\Documents\\Bao cao tuan 1.docx');
  assert.equal(new Set(files.map(({ path }) => path)).size, 602);
  assert.deepEqual(
    [
      count(({ ext }) => ext === 'doc'),
      count(({ size }) => size >= 60 * 1024 ** 2),
      count(({ source }) => source?.direction === 'in'),
      count(({ source }) => source?.direction === 'out'),
    ],
    [75, 12, 50, 51],
  );
  await fm.setRootEnabled('r2', false);
  assert.equal((await fm.scan()).files.length, 401);
  assert.ok((await fm.getCached())!.files.every(({ rootId }) => rootId !== 'r2'));
});

test('templates are filled in, and what was made from them opens', async () => {
  const fm = openLibrary();
  for (const [id, keys] of [
    ['Biên bản họp.docx', 'tieu_de gio ngay dia_diem chu_tri nguoi_lap noi_dung ket_luan'],
    ['Đơn xin nghỉ phép.docx', 'kinh_gui nguoi_lap so_ngay tu_ngay den_ngay ly_do ngay'],
    ['Báo giá.xlsx', 'khach_hang ngay nguoi_lap'],
  ] as const) {
    const { data, name, ext } = found(await fm.tplRead(id));
    assert.equal((await scanZip(data)).vars.map(({ key }) => key).join(' '), keys);
    const names = [];
    for (let i = 0; i < 2; i++) names.push(found(await fm.tplCreate('r1', ` ${name} `, data, ext)).file.name);
    assert.deepEqual(names, [id, `${name} (2).${ext}`]);
    assert.equal(found(await fm.readBinary(`C:\\Users\\demo\\Documents\\${name} (2).${ext}`)).data, data);
  }
  assert.equal((await fm.tplCreate('r1', 'a/b', new Uint8Array(), 'docx')).ok, false);
});

test('old documents are converted like real ones', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const fm = openLibrary();
  const { path } = (await fm.scan()).files.find(({ ext }) => ext === 'doc')!;
  const after = async <T>(ms: number, asked: T) => {
    t.mock.timers.tick(ms);
    return asked;
  };

  const early = await fm.convert.preview(path, 'a', { cacheOnly: true });
  assert.equal(!early.ok && early.code, 'notCached');
  const cancelled = fm.convert.preview(path, 'b');
  assert.equal(await fm.convert.cancel('b'), true);
  assert.equal(((await cancelled) as { code?: string }).code, 'cancelled');
  const { token } = found(await after(1500, fm.convert.preview(path, 'c')));
  assert.notEqual(found(await fm.convert.preview(path, 'd')).token, token);
  assert.deepEqual(phases(), ['b convert', 'c convert', 'c done']);
  assert.equal(found(await fm.convert.read(token)).ext, 'docx');

  const names = [];
  for (const job of ['e', 'f']) names.push(found(await after(1500, fm.convert.save(path, job))).file.name);
  assert.deepEqual(names, ['Huong dan 1 (đã chuyển).docx', 'Huong dan 1 (đã chuyển) (2).docx']);
});

test('edits and marks last as long as the page', async () => {
  const fm = openLibrary();
  const path = 'C:\\Users\\demo\\Downloads\\Du an A\\Bien ban hop 1.md';
  const { mtimeMs } = found(await fm.writeText(path, 'Mới', 0));
  assert.deepEqual(found(await fm.readText(path)), { ok: true, text: 'Mới', mtimeMs });
  assert.equal(found(await fm.stat(path)).mtimeMs, mtimeMs);

  const { meta } = found(await fm.setTags(path, [' a ', 'A', 'b', '']));
  assert.deepEqual(meta.tags[path.toLowerCase()], ['a', 'b']);
  assert.deepEqual(await fm.collCreate('dự án a'), { ok: false, error: 'exists' });
});

test('the documents screen works with them', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  await page.click('#railFiles');
  await page.locator('#filesStatus', { hasText: '602' }).waitFor();
  await page.fill('#filesSearch', 'bang luong 2019');
  await page.locator('.file-row', { hasText: '2019.xls' }).click();
  const title = page.locator('#filesBody').getByText('BẢNG LƯƠNG THÁNG 12/2019');
  await title.first().waitFor();
  await page.getByRole('button', { name: 'Xem đủ định dạng' }).click();
  await page.getByRole('button', { name: 'Xem nhanh' }).waitFor();

  await page.press('#filesList', 'Escape');
  await page.getByRole('button', { name: 'Tạo từ mẫu' }).click();
  await page.click('[data-template="Báo giá.xlsx"]');
  await page.fill('[data-variable="khach_hang"]', 'Công ty Sen Việt');
  await page.getByRole('button', { name: 'Tạo tài liệu' }).click();
  await page.locator('#filesHead', { hasText: /Báo giá .*\.xlsx/ }).waitFor();
  const cell = (text: string | RegExp) => page.locator('#filesBody .xr-c', { hasText: text }).first();
  await cell('Sen Việt').waitFor();

  // An amount as it's written here; the Tab key stays in the cells, but another one leads out of them, and back.
  await page.click('#filesHead [data-do="edit"]');
  await cell('Đơn giá').click();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('850.000');
  await page.keyboard.press('F6');
  await page.locator('#filesHead [data-do="save"]:focus').waitFor();
  await cell(/^850.?000$/).waitFor();
  await page.keyboard.press('F6');
  await page.locator('#filesBody textarea:focus').waitFor();
  await page.click('#filesHead [data-do="discard"]');
  await page.locator('#modalOverlay button').last().click();

  for (const name of ['Đồng nghiệp', 'Tệp của tôi', 'Đồng nghiệp']) {
    await page.getByRole('tab', { name }).press('Enter');
    await page.locator('[role="tab"]:focus', { hasText: name }).waitFor();
  }
  await page.locator('[data-peer]', { hasText: 'Máy Kế toán' }).click();
  await page.locator('[data-share]', { hasText: 'Hồ sơ kế toán' }).click();
  const list = page.locator('#remoteList');
  await list.getByText('<img src=x onerror=alert(1)>.docx').waitFor();
  await page.fill('#remoteSearch', 'huong');
  await list.getByRole('option').and(page.locator(':only-child')).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type(' dan');
  // An input method takes this key for the word that it is writing.
  await page.locator('#remoteSearch').dispatchEvent('keydown', { key: 'Escape', isComposing: true });
  assert.equal(await page.inputValue('#remoteSearch'), 'huong dan');
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.locator('#remoteBody').getByRole('heading', { name: 'Bản xem thử' }).waitFor();
  await page.fill('#remoteSearch', 'thuê kho'); // which may lie in one of its folders
  await page.locator('.remote-status', { hasText: /chưa tìm trong \d+ thư mục/ }).waitFor();
  await list.getByText('Hãy mở từng thư mục').waitFor();
  // Whoever types and opens a folder at once has searched for that, and not for something in it.
  await page.fill('#remoteSearch', '');
  const folder = list.locator('.file-row', { has: page.locator('> svg:last-child') }).first();
  await folder.waitFor();
  await folder.evaluate(row => {
    const field = document.querySelector<HTMLInputElement>('#remoteSearch')!;
    field.value = 'zzz';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    (row as HTMLElement).click();
  });
  await page.locator('.remote-crumbs button').nth(1).waitFor();
  await page.waitForTimeout(300); // it would be searched for by now
  assert.equal(await page.inputValue('#remoteSearch'), '');
});
