import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AiServerCall, openAiServer } from './kit/ai-server.ts';
import { button, chat, row, write } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('the assistant', { skip: withoutBrowser || withoutNetwork }, async t => {
  const computer = await (await openNetwork(t)).addComputer();
  let isSlow = false;
  const work = JSON.stringify({ type: 'event', title: 'Họp phòng', at: '2027-01-04T09:00', assignee: null });
  let isReady = Promise.resolve();
  const answer = async ({ body }: AiServerCall) => {
    if (isSlow) return new Promise<string>(() => {});
    await isReady;
    return body.response_format ? work : '**AnPhu-T7** [1]. Đừng cho khách.';
  };
  const server = await openAiServer(t, answer, computer);
  const { page } = await openDesk(t, { name: 'Châu', computer });
  const next = page.locator('#timelineEnd');
  const chats = page.locator('#chatList [data-chat]');

  await t.test('is turned on where it is first met', async () => {
    await page.evaluate(async () => {
      const { groupId } = await talvero.createGroup('Kỹ thuật', []);
      await talvero.send(groupId, 'Wifi tầng 7: AnPhu-T7');
      const { id } = await talvero.createNote('Riêng');
      await talvero.send(`note:${id}`, 'Wifi tầng 7, mật khẩu két sắt 4711');
    });
    await page.reload();
    await chat(page, 'Kỹ thuật').waitFor();
    await page.click('#railAssistant');
    await write(page, 'Wifi tầng 7 tên gì?');
    await button(next, 'Bật Trợ lý AI').click();
    const settings = page.getByRole('dialog', { name: 'Cài đặt Trợ lý AI' });
    await settings.getByRole('button', { name: 'Nội bộ' }).click();
    await settings.getByLabel('Địa chỉ máy chủ').fill(server.url);
    await button(settings, 'Thử kết nối').click();
    await settings.getByText('Kết nối thành công').waitFor();
    await button(settings, 'Đóng').click();
  });

  await t.test('answers from what the user knows, and leads there', async () => {
    await page.press('#msgInput', 'Enter'); // the question was kept
    const source = row(page, 'Đừng cho khách').locator('[data-source="0"]');
    await source.click();
    await row(page, 'Wifi tầng 7').waitFor();
    assert.doesNotMatch(JSON.stringify(server.calls), /4711/); // what is private stays here
    await page.click('#railAssistant');
    await row(page, 'Đừng cho khách').getByRole('button', { name: 'Tạo việc' }).click();
    await eventually(async () => assert.equal(await page.inputValue('[name="title"]'), 'AnPhu-T7.'));
    await page.press('[name="title"]', 'Enter');
    await page.locator('#railTasks .badge').waitFor();

    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await row(page, 'Đừng cho khách').locator('.bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Sao chép' }).click();
    await page.getByText('Đã sao chép').waitFor();
    assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'AnPhu-T7. Đừng cho khách.');
  });

  await t.test('can be stopped, and asked again', async () => {
    isSlow = true;
    await write(page, 'Còn tầng 8?');
    await button(next, 'Dừng').click();
    await next.getByText('Đã dừng').waitFor();
    isSlow = false;
    await button(next, 'Thử lại').click();
    await eventually(async () => {
      assert.equal(await row(page, 'Đừng cho khách').count(), 2);
      assert.equal(await row(page, 'Còn tầng 8?').count(), 1);
      assert.equal(await next.innerText(), '');
    });
  });

  await t.test('is still waited for by a page that has begun anew', async () => {
    isSlow = true;
    await write(page, 'Tầng 9 thì sao?');
    await eventually(() => assert.match(JSON.stringify(server.chats().at(-1)), /Tầng 9/));
    await page.reload();
    await page.click('#railAssistant');
    await button(next, 'Dừng').click();
    await next.getByText('Đã dừng').waitFor();
    await page.reload();
    await page.click('#railAssistant');
    await next.getByText('chưa được trả lời').waitFor();
    isSlow = false;
    await button(next, 'Thử lại').click();
    await eventually(async () => assert.equal(await row(page, 'Đừng cho khách').count(), 3));
  });

  await t.test('gets no question of which it could read only a part', async () => {
    const letter = `${'Kính gửi quý công ty. '.repeat(200)}Dịch thư này giúp tôi`;
    const calls = server.chats().length;
    await write(page, letter);
    await page.getByText('4.421 ký tự, mà AI chỉ đọc được 4.000').waitFor();
    assert.equal(await page.inputValue('#msgInput'), letter);
    assert.equal(server.chats().length, calls);
    await page.fill('#msgInput', '');
  });

  await t.test('has several chats, each with a name', async () => {
    await page.reload();
    await page.click('#railAssistant');
    await chats.filter({ hasText: 'Đừng cho khách' }).waitFor();
    await button(page, 'Cuộc trò chuyện mới').click();
    await button(next, 'Tóm tắt tin nhắn hôm nay').waitFor();
    const old = chats.filter({ hasText: 'Wifi tầng 7' });
    await old.click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Đổi tên' }).click();
    await page.fill('#modalInput', 'Mạng');
    await page.keyboard.press('Enter');
    await chats.filter({ hasText: 'Mạng' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Xoá' }).click();
    const question = page.locator('#modalOverlay', { hasText: '1 việc đang mở' });
    await question.getByRole('button', { name: 'Xoá' }).click();
    await eventually(async () => assert.equal(await chats.count(), 1));
    await page.locator('#railTasks .badge').waitFor({ state: 'detached' });
  });

  await t.test('reads and writes with the user', async () => {
    await page.click('#railChat');
    await chat(page, 'Kỹ thuật').click();
    await row(page, 'AnPhu-T7').locator('.bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Dịch sang' }).click();
    await row(page, 'AnPhu-T7').getByText('Đừng cho khách').waitFor();
    await page.fill('#msgInput', 'Mai 9h họp phòng nhé');
    await page.keyboard.press('Control+Enter');
    await row(page, 'Mai 9h').getByRole('button', { name: 'Tạo', exact: true }).click();
    await eventually(async () =>
      assert.equal(await page.inputValue('[name="at"]'), 'Thứ Hai, 04/01/2027 09:00'),
    );
    await button(page, 'Huỷ').click();
    await page.locator('#msgInput:focus').fill('dung cho khach');
    await page.click('#composeAiBtn');
    await page.getByRole('menuitem', { name: 'Sửa chính tả' }).click();
    await eventually(async () => assert.match(await page.inputValue('#msgInput'), /^\*\*AnPhu/));

    let release = () => {};
    isReady = new Promise(ready => {
      release = ready;
    });
    await page.click('#composeAiBtn');
    await page.getByRole('menuitem', { name: 'trang trọng' }).click();
    await page.click('#railAssistant');
    release();
    await page.getByText('tin AI viết cho “Kỹ thuật” không được đưa vào').waitFor();
  });
});
