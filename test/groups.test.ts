import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { button, chat, choose, openDesks, openHeaderMenu, pick, picture, row, write } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';

const member = (page: Page, name: string) => page.locator('#rpMembers .member', { hasText: name });

async function manage(page: Page, name: string, entry: string) {
  await member(page, name).hover();
  await button(member(page, name), 'Tuỳ chọn khác').click();
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

test('a group of colleagues', { skip: withoutBrowser || withoutNetwork }, async t => {
  const desks = await openDesks(t, 'An', 'Bình', 'Chi');
  const [an, binh, chi] = desks.map(desk => desk.page) as [Page, Page, Page];

  await t.test('is made, named and pictured', async () => {
    await button(an, 'Trò chuyện mới').click();
    await an.getByRole('menuitem', { name: 'Nhóm mới' }).click();
    await button(an, 'Tạo nhóm').click();
    await an.fill('#groupName', 'Khai trương');
    await button(an, 'Tạo nhóm').click(); // nobody is chosen yet
    await an.getByRole('checkbox', { name: 'Bình' }).check();
    await button(an, 'Tạo nhóm').click();
    await write(an, 'Chào cả nhóm');
    await chat(binh, 'Khai trương').click();

    await openHeaderMenu(an, 'Đổi tên và ảnh nhóm');
    await pick(an, button(an, 'Đổi ảnh nhóm'), picture(join(desks[0]!.home, 'logo.png'), 'red'));
    await an.locator('#groupAvatar img').waitFor();
    await an.fill('#groupName', 'Khai trương tầng 7');
    await button(an, 'Lưu').click();
    await chat(binh, 'Khai trương tầng 7').locator('img').waitFor();
    await row(an, 'Chào cả nhóm').getByRole('button', { name: 'Mọi người đã nhận lúc' }).click();
    await an.locator('.seen-list', { hasText: 'ĐÃ NHẬN (1)' }).waitFor();
  });

  await t.test('takes in people, appoints them and lets them go', async () => {
    await openHeaderMenu(an, 'Thêm thành viên');
    await an.getByRole('checkbox', { name: 'Chi' }).check();
    await button(an, 'Thêm thành viên').click();
    await an.click('#panelToggle');
    await manage(an, 'Bình', 'Đặt làm quản trị viên');
    await member(an, 'Bình').getByRole('img', { name: 'Quản trị viên' }).waitFor();

    await binh.click('#panelToggle');
    await choose(an, row(an, 'Chào cả nhóm'), 'Ghim');
    await binh.locator('#rpPins', { hasText: 'Chào cả nhóm' }).waitFor();
    await manage(binh, 'Chi', 'Xoá khỏi nhóm');
    await member(binh, 'Chi').waitFor({ state: 'detached' });
    await binh.locator('#rpMembers :focus').waitFor(); // the keyboard goes on among the others
    await chat(chi, 'Khai trương').click();
    await chi.getByText('bạn đã bị xoá khỏi nhóm').waitFor();
    await member(an, 'Chi').waitFor({ state: 'detached' });
  });

  await t.test('writes its notebook one after the other', async () => {
    await an.click('#rpNoteRow');
    await an.fill('#noteText', 'Wifi: AnPhu-T7\nMật khẩu ở quầy lễ tân');
    await binh.locator('#rpNotes', { hasText: 'An đang viết' }).click();
    await binh.locator('#noteText:read-only').waitFor();
    await binh.keyboard.press('Escape');
    await button(an, 'Lưu').click();
    await binh.locator('#rpNotes', { hasText: 'Wifi: AnPhu-T7' }).waitFor();
    await binh.locator('#rpNotes', { hasText: 'vừa cập nhật' }).click();
    await eventually(async () => assert.match(await binh.inputValue('#noteText'), /lễ tân$/));
    await button(binh, 'Huỷ').click();
  });

  await t.test('is left, stays as it was, and opens again', async () => {
    await button(binh, 'Rời nhóm').click();
    await button(binh.locator('#modalOverlay'), 'Rời nhóm').click();
    await binh.locator('#chStatus', { hasText: 'bạn đã rời nhóm' }).waitFor();
    await member(an, 'Bình').waitFor({ state: 'detached' });
    await row(binh, 'Chào cả nhóm').waitFor();

    await button(an, 'Xoá lịch sử trên máy này').click();
    await button(an, 'Xoá lịch sử').click();
    await row(an, 'Chào cả nhóm').waitFor({ state: 'detached' });

    await write(an, 'Bình đâu rồi?');
    await openHeaderMenu(an, 'Thêm thành viên');
    await an.getByRole('checkbox', { name: 'Bình' }).check();
    await button(an, 'Thêm thành viên').click();
    await row(binh, 'Bình đâu rồi?').waitFor();
    await write(binh, 'Mình đây');
    await row(an, 'Mình đây').waitFor();
  });
});
