import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../../test/kit/browser.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { compose, interrupt, type OpenViewer, openViewer, saved } from '../../../../test/kit/viewer.ts';

const skip = { skip: withoutBrowser };
const CSV = 'Tên,Ghi chú\n"An","hai\ndòng"\nBình,"x"\n';

async function edit({ put, show, page }: OpenViewer, name: string, content: string) {
  await put(name, content);
  await show(name);
  await page.evaluate(() => handle.setEditing(true));
}

test('a table is edited by keyboard, and only its edited cells change', skip, async t => {
  const viewer = await openViewer(t);
  const { page, read } = viewer;
  await edit(viewer, 'a.csv', CSV);
  const value = page.locator('.fv-fval');
  await page.locator('.fv-gc').getByText('Bình').click();
  assert.equal(await value.textContent(), 'Bình');

  // Looking at a value with two lines leaves it alone.
  for (const key of ['ArrowUp', 'ArrowRight', 'F2', 'Enter']) await page.keyboard.press(key);
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // An input method writes into the chosen cell from its first letter on.
  await page.keyboard.press('ArrowLeft');
  await compose(viewer, 'd', 'đ', 'đư', 'được');
  for (const key of ['Enter', 'ArrowUp']) await page.keyboard.press(key);
  await page.keyboard.press('Control+s');
  await saved(page);
  assert.equal(await read('a.csv'), 'Tên,Ghi chú\n"An","hai\ndòng"\nđược,"x"\n');

  // A save in the middle of a word takes what is there, and typing goes on.
  await page.keyboard.type('bảng');
  await page.keyboard.press('Control+s');
  await saved(page);
  await interrupt(page);
  await page.keyboard.type(' tính');
  assert.equal(await value.textContent(), 'bảng tính');
  await page.keyboard.press('Alt+Enter');
  await page.keyboard.type('mới');
  assert.equal(await value.textContent(), 'bảng tính\nmới');
  await page.keyboard.press('ArrowDown');
  assert.equal(await value.textContent(), '');
  await page.keyboard.press('ArrowUp');
  for (const open of [
    () => page.keyboard.press('F2'),
    () => page.locator('.fv-sel', { hasText: 'bảng' }).dblclick(),
  ]) {
    await open();
    await page.keyboard.press('Backspace');
    assert.equal(await value.textContent(), 'bảng tính\nmớ', 'only the last letter goes');
    await page.keyboard.press('Escape');
  }
  await page.keyboard.press('Enter');
  await page.keyboard.type('được');
  for (const key of ['Enter', 'ArrowUp', 'Control+s']) await page.keyboard.press(key);
  await saved(page);

  // Cells that were copied in a spreadsheet program bring no line end with them.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'được\t"x"\r\n');
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
  });
  assert.equal(await value.textContent(), 'được');
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // The Tab key moves between cells; this one leads out, and back.
  const focused = () => page.evaluate(() => document.activeElement!.textContent!.trim());
  await page.keyboard.press('F6');
  assert.equal(await focused(), 'Spreadsheets');
  await page.keyboard.press('F6');
  await page.keyboard.type('bỏ');
  await page.keyboard.press('Escape');
  assert.equal(await value.textContent(), 'được');
  for (const key of ['Delete', 'Control+z']) await page.keyboard.press(key);
  assert.equal(await value.textContent(), 'được');
  // A cell that was saved halfway goes back to that, and then to what it held before.
  await page.keyboard.type('sai');
  await page.keyboard.press('Control+s');
  await saved(page);
  await page.keyboard.type(' hơn');
  for (const before of ['sai', 'được']) {
    await page.keyboard.press('Control+z');
    assert.equal(await value.textContent(), before);
  }
  await value.click();
  await page.keyboard.type(' ra');
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowUp');
  assert.equal(await value.textContent(), 'được ra', 'the bar leads into the cell');
  await page.keyboard.press('Delete');
  await page.keyboard.press('Control+End');
  await page.keyboard.type('cuối');
  await page.keyboard.press('Tab');
  await page.getByRole('button', { name: 'Text' }).click();
  assert.equal(await page.locator('.fv-text').inputValue(), 'Tên,Ghi chú\n"An","hai\ndòng"\n,"x"\n,,cuối\n');
  await page.getByRole('button', { name: 'Spreadsheets' }).click();
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
});

test('whoever types a formula into a text hears that it stays one', skip, async t => {
  const viewer = await openViewer(t);
  const { page } = viewer;
  await edit(viewer, 'tiền.csv', 'Tiền\n5\n7\n');
  await page.locator('.fv-gc').getByText('7').click();
  await page.keyboard.press('ArrowDown');
  const told = page.getByText("doesn't calculate formulas");
  for (const [text, times] of [
    ['="007"', 0],
    ['=SUM(A2:A3)', 1],
    ['=A2*2', 1],
  ] as const) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    assert.equal(await told.count(), times, text);
  }
});

test('what is cut from a table stays until it is pasted', skip, async t => {
  const viewer = await openViewer(t);
  const { page } = viewer;
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await edit(viewer, 'a.csv', 'a,"b\nb"\nc,d\n');
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const holds = (text: string) =>
    eventually(async () =>
      assert.equal((await page.locator('.fv-gc:not(:empty)').allInnerTexts()).join(' '), text),
    );
  await page.locator('.fv-gc').getByText('d').click();
  await press('ArrowUp', 'Control+x');
  await page.locator('.fv-cut').waitFor();
  assert.equal(await page.evaluate(() => handle.isDirty()), false);
  await press('ArrowDown', 'Control+v');
  await holds('a c b ↵ b');
  await press('Control+z');
  await holds('a b ↵ b c d');
  await press('Control+x', 'Escape', 'ArrowLeft', 'Control+v', 'Enter');
  await holds('a b ↵ b d d');
});

test('several cells of a table are copied, cut and emptied together', skip, async t => {
  const viewer = await openViewer(t);
  const { page, put, show } = viewer;
  await put('a.csv', 'Ngày;Số tiền\n05/01;1.250.000\n08/01;350.000\n');
  await show('a.csv');
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.evaluate(() =>
    addEventListener('copy', ({ clipboardData }) =>
      Object.assign(globalThis, { copied: clipboardData!.getData('text/plain') }),
    ),
  );
  const copied = () => page.evaluate(() => (globalThis as any).copied);
  const head = (r: number) => page.locator(`.fv-gh[data-r="${r}"]`);
  await head(1).click();
  await press('Shift+ArrowDown', 'Control+c');
  assert.equal(await copied(), '05/01\t1.250.000\r\n08/01\t350.000\r\n');
  await page.locator('.fv-gc').getByText('350.000').hover();
  await page.mouse.down();
  await page.locator('.fv-gc').getByText('Ngày').hover();
  await page.mouse.up();
  await press('Control+c');
  assert.equal(await copied(), 'Ngày\tSố tiền\r\n05/01\t1.250.000\r\n08/01\t350.000\r\n');

  await page.evaluate(() => handle.setEditing(true));
  const holds = (text: string) =>
    eventually(async () =>
      assert.equal((await page.locator('.fv-gc:not(:empty)').allInnerTexts()).join(' '), text),
    );
  await head(0).click();
  await head(1).click({ modifiers: ['Shift'] });
  await press('Control+x', 'ArrowDown', 'ArrowDown', 'Control+v');
  await holds('Ngày Số tiền 05/01 1.250.000');
  await press('Control+z', 'Control+a', 'Delete');
  await holds('');
  await press('Control+z');
  await holds('Ngày Số tiền 05/01 1.250.000 08/01 350.000');

  // Whoever has marked the cells to be filled stays in them.
  await press('Control+Home', 'Shift+ArrowRight', 'Shift+ArrowDown');
  for (const text of 'abcde') await press(text, 'Tab');
  await holds('e b c d 08/01 350.000');
  await press('g', 'Control+Enter');
  await holds('g g g g 08/01 350.000');
});

test("a long text takes every key as the browser's own field does", skip, async t => {
  const viewer = await openViewer(t);
  const { page, read } = viewer;
  const filler = `cũ\r${'Một dòng bình thường của một văn bản dài.\n'.repeat(6000)}`;
  await edit(viewer, 'a.txt', `một\nhai\n\nba\n${filler}hết\n`);
  const field = page.locator('div.fv-text');
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const save = async () => {
    await press('Control+s');
    await saved(page);
    return read('a.txt');
  };
  // A file that is dropped here is none of the text.
  await field.locator('.cm-content').evaluate(content => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['tệp'], 'b.txt'));
    content.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  });
  // Keys that come before the page is drawn again select no more than they should.
  await press('Control+End', 'Shift+ArrowUp', 'Delete');
  await page.waitForFunction(() => told.some(([what, isDirty]) => what === 'dirty' && isDirty));
  assert.equal(await save(), `một\nhai\n\nba\n${filler}`);
  await press('Control+z', 'Control+Home', 'End');
  await page.keyboard.type('!');
  await press('Enter', 'ArrowDown', 'End', 'Delete', 'Delete');
  await compose(viewer, 'd', 'đ', 'đà');
  await press('Shift+End', 'Control+x', 'Control+x', 'Control+End', 'Backspace');
  await page.keyboard.type(' rồi');
  assert.equal(await field.evaluate(element => element.scrollTop > 1000), true, 'the caret is in view');
  const text = await save();
  assert.equal(text.slice(0, 20), 'một!\n\nhaiđà\ncũ\rMột d');
  assert.equal(text.slice(-12), 'dài.\nhết rồi');

  // All of it can be taken back, and done again.
  for (let i = 0; i < 20; i++) await press('Control+z');
  assert.equal(await save(), `một\nhai\n\nba\n${filler}hết\n`);
  for (let i = 0; i < 20; i++) await press('Control+y');
  assert.equal(await save(), text);

  await press('Control+a');
  await compose(viewer, 'h', 'hê', 'hết');
  assert.equal(await save(), 'hết');
});

test('three clicks choose a line, which keeps its end', skip, async t => {
  const viewer = await openViewer(t);
  const { page, read } = viewer;
  for (const [name, end, clickCount] of [
    ['a.txt', '\n', 4],
    ['cũ.txt', '\r', 3],
  ] as const) {
    await edit(viewer, name, ['một', 'hai', 'ba'].join(end));
    await page.getByRole('textbox', { name }).click({ position: { x: 30, y: 10 }, clickCount });
    await page.keyboard.type('bốn');
    await page.keyboard.press('Control+s');
    await saved(page);
    assert.equal(await read(name), ['bốn', 'hai', 'ba'].join(end));
  }
});

test('a text of an old program keeps its own line ends', skip, async t => {
  const viewer = await openViewer(t);
  const { page, read } = viewer;
  await edit(viewer, 'a.txt', '  một\rhai\r');
  for (const key of ['End', 'Enter', 'x']) await page.keyboard.press(key);
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'ba\r\nbốn');
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
  });
  await page.keyboard.press('Control+s');
  await saved(page);
  assert.equal(await read('a.txt'), '  một\rxba\rbốn\rhai\r');
});

test('writing begins in what is seen, and Ctrl+End leads to the very end', skip, async t => {
  const viewer = await openViewer(t);
  const { page } = viewer;
  const line = `${'Một dòng dài của biên bản. '.repeat(8)}\n`;
  for (const lines of [200, 3000]) {
    await viewer.put('a.txt', `${line.repeat(lines)}hết`);
    await viewer.show('a.txt');
    const field = page.locator('.fv-text');
    const text = async () => {
      await page.keyboard.press('Control+s');
      await saved(page);
      return viewer.read('a.txt');
    };
    await field.evaluate(field => field.scrollTo({ top: 1500, behavior: 'instant' }));
    await page.evaluate(() => handle.setEditing(true));
    await page.keyboard.type('X');
    assert.ok(Math.abs((await field.evaluate(field => field.scrollTop)) - 1500) < 5);
    const written = await text();
    const at = written.indexOf('X');
    assert.ok(at > 5000 && at < 20_000, `${at}`);
    assert.match(written.slice(at - 1, at), /\s/, 'between two words');
    await page.keyboard.press('Control+End');
    await page.keyboard.type('Y');
    assert.equal((await text()).slice(-4), 'hếtY');
  }
});

test("a text that isn't UTF-8 is readable, but can't be changed", skip, async t => {
  const { page, put, show } = await openViewer(t);
  await put('bảng cũ.csv', Buffer.from('Relatório;situação\n', 'latin1'));
  await show('bảng cũ.csv');
  await page.getByText('not UTF-8').waitFor();
  await page.locator('.fv-gc').getByText('situação').waitFor();
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-gc').first().click();
  await page.keyboard.type('x');
  assert.equal(await page.evaluate(() => handle.isDirty()), false);
});

test('Markdown is shown as it is meant until it is edited', skip, async t => {
  const { page, put, show } = await openViewer(t);
  await put('Ghi chú.md', '# Việc cần làm\n\n- [x] *xong* <b>\n');
  await show('Ghi chú.md');
  await page.getByRole('heading', { name: 'Việc cần làm' }).waitFor();
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-text').fill('## Mới');
  await page.getByRole('button', { name: 'Preview' }).click();
  await page.getByRole('heading', { name: 'Mới' }).waitFor();

  // Where nothing can be written, nothing offers to edit.
  await page.evaluate(() => Object.assign(api, { writeText: undefined }));
  await show('Ghi chú.md');
  await page.getByRole('button', { name: 'Text' }).waitFor();
  assert.equal(await page.getByRole('button', { name: 'Edit' }).count(), 0);
});
