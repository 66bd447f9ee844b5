import assert from 'node:assert/strict';
import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { button, chat, choose, colleague, openDesks, picture } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';
import { toast } from './kit/toasts.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

const NAME = 'Hợp đồng thuê văn phòng tầng 7.md';
const IMG = `<img src=x onerror=alert(1)>"'&.txt`;

/** Moves the pointer there, and moves on until these are so many: while it rests, a browser tells nothing of a drag. */
async function hold(page: Page, at: Locator, seen: Locator, count = 1) {
  let moves = 0;
  await eventually(async () => {
    const { x, y, width, height } = (await at.boundingBox())!;
    await page.mouse.move(x + width / 2 + (moves++ % 5), y + height / 2);
    assert.equal(await seen.count(), count);
  });
}
async function pickUp(page: Page, what: Locator) {
  await what.hover();
  await page.mouse.down();
  await hold(page, what, page.locator('[data-dragging]'));
}

test('documents go from the library to a colleague, and from the chat into the library', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const [an, binh] = await openDesks(t, 'An', 'Bình');
  const documents = join(an!.home, 'Documents');
  mkdirSync(documents, { recursive: true });
  mkdirSync(join(binh!.home, 'Documents'), { recursive: true });
  for (const name of [NAME, IMG]) writeFileSync(join(documents, name), '# Điều 1\n');
  const card = binh!.page.locator('.file-card', { hasText: NAME });

  await t.test('rows are dropped on a chat, and sent after a question', async () => {
    const { page } = an!;
    const row = (name: string) => page.locator('.file-row', { hasText: name });
    await page.click('#railFiles');
    for (const name of [NAME, IMG]) await row(name).click({ modifiers: ['Control'] });
    await pickUp(page, row(NAME));
    await hold(page, page.locator('#railChat'), page.locator('#dropHint', { hasText: 'trong danh sách' }));
    const target = page.locator('.drop-target');
    await hold(page, chat(page, 'Bình'), target.filter({ hasText: 'Bình' }));
    await hold(page, chat(page, 'Bảng tin'), target, 0); // the bulletin takes no documents
    await hold(page, chat(page, 'Bình'), target.filter({ hasText: 'Bình' }));
    await page.mouse.up();
    const question = page.locator('.dialog', { hasText: 'Gửi 2 tệp cho Bình?' }).filter({ hasText: IMG });
    await question.waitFor();
    assert.equal(await page.locator('.drop-target, #dropHint:visible, [data-dragging]').count(), 0);
    await button(question, 'Gửi').click();
    await chat(binh!.page, 'An').click();
    await card.waitFor();
  });

  await t.test('a received document is read beside the chat, and found in the library', async () => {
    const { page, home } = binh!;
    for (let i = 0; i < 40; i++) {
      const path = join(home, `Documents/${i}.txt`);
      writeFileSync(path, '');
      utimesSync(path, 2e9, 2e9); // above it in the list
    }
    await card.click({ button: 'right' });
    await page
      .locator('[aria-disabled="true"][title="Cần tải tệp về trước"]', { hasText: 'Chuyển tiếp' })
      .waitFor();
    await page.keyboard.press('Escape');
    const { width, height } = (await card.boundingBox())!;
    await card.click({ position: { x: width - 4, y: height / 2 } });
    await card.getByText('đã tải về').waitFor();
    await card.click();
    const sheet = page.locator('.sheet');
    await sheet.getByText('Điều 1').waitFor();
    await sheet.getByText('Từ An · 12 B · Chỉ xem').waitFor();
    await page.keyboard.press('Escape');
    await sheet.waitFor({ state: 'detached' });
    await card.click();
    await button(sheet, 'Xem trong Tài liệu').click();
    await page.locator('#filesHead', { hasText: NAME }).waitFor();
    await page.locator('.file-row').nth(5).waitFor(); // the first scan is through
    await page.locator('.file-row', { hasText: NAME }).waitFor(); // only those in view are there
    await page.click('#railChat');
  });

  await t.test('what was read beside the chat is among the recent documents', async () => {
    const { page } = an!;
    await page.click('#railChat');
    await chat(page, 'Bình').click();
    await page.locator('.file-card', { hasText: NAME }).click();
    await page.locator('.sheet').getByText('Điều 1').waitFor();
    await page.keyboard.press('Escape');
    await page.click('#railFiles');
    await page.click('[data-chip="recent"]');
    await eventually(async () =>
      assert.deepEqual(await page.locator('.file-row .file-facts > :first-child').allInnerTexts(), [NAME]),
    );
  });

  await t.test('its card is dropped on the library, or its menu used', async () => {
    const { page, home } = binh!;
    await pickUp(page, card);
    await hold(page, page.locator('#railFiles'), page.locator('#filesList:visible'));
    await hold(page, page.locator('#filesList'), page.locator('.drop-target:not(#railFiles)'));
    await page.mouse.up();
    await button(page, 'Lưu vào đây').click();
    await toast(page, `Đã lưu “${NAME}” vào thư mục “`);
    assert.ok(existsSync(join(home, 'Documents', NAME)));

    await page.click('#railChat');
    await choose(page, card, 'Lưu vào thư mục…');
    await button(page, 'Lưu vào đây').press('Enter');
    await toast(page, 'tầng 7 (2).md');
  });

  await t.test('a photo is put into a folder within another one', async () => {
    const { page, home } = binh!;
    const folder = join(home, 'Documents/Khách hàng/Minh Phát');
    mkdirSync(folder, { recursive: true });
    const { deviceId } = await colleague(an!.page, 'Bình');
    const sent = [deviceId, picture(join(an!.home, 'Hoá đơn.png'), 'red')];
    await an!.page.evaluate(([to, path]) => talvero.sendFiles(to!, [path!]), sent);
    const photo = page.locator('.msg-row', { has: page.locator('.photo-open') });
    await choose(page, photo, 'Lưu vào thư mục…');
    page.once('dialog', question => question.accept(folder));
    await button(page, 'Thư mục khác…').click();
    await toast(page, 'Đã lưu “Hoá đơn.png” vào thư mục “Minh Phát”');
    assert.ok(existsSync(join(folder, 'Hoá đơn.png')));
  });
});
