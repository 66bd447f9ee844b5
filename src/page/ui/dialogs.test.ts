import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo, stopClock } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./dialogs.ts') & typeof import('./menu.ts') & typeof import('./html.ts');
declare const answers: Promise<unknown>;

test('dialogs and menus', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['ui/dialogs.ts', 'ui/menu.ts', 'ui/html.ts']);
  const focused = () =>
    page.evaluate(() => document.activeElement?.textContent || document.activeElement?.id);
  /** Asks on the page and leaves the answer there, to be read after it was given. */
  const ask = (what: 'askModal' | 'confirmModal', question: object) =>
    page.evaluate(
      ([what, question]) => {
        Object.assign(globalThis, { answers: ui[what]({ act: 'Đồng ý', ...question }) });
      },
      [what, question as { title: string }] as const,
    );
  const answer = () => page.evaluate(() => answers);

  await t.test('a prompt answers its trimmed text, or null', async () => {
    for (const [typed, key, wanted] of [
      ['  Kế toán ', 'Enter', 'Kế toán'],
      ['   ', 'Enter', null],
      ['Kế toán', 'Escape', null],
    ] as const) {
      await page.focus('#searchInput');
      await ask('askModal', { title: 'Tên nhóm', value: 'cũ' });
      await page.keyboard.type(typed); // takes the place of the old value
      await page.keyboard.press(key);
      assert.equal(await answer(), wanted);
      assert.equal(await focused(), 'searchInput', 'the focus goes back to where it was');
    }
  });

  await t.test('a confirmation is answered by its buttons alone', async () => {
    await ask('confirmModal', { title: 'Xoá?' });
    for (const key of ['Enter', 'Escape']) await page.keyboard.press(key);
    assert.equal(await focused(), 'Đồng ý');
    await page.keyboard.press('Space');
    assert.equal(await answer(), true);
    await ask('confirmModal', { title: 'Xoá?' });
    await page.click('text=Huỷ');
    assert.equal(await answer(), false);
    // A blank that was meant for something else destroys nothing.
    await ask('confirmModal', { title: 'Xoá?', destroys: true });
    await page.keyboard.press('Space');
    assert.equal(await answer(), false);
    await ask('confirmModal', { title: 'Xoá?' });
    await page.keyboard.type('hoa don');
    assert.equal(await page.locator('.dialog').count(), 1);
    await page.keyboard.press('Tab');
    await page.keyboard.press('Space');
    assert.equal(await answer(), false);
  });

  await t.test('a notice is closed by no text that was meant for another place', async () => {
    const tell = () =>
      page.evaluate(() => void ui.tellModal({ title: 'Đã thu hồi', desc: 'Còn ở máy Minh' }));
    for (const [place, text, left] of [
      ['#searchInput', '', 0],
      ['#searchInput', ' gui nham', 1],
      ['#newChatBtn', 'gui nham', 1],
    ] as const) {
      await page.focus(place);
      await tell();
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
      assert.equal(await page.locator('.dialog').count(), left, place + text);
      if (left) await page.click('.dialog button');
    }
    assert.equal(await page.inputValue('#searchInput'), ' gui nham');
    await page.fill('#searchInput', '');

    // Nor by the second press of the Enter that has led to it.
    await page.evaluate(() => {
      const run = () => void ui.tellModal({ title: 'Đã thu hồi' });
      ui.openMenu([{ text: 'Thu hồi', run }], { x: 99, y: 99 });
    });
    for (const key of ['ArrowDown', 'Enter', 'Enter']) await page.keyboard.press(key);
    await page.click('.dialog button');
  });

  await t.test('a double click answers one question, not also the next', async () => {
    await page.evaluate(() => {
      const asked = ['Một', 'Hai'].map(title => ui.confirmModal({ title, act: 'Đồng ý' }));
      Object.assign(globalThis, { answers: Promise.all(asked) });
    });
    await page.dblclick('text=Đồng ý', { delay: 50 });
    await page.click('.dialog:has-text("Hai") >> text=Huỷ');
    assert.deepEqual(await answer(), [true, false]);
  });

  await t.test('two questions at once are asked one after the other, and both answered', async () => {
    await page.evaluate(() => {
      const asked = [
        ui.askModal({ title: 'Một', act: 'Đồng ý' }),
        ui.confirmModal({ title: 'Hai', act: 'Đồng ý' }),
      ];
      Object.assign(globalThis, { answers: Promise.all(asked) });
    });
    assert.equal(await page.locator('.dialog').count(), 1);
    await page.fill('#modalInput', 'một');
    await page.click('text=Đồng ý');
    await page.click('.dialog:has-text("Hai") >> text=Đồng ý');
    assert.deepEqual(await answer(), ['một', true]);
  });

  await t.test('the focus stays inside, and the dialog below comes back', async () => {
    await page.evaluate(() => {
      const actions = [{ text: 'Bỏ' }, { text: 'Lưu', press: () => false }];
      ui.openDialog({ title: 'Dưới', actions });
      ui.openDialog({ title: 'Trên', actions: [{ text: 'Nữa' }, { text: 'Xong' }] });
    });
    const order = [];
    for (let i = 0; i < 3; i++) {
      order.push(await focused());
      await page.keyboard.press('Tab');
    }
    assert.deepEqual(order, ['Xong', 'Nữa', 'Xong']);
    assert.equal(await page.isVisible('text=Dưới'), false);
    await page.keyboard.press('Escape');
    assert.equal(await focused(), 'Lưu');
    await page.keyboard.press('Space');
    assert.equal(await page.isVisible('text=Dưới'), true, 'an action that answers false keeps it open');
    // A button that has done its work takes the focus along, but not the keys.
    await page.evaluate(() => document.activeElement!.remove());
    await page.keyboard.press('Escape');
    assert.equal(await page.locator('.veil').count(), 0);
  });

  const openForm = () =>
    page.evaluate(() => {
      Object.assign(globalThis, { answers: 0 });
      const press = () => Object.assign(globalThis, { answers: 'saved' }) && undefined;
      const check = '<input type="checkbox">';
      const body = new ui.Html(`<input><input><textarea></textarea>${check}${check}`);
      ui.openDialog({
        title: 'Việc',
        body,
        actions: [{ text: 'Huỷ' }, { text: 'Lưu', look: 'solid', press }],
      });
    });
  const dialogs = page.locator('.dialog');

  await t.test('Enter in a line is the main button, but not in a longer text', async () => {
    await openForm();
    await page.fill('.dialog textarea', 'Mô tả dài');
    await page.keyboard.press('Enter');
    assert.equal(await dialogs.count(), 1);
    await page.locator('.dialog input').first().press('Enter');
    assert.equal(await answer(), 'saved');
    assert.equal(await dialogs.count(), 0);
  });

  await t.test('Escape loses nothing that was entered without a question', async () => {
    const [first, cancel] = [
      page.locator('.dialog input').first(),
      page.getByRole('button', { name: 'Huỷ' }),
    ];
    await openForm();
    await page.locator('.dialog [type="checkbox"]').first().check();
    await page.keyboard.press('Escape');
    await dialogs.waitFor({ state: 'detached' });

    await openForm();
    for (const box of await page.locator('.dialog [type="checkbox"]').all()) await box.check();
    await page.keyboard.press('Escape');
    await page.click('text=Nhập tiếp');
    for (const box of await page.locator('.dialog [type="checkbox"]').all()) await box.uncheck();
    await first.fill('Gửi báo giá');
    for (const place of [first, cancel]) {
      await place.focus();
      await page.keyboard.press('Escape');
      await page.click('text=Nhập tiếp');
      assert.equal(await first.inputValue(), 'Gửi báo giá');
      assert.ok(await place.evaluate(element => element === document.activeElement));
    }
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Bỏ', exact: true }).click();
    await dialogs.waitFor({ state: 'detached' });
  });

  await t.test('a key on "Cancel" asks as Escape does, and a click means it', async () => {
    const [first, cancel] = [
      page.locator('.dialog input').first(),
      page.getByRole('button', { name: 'Huỷ' }),
    ];
    await openForm();
    await cancel.press('Enter');
    await dialogs.waitFor({ state: 'detached' }); // nothing was entered

    await openForm();
    await first.fill('Gửi báo giá');
    for (const key of ['Enter', 'Space']) {
      await cancel.press(key);
      await page.click('text=Nhập tiếp');
      assert.equal(await first.inputValue(), 'Gửi báo giá');
    }
    await cancel.click();
    assert.equal(await dialogs.count(), 0);
  });

  await t.test('a long name is cut where the dialog ends', async () => {
    const hidden = await page.evaluate(() => {
      const body = new ui.Html(`<div><p class="ellipsis">${'Phòng Kế toán '.repeat(20)}</p></div>`);
      const dialog = ui.openDialog({ title: 'Chuyển tiếp', body });
      const { scrollWidth, clientWidth } = dialog.body;
      dialog.close();
      return scrollWidth - clientWidth;
    });
    assert.equal(hidden, 0);
  });

  await t.test('a menu stays in the window and closes on any click', async () => {
    const open = (at: { x: number; y: number } | string) =>
      page.evaluate(at => {
        const run = () => Object.assign(globalThis, { answers: 'run' });
        const items = [
          { text: 'Thu hồi', danger: true, run },
          { text: 'Dịch', disabled: 'Bật AI trước', run },
          { text: 'Trả lời', run },
          false as const,
        ];
        ui.openMenu(items, typeof at === 'string' ? document.querySelector<HTMLElement>(at)! : at);
      }, at);
    for (const zoom of ['150%', '100%']) {
      await page.evaluate(zoom => document.documentElement.style.setProperty('zoom', zoom), zoom);
      await open({ x: 1279, y: 799 });
      const box = (await page.locator('.menu').boundingBox())!;
      assert.deepEqual([Math.round(box.x + box.width), Math.round(box.y + box.height)], [1272, 792], zoom);
    }
    assert.deepEqual(await page.locator('.menu-item').allInnerTexts(), ['Dịch', 'Trả lời', 'Thu hồi']);

    await page.click('text=Dịch', { force: true });
    assert.equal(await page.isVisible('.menu'), true, 'a dimmed item does nothing');
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('t');
    await page.keyboard.press('Enter');
    assert.equal(await answer(), 'run');
    assert.equal(await page.isVisible('.menu'), false);

    for (const close of [() => page.click('#titleStrip'), () => page.keyboard.press('Escape')]) {
      await open('#newChatBtn');
      await close();
      assert.equal(await page.isVisible('.menu'), false);
    }
    await open('#newChatBtn');
    await open('#newChatBtn');
    assert.equal(await page.isVisible('.menu'), false, 'its own button closes it too');

    // Somebody calls meanwhile.
    await page.focus('#newChatBtn');
    await open('#newChatBtn');
    await ask('confirmModal', { title: 'Nghe?' });
    assert.equal(await page.isVisible('.menu'), false);
    await page.click('text=Huỷ');
    assert.equal(await page.evaluate(() => document.activeElement?.id), 'newChatBtn');
  });

  await t.test('a question that comes by itself can be answered once nobody types any more', async () => {
    await stopClock(page);
    await page.evaluate(() => {
      const { element } = ui.openDialog({ title: 'Cuộc gọi đến', actions: [{ text: 'Nghe' }] });
      ui.pressableSoon(element.querySelectorAll('button'));
    });
    const answers = page.locator('.dialog button');
    for (const key of ['1', 'Tab', 'Enter']) {
      await page.clock.runFor(500);
      await page.keyboard.press(key);
    }
    assert.ok(await answers.isDisabled());
    // A press from before answers nothing when it ends, but whoever clicks on and on gets through.
    const { x, y } = (await answers.boundingBox())!;
    await page.mouse.move(x + 9, y + 9);
    await page.clock.runFor(500);
    await page.mouse.down();
    await page.clock.runFor(200);
    await page.mouse.up();
    assert.ok(await answers.isDisabled());
    await page.clock.runFor(100);
    await answers.click();
  });
});
