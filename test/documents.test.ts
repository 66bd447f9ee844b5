import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { openBackEnd } from './kit/back-end.ts';
import { eventually } from './kit/eventually.ts';
import { NO_LIBRE_OFFICE } from './kit/libre-office.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { toast } from './kit/toasts.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('an old Word file is read, edited, looked at and converted', { skip: withoutNetwork }, async t => {
  const { home, talvero } = await openBackEnd(t, 'An', await (await openNetwork(t)).addComputer());
  const { readDocText, createDocx, convert } = talvero.fm;
  const path = join(home, 'Documents/Hợp đồng.doc');
  mkdirSync(join(home, 'Documents'), { recursive: true });
  copyFileSync('test/files/every-kind-of-text.doc', path);

  const text = await readDocText(path);
  assert.ok(text.ok && text.blocks?.length === 15);
  const edited = await createDocx(path, ['Mới']);
  assert.ok(edited.ok && edited.file.name === 'Hợp đồng (đã sửa).docx' && edited.file.rootId === 'documents');

  const phases: string[] = [];
  const stop = convert.onProgress(event => phases.push(event.phase));
  const preview = await convert.preview(path, 'job');
  const read = preview.ok ? await convert.read(preview.token) : undefined;
  stop();
  const saved = await convert.save(path, 'next', { allowBasic: true });
  assert.ok(saved.ok && saved.file.name === 'Hợp đồng (đã chuyển).docx');
  if (NO_LIBRE_OFFICE) {
    assert.ok(!preview.ok && preview.code === 'noEngine' && saved.lossy);
    return;
  }
  assert.ok(read?.ok);
  assert.deepEqual([...read.data.subarray(0, 2)], [...Buffer.from('PK')]);
  assert.deepEqual(phases, ['queued', 'copy', 'convert', 'done']);
  assert.equal(saved.engine, 'libreoffice');
});

/** May stand in any name, and is shown as it is. */
const SIGNS = `<b x=1>"'&`;
/** Newest first, a minute apart. */
const FILES = [
  '<img src=x onerror=alert(1)>"\'&.txt',
  'Báo cáo tuần.md',
  'Dự án/Hợp đồng.txt',
  'Dự án/Bảng lương.csv',
  'Dự án/Cũ.txt',
];

test('documents are found, marked and chosen in the list', { skip: withoutBrowser }, async t => {
  const { page, home } = await openDesk(t, { name: 'An' });
  const documents = join(home, 'Documents');
  const put = (name: string, minutesAgo = 0) => {
    const path = join(documents, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, name);
    const time = Date.now() / 1000 - 60 * minutesAgo;
    utimesSync(path, time, time);
  };
  FILES.forEach(put);
  const names = () => page.locator('.file-row .file-facts > :first-child').allInnerTexts();
  const lists = (expected: string[], why?: string) =>
    eventually(async () => assert.deepEqual(await names(), expected, why));
  const [img, report, contract, wages, old] = FILES.map(name => name.split('/').at(-1)!) as [
    string,
    ...string[],
  ] &
    Record<0 | 1 | 2 | 3 | 4, string>;
  const row = (name: string) => page.locator('.file-row').filter({ hasText: name });
  const choose = async (button: string, item: string) => {
    await page.click(button);
    await page.locator('.menu-item').filter({ hasText: item }).first().click();
  };

  const editAndSave = async () => {
    await page.click('[data-do="edit"]');
    await page.locator('#filesBody textarea:focus').waitFor();
    await page.keyboard.type('x');
    await page.locator('[data-do="save"]:enabled').waitFor();
    await page.keyboard.press('Control+s');
    await page.locator('[data-do="save"]:disabled').waitFor();
    await page.click('[data-do="discard"]');
    await page.locator('#filesBody [readonly]:focus').waitFor(); // who ends it reads on there
  };

  await page.click('#railFiles');
  await lists([img, report, contract, wages, old]);

  await t.test('by what is typed, by chips, in each order and in groups', async () => {
    await page.keyboard.press('Control+f');
    await page.keyboard.type('du an hop');
    await lists([contract]);
    await page.locator('[data-chip="text"]', { hasText: '1' }).waitFor();
    await page.keyboard.press('Escape');
    await page.click('[data-chip="sheet"]');
    await lists([wages]);
    await page.click('[data-chip="all"]');
    await choose('#filesSortButton', 'Tên');
    await lists([img, wages, report, old, contract]);
    await choose('#filesViewButton', 'Theo thư mục');
    await lists([img, report, wages, old, contract]);
    await page.reload();
    await page.click('#railFiles');
    await lists([img, report, wages, old, contract], 'as it was before the restart');
    await page.locator('.file-group').last().filter({ hasText: 'Dự án (3)' }).waitFor();
    await choose('#filesViewButton', 'Không nhóm');
    await choose('#filesSortButton', 'Ngày sửa');
    await lists([img, report, contract, wages, old]);
  });

  await t.test('stars, tags and collections narrow the list until they are gone', async () => {
    await row(contract).click({ modifiers: ['Control'] });
    await row(old).click({ modifiers: ['Shift'] });
    await row(wages).click({ button: 'right' });
    await page.locator('.menu', { hasText: 'Đã chọn 3' }).waitFor();
    await page.click('.menu >> text=Gắn nhãn');
    await page.fill('#modalInput', `q4; ${SIGNS}`);
    await page.keyboard.press('Enter');
    await row(wages).getByText(`#q4 #${SIGNS}`).waitFor();

    await row(report).click({ button: 'right' });
    await page.click('.menu >> text=Thêm vào bộ sưu tập');
    await page.click('.menu >> text=Bộ sưu tập mới');
    await page.fill('#modalInput', SIGNS);
    await page.keyboard.press('Enter');
    await eventually(async () => {
      await page.click('#filesViewButton');
      if (await page.locator('[data-beside]').count()) return;
      await page.keyboard.press('Escape'); // an open menu shows what there was when it opened
      throw new Error('the collection is still being made');
    });
    await page.locator('.menu-item').filter({ hasText: SIGNS }).first().click();
    await lists([report]);
    await page.locator('#filesViewButton', { hasText: SIGNS }).waitFor();
    await page.locator('[data-beside="1"]').click();
    await page.locator('.dialog', { hasText: 'KHÔNG bị xoá' }).waitFor();
    await page.click('.dialog-actions > .danger');
    await lists([img, report, contract, wages, old], 'its collection is gone');

    await row(img).hover();
    await page.click('[data-do="star"]');
    await page.click('[data-chip="star"]');
    await lists([img]);
    await row(img).hover();
    await page.click('[data-do="star"]');
    await lists([]);
    await page.locator('#filesNone', { hasText: 'Không tìm thấy kết quả nào' }).waitFor();
    await page.click('[data-chip="all"]');
  });

  await t.test('with the keyboard alone', async () => {
    await page.click('#filesChooseNone');
    await page.focus('#filesSearch');
    for (let i = 0; i < 5; i++) await page.keyboard.press('ArrowUp');
    await page.keyboard.press('ArrowDown');
    await page.locator('[aria-current="true"]').filter({ hasText: report }).waitFor();
    await page.focus('#filesSearch');
    await page.keyboard.type('bang luong');
    await lists([wages]);
    await page.keyboard.press('Enter');
    await page.locator('#filesHead h2', { hasText: wages }).waitFor();
    await page.keyboard.press('Escape');
    await lists([img, report, contract, wages, old]);
    await row(report).click();
    await page.focus('#filesList');
    await page.keyboard.press('Space');
    await page.keyboard.press('Shift+F10');
    await page.keyboard.press('End');
    await page.keyboard.press('Enter');
    await page.locator('.dialog', { hasText: report }).waitFor();
    await page.click('.dialog-actions > .solid');
    await toast(page, 'Đã chuyển 1 tệp vào Thùng rác');
    await lists([img, contract, wages, old]);
    await page.locator('#filesSelection').waitFor({ state: 'hidden' });
  });

  await t.test(
    'and follow what happens in their folders, though not away from under the pointer',
    async () => {
      rmSync(join(documents, 'Dự án/Cũ.txt'));
      await lists([img, contract, wages]);
      const heard = page.evaluate(() => new Promise<void>(done => talvero.fm.onChanged(() => done())));
      await row(contract).hover();
      put('Mới.md');
      await heard;
      await page.waitForTimeout(500); // without a pointer it would be listed by now
      await page.mouse.down();
      await page.mouse.up();
      await page.locator('#filesHead h2', { hasText: contract }).waitFor();
      await page.mouse.move(700, 400);
      await lists(['Mới.md', img, contract, wages]);
    },
  );

  await t.test('whoever goes through them changes no order by it, until they come back', async () => {
    const isOpen = (name: string) => page.locator('#filesHead h2', { hasText: name }).waitFor();
    const goDown = async (...expected: string[]) => {
      for (const name of expected) {
        await page.keyboard.press('ArrowDown');
        await isOpen(name);
      }
    };
    for (const name of [wages, img, 'Mới.md']) {
      await row(name).click();
      await isOpen(name);
    }
    await page.click('[data-chip="recent"]');
    await lists(['Mới.md', img, wages, contract]);
    await page.focus('#filesList');
    await goDown('Mới.md', img, wages, contract);
    await lists(['Mới.md', img, wages, contract]);

    await page.click('[data-chip="all"]');
    await lists(['Mới.md', img, contract, wages]);
    await row(img).click();
    await editAndSave();
    await page.focus('#filesList');
    await goDown(contract);
    await lists([img, 'Mới.md', contract, wages]);
    await page.click('[data-chip="recent"]');
    await lists([contract, img, wages, 'Mới.md']);
  });

  await t.test('what was saved moves no row away from under the pointer', async () => {
    await page.clock.install();
    await page.click('[data-chip="all"]');
    await lists([img, 'Mới.md', contract, wages]);
    await row(contract).click();
    await editAndSave();
    await row('Mới.md').click();
    await page.locator('#filesHead h2', { hasText: 'Mới.md' }).waitFor();
    await page.clock.fastForward(10_000); // however long the pointer rests there
    await lists([img, 'Mới.md', contract, wages]);
    await page.mouse.move(700, 400);
    await lists([contract, img, 'Mới.md', wages]);
  });
});
