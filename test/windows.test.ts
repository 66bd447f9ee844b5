import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { chat, pick, row, write } from './kit/desks.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

const skip =
  (!process.env.TALVERO_WINDOWS && 'npm run test:windows runs it') || withoutNetwork || withoutBrowser;

test('colleagues on Windows and on Linux', { skip }, async t => {
  const network = await openNetwork(t);
  const sit = async (name: string, onWindows: boolean) =>
    openDesk(t, { name, onWindows, computer: await network.addComputer() });
  const [an, binh] = await Promise.all([sit('An', true), sit('Bình', false)]);
  await chat(an.page, 'Bình').click();
  await chat(binh.page, 'An').click();

  await t.test('write to each other', async () => {
    await write(an.page, 'Chào Bình');
    await row(binh.page, 'Chào Bình').waitFor();
    await write(binh.page, 'Chào An');
    await row(an.page, 'Chào An').waitFor();
  });

  await t.test('exchange files, whatever their names', async () => {
    for (const [from, to, name, part] of [
      [binh, an, 'Báo cáo "quý 3": lãi?.txt', 'quý 3'],
      [an, binh, 'Đã xem.txt', 'Đã xem'],
    ] as const) {
      const file = join(from.home, name);
      writeFileSync(file, name);
      await pick(from.page, from.page.locator('#attachBtn'), file);
      const card = to.page.locator('.file-card', { hasText: part });
      await card.click();
      await card.getByText(/đã tải về|downloaded/).waitFor(); // Wine speaks English
      const files = readdirSync(join(to.home, 'Downloads'), { recursive: true }) as string[];
      const found = files.find(path => path.includes(part));
      assert.ok(found, files.join());
      assert.equal(readFileSync(join(to.home, 'Downloads', found), 'utf8'), name);
    }
  });

  await t.test('and find everything again after a restart', async () => {
    await an.quit();
    await an.start();
    await chat(an.page, 'Bình').click();
    await row(an.page, 'Chào An').waitFor();
    await write(an.page, 'Tôi đây');
    await row(binh.page, 'Tôi đây').waitFor();
  });
});
