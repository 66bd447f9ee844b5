import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openZip } from '../src/shared/office/zip.ts';
import { eventually } from './kit/eventually.ts';
import { NO_LIBRE_OFFICE } from './kit/libre-office.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { toast } from './kit/toasts.ts';
import { workbook } from './kit/workbook.ts';

/** A name that would do harm if it were taken for markup. */
const NAME = `<img src=x onerror=alert(1)>"'&.txt`;

test('a document is worked on in the right pane', { skip: withoutBrowser }, async t => {
  const { page, home } = await openDesk(t, { name: 'An' });
  const folder = join(home, 'Documents');
  mkdirSync(folder, { recursive: true });
  const path = (name: string) => join(folder, name);
  const read = (name: string) => readFileSync(path(name), 'utf8');
  writeFileSync(path(NAME), 'một\nhai\nba');
  for (const copy of ['Báo cáo.md', 'Báo cáo (2).md']) writeFileSync(path(copy), '# Báo cáo');

  const locked =
    '<sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>Mã</t></is></c></row></sheetData><sheetProtection sheet="1"/>';
  writeFileSync(path('Tồn kho.xlsx'), await workbook({ sheet: locked }));
  const amount = '<sheetData><row r="1"><c r="A1"><v>5</v></c></row></sheetData>';
  writeFileSync(path('Quỹ.xlsx'), await workbook({ sheet: amount }));

  const row = (name: string) => page.locator('.file-row').filter({ hasText: name });
  const press = (what: string) => page.click(`#filesHead [data-do="${what}"]`);
  const answer = (which: 'first' | 'last') => page.locator('.dialog-actions > .button')[which]().click();
  const field = page.locator('#filesBody textarea');
  const holds = (text: string) => eventually(async () => assert.equal(await field.inputValue(), text));
  const removed = page.locator('.diff-line[data-sign="-"]');
  const removes = (...lines: string[]) =>
    eventually(async () => assert.deepEqual(await removed.allInnerTexts(), lines));

  await page.click('#railFiles');
  await row(NAME).click();

  await t.test('saved by a key, and never lost without a question', async () => {
    await press('edit');
    await page.locator('#filesBody textarea:focus').waitFor();
    await page.locator('[data-do="save"]:disabled').waitFor();
    await field.fill('một\nhai rưỡi\nba');
    await row('Báo cáo.md').click();
    await answer('first');
    await holds('một\nhai rưỡi\nba');
    await field.focus();
    await page.keyboard.press('Control+s');
    await toast(page, 'Đã lưu');
    assert.equal(read(NAME), 'một\nhai rưỡi\nba');
    await page.locator('.head-meta').getByText('20 B').waitFor();
  });

  await t.test('a locked cell lets nobody out of the sheet that they edit', async () => {
    await row('Tồn kho.xlsx').click();
    await press('edit');
    await page.locator('.xr-c', { hasText: 'Mã' }).click();
    for (const key of ['7', 'Escape', 'Delete', '7']) await page.keyboard.press(key);
    await page.locator('.xr-info.flashed').waitFor();
    assert.equal(await page.locator('.dialog').count(), 0);
    await press('discard');
    await row(NAME).click();
    await press('edit');
  });

  await t.test('a saved amount is taken back by who has looked elsewhere meanwhile', async () => {
    await press('discard');
    await row('Quỹ.xlsx').click();
    await press('edit');
    await page.locator('.xr-c', { hasText: '5' }).click();
    for (const key of ['7', 'Enter', 'Control+s']) await page.keyboard.press(key);
    await page.getByRole('button', { name: 'Vẫn lưu' }).click();
    await page.click('#filesSearch');
    await page.locator('.xr-c', { hasText: '7' }).first().waitFor(); // for a moment the sheet stands there twice
    await page.locator('.xr-ed').waitFor({ state: 'detached' }); // read again from the file
    await page.locator('#filesHead').click({ position: { x: 5, y: 5 } });
    await page.keyboard.press('Control+z');
    await page.locator('.xr-c', { hasText: '5' }).waitFor();
    await press('discard');
    await answer('last');
    await row(NAME).click();
    await press('edit');
  });

  await t.test('who leaves a sheet whose save is refused types on in the cell', async () => {
    await press('discard');
    await row('Quỹ.xlsx').click();
    await press('edit');
    await page.locator('.xr-c', { hasText: '7' }).click();
    await page.keyboard.type('=SOMA(B1)');
    await page.click('#railChat');
    await answer('last');
    const refusal = page.locator('.fv-banner[data-kind="error"]', { hasText: 'A1' });
    await refusal.waitFor();
    await page.keyboard.type('=SUM(B1)+3');
    await page.keyboard.press('Enter');
    await page.locator('.xr-c', { hasText: /^3$/ }).waitFor();
    for (const key of ['Control+z', 'Control+z']) await page.keyboard.press(key);
    await refusal.waitFor({ state: 'detached' }); // there is nothing to be saved
    await press('discard');
    await row(NAME).click();
    await press('edit');
  });

  await t.test('somebody else’s change is told, and overwrites nothing', async () => {
    await field.fill('của tôi');
    writeFileSync(path(NAME), 'của đồng nghiệp');
    await page.locator('.fv-banner [data-answer="0"]').click();
    await holds('của đồng nghiệp');
    await press('discard');

    await press('edit');
    await field.fill('của tôi');
    writeFileSync(path(NAME), 'của sếp');
    await page.locator('.fv-banner [data-answer="0"]').waitFor();
    await press('discard');
    await answer('last');
    await page.locator('#filesHead [data-do="edit"]').waitFor();
    await holds('của sếp');
  });

  await t.test('an older version is compared, and brought back only over what was seen', async () => {
    await press('history');
    await page.locator('[data-version]').click();
    await removes('−\nmột', '−\nhai', '−\nba');
    await page.keyboard.press('Delete');
    assert.equal(await page.locator('.dialog').count(), 0, 'the document itself is nobody’s old version');
    await page.locator('#filesHead [data-do="send"]').waitFor({ state: 'detached' });
    writeFileSync(path(NAME), 'một\nhai\nbốn');
    await page.click('[data-restore]');
    await answer('last');
    await toast(page, 'vừa bị thay đổi');
    await page.locator('.diff-line', { hasText: 'bốn' }).waitFor();
    await removes('−\nba');
    await page.click('[data-restore]');
    await answer('last');
    await toast(page, 'Đã khôi phục');
    assert.equal(read(NAME), 'một\nhai\nba');
    await press('edit');
    await holds('một\nhai\nba');
  });

  await t.test('a new name keeps the star', async () => {
    await press('star');
    await press('more');
    await page.click('.menu >> text=Đổi tên');
    await page.fill('#modalInput', 'Báo cáo.md');
    await answer('last');
    await page.locator('.dialog').getByText('Đã có tệp mang tên này').waitFor();
    await page.fill('#modalInput', 'Mới.txt');
    // At this very moment the page hears that somebody has saved it under its old name.
    await page.evaluate(() => {
      const stop = (globalThis as any).talvero.fm.onChanged(() => {
        stop();
        document.querySelector<HTMLElement>('.dialog-actions > .button:last-child')!.click();
      });
    });
    writeFileSync(path(NAME), 'một\nhai');
    await page.locator('#filesHead h2', { hasText: 'Mới.txt' }).waitFor();
    await page.locator('[data-do="star"][aria-pressed="true"]').first().waitFor();
    writeFileSync(path('Mới.txt'), 'một');
    await page.locator('.head-meta').getByText('5 B').waitFor();
    assert.equal(await row(NAME).count(), 0);
  });

  await t.test('it stays open where another program has moved it', async () => {
    mkdirSync(path('Cũ'));
    renameSync(path('Mới.txt'), path('Cũ/Mới nhất.txt'));
    await page.locator('#filesHead h2', { hasText: 'Mới nhất.txt' }).waitFor();
    renameSync(path('Cũ'), path('Cũ hơn'));
    await page.locator('.head-path', { hasText: 'Cũ hơn' }).waitFor();
    renameSync(path('Cũ hơn/Mới nhất.txt'), path('Mới.txt'));
    await page.locator('#filesHead h2', { hasText: 'Mới.txt' }).waitFor();
  });

  await t.test('one that vanishes stays open, and says so until it is back', async () => {
    const gone = page.locator('#filesGone');
    renameSync(path('Mới.txt'), path('.away'));
    await gone.waitFor();
    renameSync(path('.away'), path('Mới.txt'));
    await gone.waitFor({ state: 'hidden' });
    rmSync(path('Mới.txt'));
    await gone.waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#filesOverview h2').waitFor();
  });

  await t.test('of equal documents one is always left', async () => {
    await page.click('.hints-head');
    await page.click('#filesHints [data-tab="dups"]');
    await page.locator('.clean-row', { hasText: 'Giữ lại' }).locator('.check').check();
    await page.locator('#filesCleanup .check:disabled').waitFor();
    const chosen = page.locator('.clean-row', { has: page.locator(':checked') });
    assert.deepEqual([await chosen.count(), await chosen.locator('.chip').count()], [1, 0]);
    await page.click('[data-do="older"]');
    await page.click('[data-do="trash"]');
    await page.locator('.dialog', { hasText: '“Báo cáo' }).waitFor();
    await answer('last');
    await toast(page, 'Đã chuyển 1 tệp');
    await eventually(async () => assert.equal(await row('Báo cáo').count(), 1));
    await page.click('#filesCleanup [data-do="close"]');
  });

  await t.test('a template becomes a document, with the keyboard alone', async () => {
    await page.locator('#filesOverview [data-do="template"]').waitFor();
    await page.focus('#filesOverview [data-do="template"]');
    await page.keyboard.press('Enter');
    await page.locator('.template').first().waitFor();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await page.locator('[data-variable="tieu_de"]').waitFor();
    await page.fill('#templateName', 'a/b');
    await page.keyboard.press('Enter');
    await page.locator('#templateName[aria-invalid]:focus').fill('Biên bản họp');
    await page.focus('[data-variable="tieu_de"]');
    await page.keyboard.type('Họp <giao ban>');
    await page.keyboard.press('Enter');
    await page.locator('#modalOverlay', { hasText: 'Địa điểm, Chủ trì' }).waitFor();
    await answer('last');
    await page.locator('#filesHead h2', { hasText: 'Biên bản họp' }).waitFor();
    const name = await page.innerText('#filesHead h2');
    const zip = openZip(readFileSync(path(name)));
    assert.match(await zip.text(zip.entry('word/document.xml')!), /Họp &lt;giao ban&gt;.*>An</s);
  });

  await t.test('whoever leaves it hears once what a save may cost, and then it is saved', async () => {
    await press('edit');
    await page.locator('#filesBody [contenteditable]', { hasText: 'Họp <giao ban>' }).first().click();
    await page.keyboard.type('Sửa ');
    await page.keyboard.press('Control+s');
    const bar = page.getByRole('alertdialog').filter({ hasText: 'Khi lưu, bản cũ được sao lưu' });
    await bar.waitFor();
    await page.click('#railChat');
    await page.locator('#modalOverlay', { hasText: 'Khi lưu, bản cũ được sao lưu' }).waitFor();
    await page.locator('#modalOverlay').getByRole('button', { name: 'Vẫn lưu' }).click();
    await page.locator('#filesBody').waitFor({ state: 'hidden' });
    await page.click('#railFiles');
    await page.locator('#filesBody', { hasText: 'Sửa' }).waitFor();
    assert.equal(await bar.count(), 0);
  });

  await t.test('an old format is edited as a converted copy', { skip: NO_LIBRE_OFFICE }, async () => {
    copyFileSync('test/files/numbered.doc', path('Cũ.doc')); // one with tracked changes could only be read
    await row('Cũ.doc').click();
    await page.click('#filesMore');
    await page.click('.menu >> text=Bộ chuyển đổi');
    await page.locator('.converter', { hasText: 'LibreOffice' }).getByText('Đang dùng').waitFor();
    await page.keyboard.press('Escape');
    await press('edit');
    await toast(page, 'Đã tạo “Cũ (đã chuyển).docx”');
    await page.locator('#filesHead h2', { hasText: 'Cũ (đã chuyển).docx' }).waitFor();
    await page.locator('[data-do="save"]').waitFor();
  });
});
