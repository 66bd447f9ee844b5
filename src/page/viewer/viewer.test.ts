import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PDFDocument } from '@napi-rs/canvas';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { docx, p } from '../../../test/kit/docx.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { openViewer, saved } from '../../../test/kit/viewer.ts';
import { workbook } from '../../../test/kit/workbook.ts';

const skip = { skip: withoutBrowser };

test('edits are written, and never over what others wrote without asking', skip, async t => {
  const { page, put, show, read } = await openViewer(t);
  const save = () => page.evaluate(() => handle.save());
  const text = page.locator('.fv-text');
  await put('Biên bản.txt', '\ufeffdòng một\r\ndòng hai\r\n');
  await show('Biên bản.txt');
  assert.equal(await save(), false); // nothing to save
  await page.evaluate(() => handle.setEditing(true));

  // What is typed during the write is still to be saved, and the host hears of it.
  await text.fill('đã sửa');
  await page.evaluate(() => {
    const { writeText } = api;
    api.writeText = async (...file) => {
      const field = document.querySelector<HTMLTextAreaElement>('.fv-text')!;
      field.value += ' thêm';
      api.writeText = writeText;
      return writeText!(...file);
    };
    told.length = 0;
  });
  const [one, two] = await page.evaluate(() => Promise.all([handle.save(), handle.save()]));
  assert.deepEqual([one, two], [true, true]);
  assert.equal(await read('Biên bản.txt'), 'đã sửa');
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
  assert.deepEqual((await page.evaluate(() => told)).at(-1), ['dirty', true]);

  // Another program writes: the question keeps the edits until it's answered.
  await page.evaluate(() => touch('Biên bản.txt', 'của người khác'));
  await text.press('Control+s');
  const question = page.getByRole('alertdialog');
  await question.getByText('Reloading discards your unsaved changes.').waitFor();
  // It waits where nobody may be looking: whoever presses "Send" now sees it.
  const rings = await question.evaluate(banner => {
    const count = () => banner.getAnimations().length;
    const before = count();
    void handle.save();
    return [before, count()];
  });
  assert.deepEqual(rings, [0, 1]);
  await question.getByRole('button', { name: 'Close' }).click();
  assert.equal(await read('Biên bản.txt'), 'của người khác');
  assert.equal(await text.inputValue(), 'đã sửa thêm');
  // Escape answers the question, once that has the focus.
  await text.press('Control+s');
  await question.waitFor();
  for (const key of ['Tab', 'Escape']) await page.keyboard.press(key);
  await question.waitFor({ state: 'detached' });
  // It takes no key from who types on, and nobody waits for the end of this save.
  await text.press('Control+s');
  await question.waitFor();
  await page.evaluate(() => handle.whenSaved());
  assert.equal(await page.locator('.fv-status').textContent(), 'Unsaved');
  await page.keyboard.type(' hai cốc');
  await page.keyboard.press('Enter');
  assert.equal(await text.inputValue(), 'đã sửa thêm hai cốc\n');
  assert.equal(await read('Biên bản.txt'), 'của người khác');
  for (const key of ['Tab', 'Space', 'x', 'Tab', 'Tab']) await page.keyboard.press(key);
  assert.equal(await page.locator(':focus').textContent(), 'Reload');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await saved(page);
  assert.equal(await read('Biên bản.txt'), 'đã sửa thêm hai cốc\n x');
  assert.equal(await text.evaluate(field => field === document.activeElement), true);

  await text.fill('bỏ');
  await page.evaluate(() => {
    touch('Biên bản.txt', 'mới nhất');
    void handle.checkChanged();
  });
  await question.waitFor();
  await question.evaluate(banner => Promise.all(banner.getAnimations().map(({ finished }) => finished)));
  // The same question waits already, and is pointed at; whoever types on answers nothing, however often they save.
  await text.press('Control+s');
  await eventually(async () => assert.equal(await question.evaluate(one => one.getAnimations().length), 1));
  for (const key of ['Space', 'Control+s', 'Enter', 'x']) await page.keyboard.press(key);
  assert.equal(await text.inputValue(), 'bỏ \nx');
  assert.equal(await read('Biên bản.txt'), 'mới nhất');
  await question.getByRole('button', { name: 'Reload' }).click();
  await page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>('.fv-text')?.value === 'mới nhất',
  );
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // The file was renamed: it's written anew after a yes, but not over one that came there meanwhile.
  await text.fill('viết tiếp');
  await page.evaluate(() => shelf.delete('Biên bản.txt'));
  await text.press('Control+s');
  await question.waitFor();
  await page.evaluate(() => shelf.set('Biên bản.txt', { data: new Uint8Array(), mtimeMs: 5 }));
  await question.getByRole('button', { name: 'Save here again' }).click();
  await question.getByRole('button', { name: 'Overwrite' }).click();
  await saved(page);
  assert.equal(await read('Biên bản.txt'), 'viết tiếp');

  // Its host may find out meanwhile where it lies now.
  await text.fill('ở chỗ mới');
  await page.evaluate(() => {
    shelf.set('Đã chuyển.txt', shelf.get('Biên bản.txt')!);
    shelf.delete('Biên bản.txt');
  });
  await text.press('Control+s');
  await question.waitFor();
  await page.evaluate(() => handle.moveTo({ name: 'Đã chuyển.txt', path: 'Đã chuyển.txt' } as any));
  await question.getByRole('button', { name: 'Save here again' }).click();
  await saved(page);
  assert.equal(await read('Đã chuyển.txt'), 'ở chỗ mới');
  assert.equal(await page.evaluate(() => shelf.has('Biên bản.txt')), false);

  // A failure leaves everything as it is.
  await text.fill('giữ lại');
  await page.evaluate(() => {
    api.writeText = async () => ({ ok: false, error: 'busy' });
  });
  assert.equal(await save(), false);
  await page.getByRole('alert').getByText('another app is using it').waitFor();
  assert.equal(await text.inputValue(), 'giữ lại');
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
});

test(
  "whoever saves after somebody else's change is led to that question, and to no other one",
  skip,
  async t => {
    const { page, put, show } = await openViewer(t);
    await put('Đơn.docx', Buffer.from(await docx(p('cũ'))));
    await show('Đơn.docx');
    await page.evaluate(() => handle.setEditing(true));
    await page.locator('.fv-dx-t').fill('mới');
    await page.evaluate(() => {
      touch('Đơn.docx', 'của họ');
      void handle.checkChanged();
    });
    const question = page.getByRole('alertdialog');
    await question.getByText('Reload or overwrite?').waitFor();
    await page.locator('.fv-dx-t').press('Control+s');
    await page.locator('.toast', { hasText: 'answer the question' }).last().waitFor();
    assert.equal(await question.count(), 1);
    await question.getByRole('button', { name: 'Overwrite' }).click();
    await question.getByRole('button', { name: 'Save anyway' }).click();
    await saved(page);
  },
);

test('what is typed during a save is written as soon as that is asked for', skip, async t => {
  const { page, put, show, read } = await openViewer(t);
  await put('a.txt', '');
  await show('a.txt');
  await page.evaluate(() => {
    const { writeText } = api;
    api.writeText = async (...file) => {
      await new Promise(resolve => setTimeout(resolve, 100)); // as on a slow drive
      return writeText!(...file);
    };
    handle.setEditing(true);
  });
  for (const key of ['1', 'Control+s', '2', 'Control+s', '3', 'Control+s'])
    await page.locator('.fv-text').press(key);
  await saved(page);
  assert.equal(await read('a.txt'), '123');

  // The file is about to hold what is taken back meanwhile.
  for (const key of ['4', 'Control+s', 'Backspace']) await page.locator('.fv-text').press(key);
  await page.waitForFunction(() => handle.isDirty()); // told with the next frame
  await page.locator('.fv-text').press('Control+s');
  await saved(page);
  assert.equal(await read('a.txt'), '123');
});

test('whoever comes back to the window sees what others have written', skip, async t => {
  const { page, put, show } = await openViewer(t);
  await put('a.txt', 'cũ');
  await show('a.txt');
  const comeBack = () => page.evaluate(() => void dispatchEvent(new Event('focus')));
  await page.evaluate(() => touch('a.txt', 'mới'));
  const before = await page.locator('.fv-text').boundingBox();
  await comeBack();
  await page.getByText('just updated by another app').waitFor();
  assert.equal(await page.locator('.fv-text').inputValue(), 'mới');
  assert.deepEqual(
    await page.locator('.fv-text').boundingBox(),
    before,
    'nothing moves from under the pointer',
  );
  // Behind another screen nobody knows what that is about.
  await page.evaluate(async () => {
    const viewer = document.querySelector<HTMLElement>('#viewer')!;
    viewer.hidden = true;
    document.getElementById('toasts')!.replaceChildren();
    touch('a.txt', 'mới hơn');
    await handle.checkChanged();
    viewer.hidden = false;
  });
  assert.equal(await page.locator('.fv-text').inputValue(), 'mới hơn');
  assert.equal(await page.locator('.toast').count(), 0);

  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-text').fill('của tôi');
  await page.evaluate(() => touch('a.txt', 'của họ'));
  await page.waitForTimeout(1000); // the viewer looks once a second at most
  await comeBack();
  await page.getByRole('button', { name: 'Overwrite' }).click();
  await saved(page);
  assert.equal(await page.evaluate(() => new TextDecoder().decode(shelf.get('a.txt')!.data)), 'của tôi');
});

test('a file that others save stays where it is read', skip, async t => {
  const { page, put, show } = await openViewer(t);
  const line = 'Một dòng của nhật ký. ';
  await put('a.txt', `${line}\n`.repeat(500));
  await put(
    'dài.txt',
    Array.from({ length: 900 }, (_, i) => `${i} ${line.repeat(i > 50 ? 20 : 1)}`).join('\n'),
  );
  await put('a.md', Array.from({ length: 500 }, (_, i) => `${i} ${'đoạn dài '.repeat(i % 90)}\n`).join('\n'));
  await put('a.docx', await docx(p('dòng').repeat(3000)));
  const scrollTo = (selector: string, top: number) =>
    page.locator(selector).evaluate(async (view, top) => {
      for (let next = 500; next <= top; next += 500) {
        view.scrollTo({ top: next, behavior: 'instant' });
        await new Promise(requestAnimationFrame);
      }
    }, top);
  const topOf = (selector: string) => page.locator(selector).evaluate(view => Math.round(view.scrollTop));
  /** What stands at the top. The height of a preview is a guess until all of it was seen. */
  const read = (selector: string) =>
    page.locator(selector).evaluate(view => {
      const { top } = view.getBoundingClientRect();
      const lines = [...view.querySelectorAll('p, .cm-line')];
      const first = lines.find(text => text.getBoundingClientRect().bottom > top + 1);
      return first?.textContent ?? String(view.scrollTop);
    });
  for (const [name, selector] of [
    ['a.txt', '.fv-text'],
    ['dài.txt', '.fv-text'],
    ['a.md', '.fv-md'],
    ['a.docx', '.dxr-scroll'],
  ] as const) {
    await show(name);
    await page.waitForFunction(selector => document.querySelector(selector)!.scrollHeight > 5000, selector);
    await scrollTo(selector, 4000);
    await page.waitForTimeout(100); // what comes into view gets its height
    const before = await read(selector);
    await page.evaluate(name => {
      shelf.get(name)!.mtimeMs += 5000;
      return handle.checkChanged();
    }, name);
    await page.getByText('just updated by another app').last().waitFor();
    await eventually(async () => assert.equal(await read(selector), before));
  }

  // Each way to see a text is where it was, and the other one begins near it.
  await show('a.md');
  await scrollTo('.fv-md', 3000);
  await page.getByRole('button', { name: 'Edit' }).click();
  await eventually(async () => assert.ok((await topOf('.fv-text')) > 1000));
  await page.getByRole('button', { name: 'Preview' }).click();
  await eventually(async () => assert.ok(Math.abs((await topOf('.fv-md')) - 3000) < 1000));

  // Whoever throws their edits away reads on.
  await page.evaluate(() => handle.setEditing(true));
  await page.keyboard.type('x');
  await page.evaluate(() => {
    handle.setEditing(false);
    return handle.reload();
  });
  await eventually(async () => assert.ok((await topOf('.fv-md')) > 1000));
});

test('whoever writes stays in their line when others change the file', skip, async t => {
  const { page, put, show } = await openViewer(t);
  const text = async (lines: string[]) => Buffer.from(lines.join('\n'));
  const paragraphs = (lines: string[]) => docx(lines.map(line => p(line)).join(''));
  const many = (words: string) => Array.from({ length: 900 }, (_, i) => `${i} ${words}`);
  /** The third line, between empty ones as there are many. */
  const clauses = ['Điều 1', '', 'Phạt 2%', '', 'Điều 2', '', 'Điều 3'];
  for (const [name, write, above] of [
    ['a.txt', text, []],
    ['dài.txt', text, many('dòng dài của nhật ký. '.repeat(20))],
    ['a.docx', paragraphs, []],
    ['dài.docx', paragraphs, many('điều khoản')],
  ] as const) {
    const change = async (...lines: string[]) => {
      await put(name, await write([...above, ...lines]));
      await page.evaluate(name => {
        shelf.get(name)!.mtimeMs += performance.now() * 10;
        document.getElementById('toasts')!.replaceChildren();
        return handle.checkChanged();
      }, name);
    };
    const field = page.locator('.fv-text, .fv-dx');
    const caret = page.locator(':is([contenteditable], textarea):focus');
    /** Only what is near the end, where everything happens. */
    const shown = () =>
      field.evaluate(field =>
        (field instanceof HTMLTextAreaElement
          ? field.value.split('\n')
          : [...field.querySelectorAll('.cm-line, .fv-dx-c')].map(line => line.textContent)
        ).slice(-9),
      );
    await put(name, await write([...above, ...clauses]));
    await show(name);
    await page.evaluate(() => handle.setEditing(true));
    await page.locator('.fv-text, .fv-dx-t').first().click();
    for (const key of ['Control+End', 'ArrowUp', 'ArrowUp', 'ArrowUp', 'ArrowUp', 'End'])
      await page.keyboard.press(key);
    const isText = name.endsWith('txt');
    const place = async () =>
      isText ? field.evaluate(field => field.scrollTop) : (await caret.boundingBox())!.y;
    const before = await place();
    await change(...Array(name === 'dài.docx' ? 60 : 1).fill('Mới'), ...clauses, 'Điều 4');
    await page.getByText('just updated by another app').waitFor();
    await caret.waitFor();
    await eventually(async () => assert.ok(Math.abs((await place()) - before) < 60, name)); // two lines
    // An empty line is known by those around it.
    await page.keyboard.press('ArrowDown');
    await change('Mới', 'Mới', '', ...clauses, 'Điều 4', 'Điều 5');
    await caret.waitFor();
    await page.keyboard.type('Tổng');
    assert.deepEqual(
      await shown(),
      ['Điều 1', '', 'Phạt 2%', 'Tổng', 'Điều 2', '', 'Điều 3', 'Điều 4', 'Điều 5'],
      name,
    );
    for (let i = 0; i < 4; i++) await page.keyboard.press('Backspace');
    await page.waitForFunction(() => !handle.isDirty());

    // What is typed for a line that is gone goes into no other one.
    await page.keyboard.press('ArrowUp');
    await change('Điều 1', 'Điều 2');
    await page.getByText('Click where you want to write on').waitFor();
    await change('Điều 1', 'Điều 2', 'Điều 3');
    const left = await shown();
    await page.keyboard.type('Tổng');
    assert.deepEqual(await shown(), left);
  }
});

test('whoever types into a file that is only read hears how to change it', skip, async t => {
  const { page, put, show } = await openViewer(t);
  const hint = page.getByText('Press Edit (the pencil above)');
  await put('a.csv', 'Giá\n250\n');
  await put(
    'a.xlsx',
    await workbook({ sheet: '<sheetData><row r="1"><c r="A1"><v>250</v></c></row></sheetData>' }),
  );
  const type = async (name: string, keys: string[]) => {
    await show(name);
    await page.locator('.fv-gc, .xr-c', { hasText: '250' }).click();
    for (const key of ['ArrowUp', 'Control+c']) await page.keyboard.press(key);
    assert.equal(await hint.count(), 0);
    for (const key of keys) await page.keyboard.press(key);
  };
  for (const name of ['a.csv', 'a.xlsx'])
    for (const keys of [['3', '0', '0', 'Enter'], ['Control+v'], ['Control+x'], ['Delete']]) {
      await type(name, keys);
      assert.equal(await hint.count(), 1, `${name} ${keys}`);
      await page.evaluate(() => handle.setEditing(true));
      assert.equal(await hint.count(), 0);
    }
  await put('a.txt', 'Giá');
  await put('a.docx', await docx(p('Giá')));
  for (const [name, place] of [
    ['a.txt', '.fv-text'],
    ['a.docx', '.dxr-sheets iframe'], // which hands its keys over
  ] as const) {
    await show(name);
    const press = (key: string) => page.locator(place).dispatchEvent('keydown', { key });
    for (const key of [' ', 'PageDown', 'Delete']) await press(key);
    assert.equal(await hint.count(), 0, name);
    await press('x');
    assert.equal(await hint.count(), 1, name);
  }
  // Where nothing can be written, there is no such button.
  await page.evaluate(() => Object.assign(api, { writeBinary: undefined }));
  await type('a.xlsx', ['3']);
  assert.equal(await hint.count(), 0);
});

test('a file that was opened too early is shown once it is whole', skip, async t => {
  const { page, put } = await openViewer(t);
  await put('a.txt', 'nửa');
  const shown = await page.evaluate(async () => {
    const { readText } = api;
    api.readText = async () => {
      api.readText = readText;
      return { ok: false, error: 'busy' };
    };
    const news: unknown[] = [];
    await showFile('a.txt', { onShown: isShown => void news.push(isShown) });
    touch('a.txt', 'trọn vẹn');
    await handle.checkChanged();
    return [...news, document.querySelector<HTMLTextAreaElement>('.fv-text')!.value];
  });
  assert.deepEqual(shown, [false, true, 'trọn vẹn']);
});

test('a new document without a single byte is empty, and can be written', skip, async t => {
  const { page, put, show } = await openViewer(t);
  const pages = page.frameLocator('.dxr-sheets iframe');
  for (const [name, place, text] of [
    ['mới.docx', page.locator('.fv-dx-t'), pages.getByText('An', { exact: true })],
    ['mới.xlsx', page.locator('.xr-vp'), page.locator('.xr-c', { hasText: 'An' })],
  ] as const) {
    await put(name, '');
    await show(name);
    await page.evaluate(() => handle.setEditing(true));
    await place.click();
    for (const key of ['A', 'n', 'Tab', 'Control+s']) await page.keyboard.press(key);
    await page.waitForFunction(name => {
      document.querySelector<HTMLElement>('[data-answer="0"]')?.click(); // it asks once for each file
      return shelf.get(name)!.data.length > 0 && !handle.isDirty();
    }, name);
    await show(name);
    await text.waitFor();
  }
  await put('mới.pptx', '');
  await show('mới.pptx');
  await page.locator('.fv-slide-empty').waitFor();
});

test('only the newest load is seen, and a closed viewer asks nothing more', skip, async t => {
  const { page, put, show } = await openViewer(t);
  await put('a.txt', 'một');
  await show('a.txt');
  const texts = await page.evaluate(async () => {
    const { readText } = api;
    const waits = [20, 0];
    api.readText = async name => {
      const answer = await readText(name);
      const wait = waits.shift();
      await new Promise(done => setTimeout(done, wait));
      return answer.ok ? { ...answer, text: `đọc sau ${wait} ms` } : answer;
    };
    await Promise.all([handle.reload(), handle.reload()]);
    const fields = [...document.querySelectorAll<HTMLTextAreaElement>('.fv-text')].map(field => field.value);
    const root = document.querySelector('.fv-root')!;
    const unseen = handle.reload();
    root.remove();
    await unseen;
    const late = handle.reload();
    handle.destroy();
    await late;
    return [...fields, root.querySelectorAll('.fv-text').length];
  });
  assert.deepEqual(texts, ['đọc sau 0 ms', 0]);
});

test('a file that cannot be shown says why, and can be opened elsewhere', skip, async t => {
  const { page, put, show } = await openViewer(t);
  await put('ảnh.psd', 'x');
  await put('old.ppt', 'x');
  await put('hỏng.pdf', 'not a document');
  const oldPackage = (part: string) => Buffer.from(`\ucfd0\ue011${part}`, 'utf16le');
  await put('cũ.docx', oldPackage('WordDocument'));
  await put('khoá.docx', oldPackage('EncryptedPackage'));
  await page.evaluate(() => {
    api.readDocText = async () => ({ ok: false, error: 'invalid', code: 'protected' });
  });
  for (const [name, reason] of [
    ['khoá.doc', 'The file is password-protected'],
    ['ảnh.psd', "can't be viewed in the app yet"],
    ['old.ppt', 'legacy Office format (.ppt)'],
    ['hỏng.pdf', 'may be password-protected or damaged'],
    ['cũ.docx', 'may be password-protected or damaged'],
    ['khoá.docx', 'The file is password-protected'],
    ['mất.txt', 'File not found'],
  ] as const) {
    await show(name);
    await page.locator('.fv-card').getByText(reason).waitFor();
    assert.ok(await page.locator('.fv-bar').isHidden(), `an empty toolbar above ${name}`);
  }
  await page.evaluate(async () => {
    shelf.set('lớn.txt', { data: new Uint8Array(5 * 1024 ** 2 + 1), mtimeMs: 1 });
    await showFile('lớn.txt');
  });
  await page.getByText('too large to view in the app (5.00 MB)').waitFor();
  await page.getByRole('button', { name: 'Open with app' }).click();
  assert.deepEqual((await page.evaluate(() => told)).at(-1), ['external']);
});

test('what was out of sight for a while is read on at the same place', skip, async t => {
  const { page, put, show } = await openViewer(t);
  await page.setViewportSize({ width: 500, height: 600 });
  const pdf = new PDFDocument();
  pdf.beginPage(400, 3000).fillRect(0, 0, 9, 9);
  pdf.endPage();
  await put('Long.pdf', pdf.close());
  await put('Long.docx', await docx(p('One line').repeat(400)));
  await put(
    'Long.xlsx',
    await workbook({ sheet: '<sheetData><row r="900"><c r="A900"><v>1</v></c></row></sheetData>' }),
  );
  for (const [name, selector] of [
    ['Long.pdf', '.fv-pdf'],
    ['Long.docx', '.dxr-scroll'],
    ['Long.xlsx', '.xr-vp'],
  ] as const) {
    await show(name);
    const view = page.locator(selector);
    const place = () => view.evaluate(element => [element.scrollTop, element.scrollHeight]);
    await page.waitForFunction(selector => document.querySelector(selector)!.scrollHeight > 2500, selector);
    await view.evaluate(element => element.scrollTo(0, 1500));
    const before = await place();
    const display = (value: string) =>
      page.evaluate(value => {
        document.querySelector<HTMLElement>('.fv-root')!.style.display = value;
      }, value);
    await display('none');
    await page.waitForTimeout(300);
    await display('');
    await page.waitForTimeout(300); // it would have moved by now
    await eventually(async () => assert.deepEqual(await place(), before, name));
  }
});
