import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openBackEnd, peerNamed } from './kit/back-end.ts';
import { button, chat, pick, picture, write } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { openTwoComputers, withoutNetwork } from './kit/network.ts';
import { type Desk, openDesk, withoutBrowser } from './kit/page.ts';
import { dataOf } from './kit/program.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

async function openSettings(page: Page) {
  await button(page, 'Menu').click();
  await button(page, 'Cài đặt').click();
  return page.getByRole('dialog', { name: 'Cài đặt' });
}
const question = (page: Page) => page.locator('#modalOverlay');

test('the settings', { skip: withoutBrowser }, async t => {
  const desk = await openDesk(t, { name: 'Châu' });
  const { page, home } = desk;
  const settings = await openSettings(page);

  await t.test('change who the user is', async () => {
    await settings.locator('#settingsName').click();
    await settings.waitFor({ state: 'hidden' }); // behind the question
    await page.keyboard.type('Lê Minh Châu');
    await page.keyboard.press('Enter');
    await button(settings, 'Lê Minh Châu').waitFor();

    await settings.getByText('Chưa đặt').click();
    await page.keyboard.type('31-02');
    await page.keyboard.press('Enter');
    await question(page).getByText('không hợp lệ').waitFor();
    await eventually(async () => assert.equal(await page.inputValue('#modalInput'), '31-02'));
    await page.fill('#modalInput', '29/2');
    await page.keyboard.press('Enter');
    await settings.getByText('29/02').click();
    await page.fill('#modalInput', '');
    await page.keyboard.press('Enter');
    await settings.getByText('Chưa đặt').waitFor();

    await pick(page, button(settings, 'Đổi ảnh đại diện'), picture(join(home, 'a.png'), 'red'));
    const first = await page.locator('.avatar-preview img').getAttribute('src');
    await pick(page, button(page, 'Chọn ảnh khác'), picture(join(home, 'b.png'), 'blue'));
    await page.locator(`.avatar-preview img:not([src="${first}"])`).waitFor();
    await button(page, 'Dùng ảnh này').click();
    await settings.locator('.profile img').waitFor();
    await page.locator('#railAvatar img').waitFor({ state: 'attached' });
  });

  await t.test('change the notices', async () => {
    await settings.getByRole('switch', { name: 'Âm thanh' }).click();
    await settings.getByRole('switch', { name: 'Ẩn nội dung tin nhắn' }).press('Space');
    const stored = () => page.evaluate(() => talvero.getNotifySettings());
    for (const [from, to, dnd] of [
      ['18:30', '', ''],
      ['18h30', '730', '18:30-07:30'],
      ['18:30', '25h', '18:30-07:30'],
      ['18:30', '', ''],
    ] as const) {
      await settings.getByLabel('Yên tĩnh từ').fill(from);
      await settings.getByLabel('Yên tĩnh đến').fill(to);
      await page.keyboard.press('Enter');
      const wanted = { enabled: true, sound: false, hideContent: true, dnd, briefing: true };
      await eventually(async () => assert.deepEqual(await stored(), wanted));
    }
    await settings.getByLabel('Yên tĩnh đến').fill('6h');
    await page.keyboard.press('Escape'); // which leaves the field, too
    await eventually(async () => assert.equal((await stored()).dnd, '18:30-06:00'));
    await openSettings(page);
  });

  await t.test('change the interface', async () => {
    const theme = (name: string) => button(settings, name);
    await theme('Tối').click();
    await page.locator('html.night').waitFor();
    await theme('Tối').and(page.locator('[aria-pressed="true"]')).waitFor();
    await theme('Hệ thống').and(page.locator('[aria-pressed="false"]')).waitFor();

    for (const [name, zoom] of [
      ['Phóng to', ['110%', '120%', '130%', '140%', '150%', '150%']],
      ['Thu nhỏ', ['140%', '130%', '120%', '110%', '100%', '90%', '80%', '80%']],
    ] as const)
      for (const wanted of zoom) {
        await button(settings, name).click();
        await settings.locator('output', { hasText: wanted }).waitFor();
      }

    page.once('dialog', dialog => dialog.accept(join(home, 'Tải')));
    await settings.getByText('Thư mục tải về').click();
    await settings.getByText(join(home, 'Tải')).waitFor();
  });

  await t.test('say what this computer lacks, and start at login', async () => {
    const keys = settings.getByRole('switch', { name: 'Ghi nhanh' });
    await keys.and(page.locator(':disabled')).waitFor();
    await settings.getByText('Máy này không hỗ trợ').waitFor();
    const entry = join(home, '.config/autostart/talvero.desktop');
    for (const on of [true, false]) {
      await settings.getByRole('switch', { name: 'Khởi động cùng Windows' }).click();
      await eventually(async () => {
        assert.equal((await page.evaluate(() => talvero.getMe())).autostart, on);
        assert.equal(existsSync(entry), on);
      });
    }
  });

  await t.test('come back after the network check', async () => {
    await settings.getByText('Kiểm tra mạng').click();
    await page.getByText('Mã hoá TLS').waitFor();
    await settings.waitFor({ state: 'hidden' });
    await button(page, 'Đóng').click();
    await settings.getByText('Quét dải mạng').click();
    await page.getByText('Đang quét').waitFor();
    await page.keyboard.press('Escape');
    await settings.waitFor();
  });

  await t.test('change the language', async () => {
    await button(settings, 'Ngôn ngữ Tiếng Việt').press('Enter');
    await page.keyboard.press('ArrowDown');
    await button(page, 'Đổi').click();
    await button(page, 'Menu').and(page.locator('[title="Menu"]')).waitFor();
    await page.getByPlaceholder('Search people, messages').waitFor();
    await page.evaluate(() => talvero.setLocale('vi'));
    await page.reload();
  });

  await t.test('erase everything, after two questions', async () => {
    const ask = () => settings.getByText('Xoá toàn bộ dữ liệu').click();
    const old = await page.evaluate(() => talvero.getMe());
    await openSettings(page);
    await ask();
    await button(question(page), 'Huỷ').click();
    await ask();
    await button(question(page), 'Xoá toàn bộ dữ liệu').click();
    await question(page).getByText('Bạn chắc chắn chứ?').waitFor();
    await button(question(page), 'Huỷ').click();
    await settings.waitFor();
    await ask();
    await button(question(page), 'Xoá toàn bộ dữ liệu').click();
    const asked = page.evaluate(
      () =>
        new Promise<void>(done => {
          const { factoryReset } = talvero;
          talvero.factoryReset = () => {
            setTimeout(done);
            return factoryReset();
          };
        }),
    );
    await button(question(page), 'Xoá toàn bộ dữ liệu').click();
    await asked;
    await page.goto('about:blank'); // its back end is gone
    await endSuccessor(desk);
    const identity = JSON.parse(readFileSync(join(dataOf(home), 'identity.json'), 'utf8'));
    assert.notEqual(identity.deviceId, old.deviceId);
    assert.notEqual(identity.name, 'Lê Minh Châu');
  });
});

/** The program has started itself again, which the desk doesn't know. Waits until it is up, and quits it. */
async function endSuccessor({ home, log }: Desk) {
  const soon = () => new Promise(next => setTimeout(next, 20));
  while (log().split('#token=').length < 3) await soon();
  const isOurs = (pid: string) => {
    try {
      const program = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      return (
        program.includes('main/index.js') &&
        readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home}\0`)
      );
    } catch {
      return false; // another user's, or gone
    }
  };
  for (const pid of readdirSync('/proc').filter(name => /^\d+$/.test(name) && isOurs(name))) {
    process.kill(Number(pid), 'SIGTERM');
    while (isOurs(pid)) await soon();
  }
}

test('a colleague with a new key is heard again once the old key is forgotten', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const computers = await openTwoComputers(t);
  const [an, binh] = await Promise.all([
    openDesk(t, { name: 'An', computer: computers[0] }),
    openBackEnd(t, 'Bình', computers[1]),
  ]);
  const { deviceId: anId } = await peerNamed(binh, 'An');
  await chat(an.page, 'Bình').click();
  await binh.quit();
  const file = join(dataOf(binh.home), 'identity.json');
  const { tlsKey, tlsCert, ...identity } = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify(identity));
  await binh.start();
  await peerNamed(binh, 'An');
  await binh.talvero.send(anId, 'Máy mới cài lại');
  const warning = an.page.locator('#chatHead').getByText('mã thiết bị khác');
  await warning.waitFor();
  await an.page.reload();
  await chat(an.page, 'Bình').click();
  await warning.waitFor();

  await binh.quit(); // else the new key may be remembered as soon as the old one is forgotten
  const settings = await openSettings(an.page);
  await button(settings, 'Thiết bị đã ghi nhớ 1').click();
  const forget = button(an.page, 'Quên: Bình');
  await forget.click();
  await button(question(an.page), 'Huỷ').click();
  await forget.press('Enter');
  await button(question(an.page), 'Quên').click();
  await an.page.getByRole('dialog').getByText('Chưa ghi nhớ thiết bị nào').waitFor();
  await an.page.keyboard.press('Escape');
  await settings.getByText('Chưa ghi nhớ thiết bị nào').waitFor();
  await an.page.keyboard.press('Escape');
  await warning.waitFor({ state: 'detached' });
  await binh.start();
  await write(an.page, 'Đã rõ');
  await eventually(async () => assert.equal((await binh.talvero.searchMessages('Đã rõ')).length, 1));
});
