import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBackEnd } from './kit/back-end.ts';
import { button, chat, pick, picture, write } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { openTwoComputers, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

test('notes of one colleague', { skip: withoutBrowser || withoutNetwork }, async t => {
  const computers = await openTwoComputers(t);
  const [{ page: an, home }, binh] = await Promise.all([
    openDesk(t, { name: 'An', computer: computers[0] }),
    openBackEnd(t, 'Bình', computers[1]),
  ]);
  const note = (name: string) => an.locator('#notesColumn [data-chat]', { hasText: name });
  const make = async (name: string, text: string) => {
    await button(an, 'Ghi chú mới').click();
    await an.keyboard.type(name);
    await an.keyboard.press('Enter');
    await an.fill('#msgInput', text);
    await an.press('#msgInput', 'Control+Enter');
  };

  await t.test('hold texts and files, and say how many', async () => {
    await chat(an, 'Bình').click();
    await button(an, 'Ghi chú').click();
    await an.getByText('Nhấn nút + để tạo ghi chú đầu tiên.').waitFor();
    await make('Chuyến đi', 'Vé tàu: https://duongsat.example/ve');
    await make('Dời văn phòng', 'Hỏi giấy phép treo biển');
    await pick(an, an.locator('#attachBtn'), picture(join(home, 'so-do.png'), 'blue'));
    await an.click('#panelToggle');
    await an.getByRole('tab', { name: 'Ảnh 1' }).click();
    await an.click('#rpTab [data-photo]');
    await an.locator('#lightbox img').waitFor();
    await an.keyboard.press('Escape');
  });

  await t.test('are found by what is in them', async () => {
    await an.fill('#searchInput', 'vé TÀU');
    await note('Chuyến đi').getByText('Vé tàu').click();
    await an.getByRole('tab', { name: 'Liên kết 1' }).waitFor();
    await an.locator('#notesColumn [data-chat]').nth(1).waitFor({ state: 'detached' });
    await an.fill('#searchInput', '');
  });

  await t.test('are renamed and deleted with the keyboard alone', async () => {
    await note('Chuyến đi').focus();
    await an.keyboard.press('Shift+F10');
    await an.keyboard.press('Enter');
    await an.keyboard.type('Đà Lạt');
    await an.keyboard.press('Enter');
    await an.locator('#chatHead', { hasText: 'Đà Lạt' }).waitFor();

    await note('Đà Lạt').focus();
    await an.keyboard.press('Shift+F10');
    await an.keyboard.press('End');
    await an.keyboard.press('Enter');
    await an.locator('#modalOverlay').waitFor();
    await an.keyboard.press('Tab'); // no question begins at the button that deletes
    await an.keyboard.press('Space');
    await note('Đà Lạt').waitFor({ state: 'detached' });
    await an.getByText('Chọn một ghi chú').waitFor();
  });

  await t.test('stay on their device', async () => {
    await an.reload();
    await chat(an, 'Bình').click();
    await write(an, 'Chào Bình');
    const { searchMessages } = binh.talvero;
    await eventually(async () => assert.equal((await searchMessages('Chào Bình')).length, 1));
    assert.deepEqual(await searchMessages('giấy phép'), []);
    await button(an, 'Ghi chú').click();
    await note('Dời văn phòng').getByText('Ảnh').waitFor();
  });
});
