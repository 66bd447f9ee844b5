import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { button, chat, choose, openDesks, openHeaderMenu, pick, picture, row, write } from './kit/desks.ts';
import { dragFile, dropFile } from './kit/drop.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('two colleagues', { skip: withoutBrowser || withoutNetwork }, async t => {
  const desks = await openDesks(t, 'An', 'Bình');
  const [an, binh] = desks.map(desk => desk.page) as [Page, Page];
  await chat(an, 'Bình').click();
  await chat(binh, 'An').click();

  await t.test('answer, correct and take back what they wrote', async () => {
    await write(an, 'Họp lúc 3 giờ <b>nhé</b>');
    await choose(binh, row(binh, 'Họp lúc 3 giờ <b>nhé</b>'), 'Trả lời');
    await write(binh, 'Dạ được anh');
    await row(an, 'Dạ được anh').locator('.msg-quote', { hasText: 'Họp lúc 3 giờ' }).waitFor();

    // What was being written stays, when an older message is corrected in between.
    await an.fill('#msgInput', 'Nhớ mang');
    await choose(an, row(an, 'Họp lúc 3 giờ'), 'Sửa');
    await write(an, 'Họp lúc 4 giờ');
    await eventually(async () => assert.equal(await an.inputValue('#msgInput'), 'Nhớ mang'));
    await row(binh, 'Họp lúc 4 giờ').getByText('đã sửa').waitFor();

    await choose(an, row(an, 'Dạ được anh'), 'Thả cảm xúc');
    await an.click('[data-emoji="👍"]');
    await button(row(binh, 'Dạ được anh'), '👍 1').waitFor();
    await button(row(an, 'Dạ được anh'), '👍 1').click();
    await button(row(binh, 'Dạ được anh'), '👍 1').waitFor({ state: 'detached' });

    await choose(binh, row(binh, 'Dạ được anh'), 'Thu hồi');
    await row(an, 'Tin nhắn đã được thu hồi').waitFor();
  });

  await t.test('send files, pictures and their voice', async () => {
    const home = desks[0]!.home;
    const photos = ['Đỏ.png', 'Xanh #1%.png'].map((name, i) => picture(join(home, name), i ? 'blue' : 'red'));
    await pick(an, an.locator('#attachBtn'), photos);
    // The album comes by itself, and opens at the picture that was clicked.
    await binh.locator('[data-album] [data-msg] img').nth(1).click();
    await binh.getByText('2/2').waitFor();
    await binh.press('#lightbox', 'ArrowRight');
    await binh.getByText('1/2').waitFor();
    await binh.waitForFunction(() => document.querySelector<HTMLImageElement>('#lightbox img')?.naturalWidth);
    await choose(binh, binh.locator('#lightbox img'), 'Trả lời');
    await binh.press('#msgInput:focus', 'Escape');

    // One of them was the wrong one, and the other is left alone.
    await choose(an, an.locator('.album-tile').first(), 'Thu hồi (1 trong 2 ảnh)');
    await an.getByText('tệp vẫn còn trên máy của: Bình').waitFor();
    await button(an, 'Đã hiểu').click();
    for (const page of [an, binh]) {
      await row(page, 'Tin nhắn đã được thu hồi').last().waitFor();
      await page.locator('.bubble > .photo').waitFor();
    }

    await pick(an, an.locator('#attachBtn'), 'test/files/two-lines.webp');
    await choose(binh, binh.locator('.bubble > .photo > .photo-open').nth(1), 'Lấy chữ trong ảnh');
    // Seconds of computing, of which a busy machine makes minutes.
    await binh.getByText('Thành phần: chị Nguyễn Thị Hồng').waitFor({ timeout: 300_000 });

    const report = join(home, 'Báo cáo.txt');
    writeFileSync(report, 'x');
    await dragFile(an, report, 'dragEnter');
    await an.getByText('Thả tệp để gửi').waitFor();
    await dropFile(an, report);
    await binh.locator('.file-card', { hasText: 'Báo cáo.txt' }).click();
    await binh.locator('.file-card', { hasText: 'đã tải về' }).waitFor();

    await an.fill('#msgInput', '');
    await button(an, 'Ghi tin nhắn thoại').click();
    await an.locator('#voiceRecTime', { hasText: /\d:(?!00)\d\d/ }).waitFor();
    await an.keyboard.press('Enter');
    await binh.locator('[data-voice-msg]').click();
    await binh.locator('.voice-track > :not([style="width: 0%"])').waitFor({ state: 'attached' });
  });

  await t.test('share tasks, polls and events', async () => {
    await button(an, 'Giao việc').click();
    await an.fill('[name=title]', 'Chốt danh sách');
    await an.getByRole('dialog').getByRole('button', { name: 'Giao việc' }).click();
    await button(row(binh, 'Chốt danh sách'), 'Nhận việc').click();
    await row(an, 'Chốt danh sách').getByText('đang làm').waitFor();
    await button(an, 'Giao việc').click();
    await an.fill('[name=title]', 'Đặt phòng');
    await an.selectOption('[name=assignee]', { index: 0 }); // the own task, until a colleague takes it
    await an.keyboard.press('Enter');
    await button(row(binh, 'Đặt phòng'), 'Nhận việc').click();
    await row(an, 'Đặt phòng').getByText('Bình').waitFor(); // has it now
    await button(row(binh, 'Đặt phòng'), 'Đánh dấu xong').press('Enter');
    await row(binh, 'Đặt phòng').and(binh.locator(':focus')).waitFor(); // and the arrow keys go on from there

    await binh.click('#railTasks');
    await binh.fill('#taskTitle', 'Chốt danh sách khách');
    for (const step of ['Gọi nhà hàng', 'In thiệp']) {
      await binh.fill('#taskClText', step);
      await binh.press('#taskClText', 'Enter');
    }
    await binh.getByLabel('Gọi nhà hàng').click();
    await binh.locator('.task-row', { hasText: '1/2' }).getByRole('checkbox').click();
    await row(an, 'Chốt danh sách khách').getByText('đã xong').waitFor();
    await button(binh, 'Mở trò chuyện').click();
    await row(binh, 'Chốt danh sách khách').getByText('đã xong').waitFor();

    await openHeaderMenu(an, 'Tạo bình chọn');
    await an.fill('#pollQuestion', 'Ăn gì?');
    await an.fill('#pollOptions', 'Phở\n\n Cơm tấm \nPhở');
    await button(an, 'Tạo').click();
    await row(binh, 'Ăn gì?').getByRole('button', { name: 'Cơm tấm' }).click();
    await row(an, 'Ăn gì?').getByText('1 · 100%').waitFor();
    assert.equal(await row(an, 'Ăn gì?').getByRole('button', { name: 'Phở' }).count(), 1);

    await openHeaderMenu(an, 'Tạo sự kiện');
    await an.fill('[name=name]', 'Giao ban');
    await button(an, 'Ngày mai').click();
    await button(an, '09:00').click(); // the next full hour may be a few minutes away
    await an.press('[name=name]', 'Enter');
    // Who makes an event is reminded like those who come, whatever else they want to be reminded of there.
    const meeting = { text: 'In tài liệu', msgId: (await row(binh, 'Giao ban').getAttribute('data-id'))! };
    await binh.evaluate(meeting => talvero.addReminder({ ...meeting, at: Date.now() + 3_600_000 }), meeting);
    await button(row(binh, 'Giao ban'), 'Tham gia').click();
    await button(row(an, 'Giao ban'), 'Tham gia (1)').waitFor();
    for (const [page, texts] of [
      [an, ['Sắp diễn ra: …:00 Giao ban']],
      [binh, ['In tài liệu', 'Sắp diễn ra: …:00 Giao ban']],
    ] as const)
      await eventually(async () => {
        const reminders = await page.evaluate(() => talvero.listReminders());
        assert.deepEqual(
          reminders.map(({ text }) => text.replace(/\d\d(?=:00 )/, '…')),
          texts,
        );
      });

    await button(an, 'Lịch').click();
    await button(an, 'Danh sách').click();
    await an.locator('.cal-row', { hasText: 'Giao ban' }).click();
    await button(an, 'Không').click();
    await button(row(binh, 'Giao ban'), 'Không (1)').waitFor();
    await button(an, 'Tạo sự kiện').click();
    await an.fill('[name=name]', 'Khám răng');
    await an.press('[name=name]', 'Enter');
    const own = an.locator('.cal-event', { hasText: 'Khám răng' });
    await own.waitFor();
    assert.equal(await button(own, 'Tham gia').count(), 0, 'nobody else is asked');
    await an.locator('.cal-title', { hasText: 'Giao ban' }).click();
    await button(row(an, 'Giao ban'), 'Tham gia (1)').waitFor();
  });

  await t.test('find and forward what was said', async () => {
    await write(an, 'Mã thang máy là 7788');
    await an.fill('#searchInput', 'THANG MÁY');
    await an.locator('#msgResults button', { hasText: 'Mã thang máy' }).click();
    await an.fill('#searchInput', '');
    await button(an, 'Tìm trong cuộc trò chuyện').click();
    await an.keyboard.type('giờ');
    await an.locator('#msgSearchCount', { hasText: '1/1' }).waitFor();
    await an.keyboard.press('Escape');
    await an.locator('#messages .msg-row:focus', { hasText: 'giờ' }).waitFor();

    await choose(binh, row(binh, 'Mã thang máy'), 'Chuyển tiếp');
    await binh.getByRole('dialog').getByText('An').click();
    await binh.getByRole('dialog').getByRole('button', { name: 'Gửi' }).click();
    await row(an, 'Mã thang máy').getByText('Chuyển tiếp từ').waitFor();
  });

  await t.test('see who has read an announcement', async () => {
    await chat(an, 'Bảng tin').click();
    await write(an, 'Thứ Năm cắt điện');
    await button(an.getByRole('dialog'), 'Gửi').click();
    await button(an, 'Xem ai chưa đọc').click();
    await an.getByRole('dialog').getByText('Bình').waitFor();
    await an.getByRole('dialog').getByRole('button').click();
    await chat(binh, 'Bảng tin').click();
    await row(an, 'Thứ Năm cắt điện').getByText('1/1').waitFor();
  });
});
