import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import { toast } from '../../../test/kit/toasts.ts';
import type { FmFile } from '../../shared/bridge/library.ts';

declare const talvero: any;
declare const calls: unknown[][];
declare const tellChange: (change: unknown) => void;

/** Runs in the page: hundreds of sheets, and a back end that notes what it is asked to change. */
function prepare() {
  const files = Array.from({ length: 600 }, (_, i) => {
    const [dir, name] = ['/d', `Sheet ${i}.csv`];
    const facts = {
      dir,
      name,
      ext: 'csv',
      cat: 'sheet',
      rootId: 'r',
      size: i === 4 ? 6e6 : 9,
      mtimeMs: 1e12 - i,
    };
    const [peerName, chatName] = ['<i>"\'&', '<b>"\'&'];
    const source = { peerId: 'p', peerName, chatId: 'g', chatName, ts: 1, direction: 'in', msgId: 'm' };
    return { id: `f${i}`, path: `${dir}/${name}`, ...facts, ...(i === 5 && { source }) } as FmFile;
  });
  console.error = () => {}; // the failures here are meant
  const calls: unknown[][] = [];
  const demoStatus = talvero.fm.index.status;
  let meta = {
    stars: ['/d/sheet 1.csv', '/d/sheet 598.csv'],
    tags: { '/d/sheet 0.csv': ['Audit'] },
    collections: [{ id: 'c', name: 'Audit', paths: [] }],
  };
  const changed = (name: string) => async (paths: string[], given: unknown) => {
    calls.push([name, paths.length, given]);
    meta = { ...meta, stars: paths };
    return { ok: true, meta, ...(paths.length > 50 && { refused: 'tooBig' }) };
  };
  Object.assign(globalThis, { calls });
  Object.assign(talvero.fm, {
    onChanged: (tellChange: unknown) => Object.assign(globalThis, { tellChange }),
    getRoots: async () => [],
    addRoot: async () => ({ ok: false, error: 'denied' }),
    getRecent: async () => [{ path: files[5]!.path, ts: 1e12, kind: 'open' }],
    touchRecent: async () => ({ ok: true, recent: [] }),
    getCached: async () => null,
    getMeta: async () => meta,
    findDuplicates: async () => ({ groups: [], reclaimable: 0 }),
    scan: async (options: { force?: boolean }) => {
      if (options.force) throw new Error('the disk is gone');
      return { files, scannedAt: 1, truncated: false };
    },
    readText: async () => ({ ok: true, text: 'a,b\n1,2\n3,4\n', mtimeMs: 1e12 }),
    readBinary: async () => ({ ok: true, data: new TextEncoder().encode('a,b\n1,2\n3,4\n'), mtimeMs: 1e12 }),
    stat: async () => ({ ok: true, size: 9, mtimeMs: 1e12 }),
    setStar: changed('setStar'),
    collAdd: async (id: string, paths: string[]) => {
      calls.push([id, paths.length]);
      return { ok: true, meta };
    },
    setTags: async (...given: unknown[]) => {
      calls.push(given);
      return { ok: true, meta };
    },
    trash: changed('trash'),
  });
  const { id: fileId, path, name, ext, rootId } = files[7]!;
  const hit = { fileId, path, name, ext, rootId, snippet: 'Due: <b>5 March</b>', hl: [[0, 3]] };
  Object.assign(talvero.fm.index, {
    status: async () => ({ ...(await demoStatus()), enabled: true }),
    search: async (query: string) => {
      calls.push(['search', query]);
      return { ok: true, mode: 'semantic', results: [{ ...hit, loc: { k: 'page', n: 3, n2: 5 } }] };
    },
  });
  talvero.fm.ai.run = async (_id: string, kind: string, path: string, { consent }: { consent?: string }) => {
    calls.push([kind, path, consent]);
    if (!consent) return { ok: false, error: 'needDocConsent' };
    const items = [{ type: 'event', title: '<b>Review</b>', at: '2027-03-05', assignee: null }];
    return { ok: true, kind, items };
  };
}

test('the documents screen', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, prepare);

  const current = () => page.locator('.file-row[aria-current="true"]').innerText();
  await page.click('#railFiles');
  await page.locator('.file-row').first().waitFor();

  await t.test('marks are found, however the back end writes its paths', async () => {
    assert.equal(
      await page
        .locator('.file-row:has(.file-star)')
        .innerText()
        .then(text => text.split('\n')[0]),
      'Sheet 1.csv',
    );
  });

  await t.test('who a document has come from is told, and filters the list', async () => {
    for (const place of ['.file-row', '.overview-recent .row'])
      await page.locator(place, { hasText: `From <i>"'& · <b>"'&` }).waitFor();
    await page.click('#filesSourceButton');
    const texts = await page.locator('.menu-item').allInnerTexts();
    assert.deepEqual(
      texts.slice(3).map(text => text.split('\n')[0]),
      [`<b>"'&`, `<i>"'&`],
    );
    await page.locator('.menu-item').last().click();
    await page.locator('#filesSourceButton', { hasText: `<i>"'&` }).waitFor();
    await page.locator('.file-row').nth(1).waitFor({ state: 'detached' });
    await page.click('#filesSourceButton');
    await page.locator('.menu-item').first().click();
    await page.locator('.file-row').nth(1).waitFor();
  });

  await t.test('an open sheet keeps its own keys', async () => {
    await page.locator('.file-row').nth(2).click();
    await page.click('#filesBody [role="grid"]');
    for (const key of ['ArrowDown', 'Delete', 'ArrowUp']) await page.keyboard.press(key);
    await page.waitForTimeout(200);
    assert.match(await current(), /Sheet 2/);
    assert.equal(await page.locator('.dialog').count(), 0);
    await page.focus('#filesList');
    await page.keyboard.press('ArrowDown');
    await page.locator('.file-row[aria-current="true"]', { hasText: 'Sheet 3' }).waitFor();
    await page.click('#filesBody [role="grid"]');
    await page.keyboard.press('Escape');
    await page.locator('#filesOverview').waitFor();
    await page.locator('#filesList:focus').waitFor(); // what closes leaves the keyboard to the list
  });

  await t.test('the bin is for the document that a key has just gone to', async () => {
    await page.locator('.file-row', { hasText: 'Sheet 2' }).first().click();
    await page.evaluate(() => {
      for (const key of ['ArrowDown', 'Delete'])
        document.dispatchEvent(new KeyboardEvent('keydown', { key }));
    });
    await page.locator('#modalOverlay', { hasText: 'Sheet 3.csv' }).waitFor();
    await page.locator('#modalOverlay button').first().click();
    await page.locator('.file-row', { hasText: 'Sheet 1.csv' }).click({ button: 'right' });
    await page.keyboard.press('Escape');
    await page.keyboard.press('Delete');
    await page.locator('#modalOverlay', { hasText: 'Sheet 1.csv' }).waitFor();
    await page.locator('#modalOverlay button').first().click();
  });

  await t.test('an arrow and Enter mean what is found, also before that is listed', async () => {
    for (const [word, ...keys] of [
      ['599', 'ArrowDown'],
      ['598', 'Enter'],
      ['58', 'ArrowDown', 'Enter'],
    ]) {
      await page.evaluate(
        ([word, ...keys]) => {
          const field = document.querySelector<HTMLInputElement>('#filesSearch')!;
          field.focus();
          field.value = word!;
          field.dispatchEvent(new Event('input', { bubbles: true }));
          for (const key of keys) field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
        },
        [word!, ...keys],
      );
      await page.locator('#filesHead h2', { hasText: `Sheet ${word}.csv` }).waitFor({ timeout: 10_000 });
    }
    await page.fill('#filesSearch', '59'); // which finds the open one, too
    await page.keyboard.press('ArrowDown');
    await page.locator('#filesHead h2', { hasText: 'Sheet 59.csv' }).waitFor();
    await page.fill('#filesSearch', '');
  });

  await t.test("what can't be shown can't be edited either", async () => {
    const edit = page.locator('#filesHead [data-do="edit"]');
    await page.locator('.file-row', { hasText: 'Sheet 3' }).click();
    await edit.waitFor();
    await page.locator('.file-row', { hasText: 'Sheet 4' }).click();
    await page.locator('#filesBody [data-open-external]').waitFor();
    await edit.waitFor({ state: 'detached' });
  });

  await t.test('a range begins in the list as it is', async () => {
    const sortBy = async (key: string) => {
      await page.click('#filesSortButton');
      await page.locator('.menu-item', { hasText: key }).click();
    };
    await page.locator('.file-row', { hasText: 'Sheet 2.csv' }).click();
    await sortBy('Size');
    await page.locator('[data-file="0"]', { hasText: 'Sheet 4.csv' }).waitFor();
    await page.locator('.file-row', { hasText: 'Sheet 9.csv' }).click({ modifiers: ['Shift'] });
    await page.locator('.files-chosen', { hasText: /^1 selected/ }).waitFor();
    await page.click('#filesChooseNone');
    await sortBy('date');
  });

  await t.test('the menu key means the document at the cursor, also out of view', async () => {
    await page.locator('.file-row', { hasText: 'Sheet 2.csv' }).click();
    await page.locator('#filesList').evaluate(list => list.scrollTo(0, 9999));
    await page.locator('.file-row', { hasText: 'Sheet 2.csv' }).waitFor({ state: 'detached' });
    await page.keyboard.press('ContextMenu');
    await page.locator('.menu').getByText('Add star').waitFor();
    await page.locator('.file-row', { hasText: 'Sheet 2.csv' }).waitFor();
    await page.keyboard.press('Escape');
  });

  await t.test('what narrows the list is named in full', async () => {
    const choose = async (button: string, text: string) => {
      await page.click(button);
      await page.locator('.menu-item', { hasText: text }).click();
    };
    await choose('#filesViewButton', 'By folder');
    await choose('#filesSourceButton', 'Received from chats');
    const names = page.locator('#filesControls .ellipsis');
    await names.filter({ hasText: 'Received from chats' }).waitFor();
    assert.deepEqual(
      await names.evaluateAll(all =>
        all.map(name => [name.textContent, name.scrollWidth > name.clientWidth]),
      ),
      ['Sort: Modified date', 'By folder', 'Received from chats'].map(name => [name, false]),
    );
    await choose('#filesViewButton', 'No grouping');
    await choose('#filesSourceButton', 'All sources');
  });

  await t.test('a size stands in its row whole or not at all', async () => {
    const seen = await page.locator('#filesList').evaluate(list => {
      const about = [...list.querySelectorAll('.file-row .meta')].find(line =>
        line.textContent.endsWith(' B'),
      )!;
      const texts = document.createNodeIterator(about, NodeFilter.SHOW_TEXT);
      const range = document.createRange();
      for (let text = texts.nextNode(); text; text = texts.nextNode()) range.selectNodeContents(text);
      const widths = Array.from({ length: 60 }, (_, i) => 160 + 3 * i);
      const found = widths.map(width => {
        list.style.width = `${width}px`;
        const [line, size] = [about.getBoundingClientRect(), range.getBoundingClientRect()];
        if (size.top >= line.bottom) return 'none';
        return size.right <= line.right + 1 ? 'whole' : 'piece';
      });
      list.style.width = '';
      return [...new Set(found)];
    });
    assert.deepEqual(seen, ['none', 'whole']);
  });

  await t.test('whoever adds a document to the one they have just clicked has chosen both', async () => {
    const row = (name: string) => page.locator('.file-row', { hasText: name });
    const chosen = page.locator('.file-row[aria-selected="true"]');
    const color = (name: string) => row(name).evaluate(element => getComputedStyle(element).backgroundColor);
    await row('Sheet 5.csv').click();
    await row('Sheet 6.csv').click({ modifiers: ['Control'] });
    await row('Sheet 7.csv').click({ modifiers: ['Control'] });
    await eventually(async () => assert.equal(await chosen.count(), 3));
    // What can be done is for all three.
    const actions = page.locator('.file-actions');
    await actions.waitFor({ state: 'detached' });
    await row('Sheet 8.csv').hover();
    await actions.waitFor();
    // The open one doesn't look chosen when it isn't.
    await row('Sheet 5.csv').locator('.check').click();
    await page.mouse.move(0, 0);
    await eventually(async () => assert.equal(await color('Sheet 5.csv'), await color('Sheet 8.csv')));
    assert.notEqual(await color('Sheet 6.csv'), await color('Sheet 8.csv'));
    await page.click('#filesChooseNone');
    await row('Sheet 2.csv').click();
    // In another list nobody has clicked on it yet.
    await page.fill('#filesSearch', 'Sheet');
    await eventually(async () => assert.equal(await page.locator('.file-row.cursor').count(), 0));
    await row('Sheet 7.csv').click({ modifiers: ['Control'] });
    await eventually(async () => assert.equal(await chosen.count(), 1));
    await page.click('#filesChooseNone');
    await page.fill('#filesSearch', '');
    await row('Sheet 2.csv').click();
  });

  await t.test('the bin and the menu are for the same documents, all of them in sight', async () => {
    const row = (name: string) => page.locator('.file-row', { hasText: name });
    const asked = async (text: RegExp) => {
      await page.keyboard.press('Delete');
      await page.locator('#modalOverlay', { hasText: text }).waitFor();
      await page.locator('#modalOverlay button').first().click();
    };
    await row('Sheet 2.csv').click({ modifiers: ['Control'] });
    await row('Sheet 3.csv').click({ modifiers: ['Control'] });
    await asked(/Move 2 files/);
    await page.keyboard.press(' ');
    await asked(/Sheet 2\.csv/); // and not the one that was left out
    await page.evaluate(async () => {
      const { scan } = talvero.fm;
      const all = await scan({});
      const [, ...files] = all.files;
      talvero.fm.scan = async () => {
        talvero.fm.scan = scan;
        return { ...all, files };
      };
      tellChange({ upserted: [], removed: [], full: true });
    });
    await row('Sheet 0.csv').waitFor({ state: 'detached' });
    await asked(/Sheet 2\.csv/); // nor when the folders were looked through meanwhile
    await page.evaluate(() => tellChange({ upserted: [], removed: [], full: true }));
    await row('Sheet 0.csv').waitFor();
    await page.keyboard.press('End');
    await asked(/Sheet 599\.csv/);
    await page.keyboard.press('Shift+F10');
    await page.locator('.menu-item', { hasText: 'containing folder' }).waitFor();
    await page.keyboard.press('Escape');
    await page.keyboard.press(' ');
    await row('Sheet 599.csv').and(page.locator('[aria-selected="true"]')).waitFor();
    await asked(/Move 2 files/);
    await page.keyboard.press('Home');
    await page.locator('#filesHead h2', { hasText: 'Sheet 0.csv' }).waitFor();
    await page.click('#filesChooseNone');
  });

  await t.test('the keyboard finds a row wherever it comes to the list', async () => {
    const hasMenu = async () => {
      await page.locator('#filesList:focus .cursor').waitFor();
      await page.keyboard.press('Shift+F10');
      await page.locator('.menu').waitFor();
      await page.keyboard.press('Escape');
    };
    await page.click('[data-chip="star"]');
    await page.fill('#filesSearch', '599');
    await page.locator('#filesNone', { hasText: 'A filter hides' }).waitFor();
    await page.locator('#filesNone button').press('Enter');
    await hasMenu();
    await page.keyboard.press('Escape');
    await page.fill('#filesSearch', '');
    await page.locator('.file-row').nth(1).waitFor();
    await page.focus('#filesList');
    await hasMenu();
  });

  await t.test('what was chosen in another search is in sight, and named first', async () => {
    const choose = (name: string) =>
      page.locator('.file-row', { hasText: name }).click({ modifiers: ['Control'] });
    const chosen = (text: string) => page.locator('.files-chosen').getByText(text, { exact: true }).waitFor();
    await page.fill('#filesSearch', 'sheet 41');
    await choose('Sheet 41.csv');
    await choose('Sheet 410.csv');
    await chosen('2 selected');
    await page.fill('#filesSearch', 'nothing is called so');
    await chosen('2 selected · 2 not in this list');
    await page.fill('#filesSearch', 'sheet 52');
    await choose('Sheet 52.csv');
    await choose('Sheet 520.csv');
    await chosen('4 selected · 2 not in this list');
    const asked = async (n: number) => {
      const text = new RegExp(`Move ${n} files.*Sheet 41\\.csv\\s+Sheet 410\\.csv`, 's');
      await page.locator('#modalOverlay', { hasText: text }).waitFor();
      await page.locator('#modalOverlay button').first().click();
    };
    await page.keyboard.press('Delete');
    await asked(4);

    await page.focus('#filesList');
    await page.keyboard.press('Control+z'); // which takes nothing out of the field, either
    assert.equal(await page.inputValue('#filesSearch'), 'sheet 52');
    await page.fill('#filesSearch', '');
    await choose('Sheet 0.csv');
    await chosen('5 selected');
    await page.click('#filesTrash');
    await asked(5); // they are listed again, but far below
    await page.click('#filesChooseNone');
  });

  await t.test('of two with one name, the folder tells which is meant', async () => {
    await page.evaluate(() => {
      const twin = { id: 'twin', name: 'Sheet 599.csv', dir: '/other', path: '/other/Sheet 599.csv' };
      const facts = { ext: 'csv', cat: 'sheet', rootId: 'r', size: 8, mtimeMs: 1 };
      tellChange({ upserted: [{ ...twin, ...facts }], removed: [] });
    });
    await page.fill('#filesSearch', 'sheet 599');
    const asked = async (text: string) => {
      await page.keyboard.press('Delete');
      await page.locator('#modalOverlay', { hasText: text }).waitFor();
      await page.locator('#modalOverlay button').first().click();
    };
    const [first, second] = [page.locator('.file-row').first(), page.locator('.file-row').nth(1)];
    await second.click({ modifiers: ['Control'] });
    await asked('Sheet 599.csv (/other)');
    await first.click({ modifiers: ['Control'] });
    await asked('Sheet 599.csv (/other)\nSheet 599.csv (/d)');
  });

  await t.test('what was sent is no longer ticked when something else goes to others', async () => {
    await page.evaluate(() => {
      talvero.sendFiles = async (_: string, paths: string[]) => paths.map(() => null);
    });
    await page.locator('.file-row').first().click(); // opens it beside the ticked ones
    const other = page.locator('#filesHead [data-do="send"]', { hasText: 'Send this document' });
    await other.waitFor();
    await page.click('#filesHead [data-do="edit"]');
    await page.getByRole('button', { name: 'Done editing' }).waitFor();
    assert.ok(await other.isVisible(), 'a sign alone would seem to send what is ticked');
    await page.getByRole('button', { name: 'Done editing' }).click();
    await page.locator('#filesHead [data-do="edit"]').waitFor();
    // In a narrow window there are only signs, and the main one sends those that are ticked.
    assert.equal(await page.locator('#filesHead .solid').count(), 0);
    await page.click('#filesSend.solid');
    await page.locator('.chat-choice').first().click();
    await page.locator('.dialog-actions button').last().click();
    await page.locator('#filesSelection').waitFor({ state: 'hidden' });
    await page.locator('#filesHead [data-do="send"]', { hasText: 'Send to chat' }).waitFor();
    await page.fill('#filesSearch', '');
    await page.evaluate(() => tellChange({ upserted: [], removed: ['twin'] }));
  });

  await t.test('a refused name can be put right', async () => {
    await page.evaluate(() => {
      talvero.fm.rename = async (_: string, name: string) => {
        calls.push(['rename', name]);
        return { ok: false, error: name.includes('/') ? 'invalid' : 'exists' };
      };
    });
    await page.locator('.file-row', { hasText: 'Sheet 3.csv' }).click();
    await page.click('#filesHead [data-do="more"]');
    await page.locator('.menu-item', { hasText: 'Rename' }).click();
    const field = page.locator('#modalInput');
    await field.fill('12/QD');
    await field.press('Enter');
    await page.locator('#modalDesc', { hasText: '/ \\ :' }).waitFor();
    assert.equal(await field.inputValue(), '12/QD');
    await field.fill('12-QD');
    await field.press('Enter');
    await page.locator('#modalDesc', { hasText: 'already exists' }).waitFor();
    assert.equal(await field.inputValue(), '12-QD');
    // No table becomes a Word file by its name.
    await field.fill('12-QD.docx');
    await field.press('Enter');
    const [cancel, sure] = ['Cancel', 'Rename'].map(text =>
      page.locator('.dialog button', { hasText: text }),
    );
    await page.locator('.dialog', { hasText: 'from .csv to .docx?' }).waitFor();
    await cancel!.click();
    await page.locator('#modalDesc', { hasText: 'New name' }).waitFor();
    assert.equal(await field.inputValue(), '12-QD.docx');
    await field.press('Enter');
    await page.locator('.dialog', { hasText: 'from .csv to .docx?' }).waitFor();
    await sure!.click();
    await page.locator('#modalDesc', { hasText: 'already exists' }).waitFor();
    await page.keyboard.press('Escape');
    await field.waitFor({ state: 'detached' });
    assert.deepEqual(await page.evaluate(() => calls.splice(0)), [
      ['rename', '12/QD'],
      ['rename', '12-QD'],
      ['rename', '12-QD.docx'],
    ]);
  });

  await t.test('"All" and an empty list lead out of a collection', async () => {
    const chooseCollection = async () => {
      await page.click('#filesViewButton');
      await page.locator('.menu-item', { hasText: 'Audit' }).first().click();
      await page.keyboard.press('Escape');
      await page.locator('#filesNone .empty').waitFor();
    };
    for (const way of ['[data-chip="all"]', '#filesNone button']) {
      await chooseCollection();
      await page.click(way);
      await page.locator('[data-chip="all"]', { hasText: '600' }).waitFor();
    }
  });

  await t.test('the bar of a choice moves no row away from under the pointer', async () => {
    const { x, y } = (await page.locator('.file-row', { hasText: 'Sheet 2.csv' }).boundingBox())!;
    for (const state of ['visible', 'hidden'] as const) {
      await page.mouse.click(x + 24, y + 22);
      await page.locator('#filesSelection').waitFor({ state });
    }
  });

  await t.test('nor does what could be cleaned up', async () => {
    const [old, big] = ['old', 'big'].map(tab => page.locator(`.hint:has([data-tab="${tab}"])`));
    await page.click('.hints-head');
    await page.evaluate(async () => {
      const [file] = (await talvero.fm.scan({})).files;
      tellChange({ upserted: [{ ...file, id: 'big', size: 1e9 }], removed: [] });
    });
    await old!.filter({ hasText: '601' }).waitFor();
    assert.equal(await big!.count(), 0);
    await page.hover('#filesView');
    await big!.waitFor();
    await page.hover('.hints-head');
    await page.evaluate(() => tellChange({ upserted: [], removed: ['big'] }));
    await big!.waitFor({ state: 'hidden' });
    assert.equal(await big!.count(), 1);
    await page.hover('#filesView');
    await big!.waitFor({ state: 'detached' });
    await page.click('.hints-head');
  });

  await t.test('nor does a document that arrives, where somebody cleans up', async () => {
    await page.click('#filesMore');
    await page.locator('.menu-item', { hasText: 'Clean up' }).click();
    await page.click('#filesCleanup [data-tab="old"]');
    const first = page.locator('.clean-row').first();
    await first.hover();
    await page.evaluate(async () => {
      const [file] = (await talvero.fm.scan({})).files;
      tellChange({ upserted: [{ ...file, id: 'older', name: 'Older.csv', mtimeMs: 1 }], removed: [] });
    });
    await page.waitForTimeout(400); // without a pointer there it would be listed by now
    assert.match(await first.innerText(), /Sheet 599/);
    await page.hover('#filesSearch');
    await first.filter({ hasText: 'Older.csv' }).waitFor();
    await page.evaluate(() => tellChange({ upserted: [], removed: ['older'] }));
    await first.filter({ hasText: 'Sheet 599' }).waitFor();
  });

  await t.test('what is fetched back from the bin is no longer ticked there', async () => {
    const box = page.locator('#filesCleanup .check').first();
    const nothing = page.locator('.clean-foot', { hasText: 'Nothing selected' });
    await box.check();
    await page.hover('#filesSearch');
    const file = await page.evaluate(async () => {
      const file = (await talvero.fm.scan({})).files.find((one: FmFile) => one.name === 'Sheet 599.csv');
      tellChange({ upserted: [], removed: [file.id] });
      return file;
    });
    const row = page.locator('.clean-row', { hasText: 'Sheet 599' });
    await row.waitFor({ state: 'detached' });
    await page.evaluate(file => tellChange({ upserted: [file], removed: [] }), file);
    await row.waitFor();
    assert.equal(await row.locator('.check').isChecked(), false);
    await nothing.waitFor();
  });

  await t.test('the hint to clean up counts what it leads to', async () => {
    await page.evaluate(async () => {
      const { files } = await talvero.fm.scan({});
      const { touchRecent, findDuplicates } = talvero.fm;
      talvero.fm.findDuplicates = async () => {
        talvero.fm.findDuplicates = findDuplicates;
        return { groups: [files.slice(10, 12)], reclaimable: 9 };
      };
      tellChange({ upserted: [], removed: [] });
      talvero.fm.touchRecent = async (path: string) => {
        talvero.fm.touchRecent = touchRecent;
        return { ok: true, recent: [{ path, ts: Date.now(), kind: 'open' }] };
      };
    });
    await page.hover('#railFiles');
    await page.locator('.hints-head', { hasText: '3' }).waitFor();
    await page.locator('.file-row', { hasText: 'Sheet 3.csv' }).click();
    await page.click('.hints-head');
    await page.locator('.hint', { hasText: '599 files unused' }).locator('button').click();
    await page.locator('#filesCleanup [data-tab="old"]', { hasText: '599' }).waitFor();
    // Equal documents, too, though both are where the user has filed them.
    await page.locator('.hint', { hasText: '1 duplicate group · 9 B' }).waitFor();
    await page.locator('#filesCleanup [data-tab="dups"]', { hasText: '1' }).waitFor();
    await page.click('.hints-head');
  });

  await t.test('whoever bins many hears which of them have a star', async () => {
    await page.locator('.clean-row:has(.file-star)', { hasText: 'Sheet 598' }).waitFor();
    await page.click('#filesCleanup [data-do="all"]');
    await page.click('#filesCleanup [data-do="trash"]');
    const question = page.locator('#modalOverlay', { hasText: 'Move 400 files' });
    await question.filter({ hasText: /aren't restored\.\s+1 starred.*: Sheet 598\.csv/ }).waitFor();
    await question.locator('button').first().click();
    await page.click('#filesCleanup [data-do="close"]');
  });

  await t.test('many marks take one request, and tell what had no room', async () => {
    await page
      .locator('.file-row')
      .first()
      .click({ modifiers: ['Control'] });
    await page.click('#filesChooseAll');
    await page.focus('#filesList');
    await page.keyboard.press('Shift+F10');
    await page.locator('.menu-item').first().click();
    await toast(page, 'Only 5,000');
    assert.deepEqual(await page.evaluate(() => calls), [['setStar', 598, true]]);
  });

  await t.test('a collection takes hundreds at a time', async () => {
    await page.focus('#filesList');
    await page.keyboard.press('Shift+F10');
    await page.locator('.menu-item', { hasText: 'collection' }).click();
    await page.locator('.menu-item', { hasText: 'Audit' }).click();
    await toast(page, 'Audit');
    const expected = [
      ['c', 500],
      ['c', 100],
    ];
    assert.deepEqual(await page.evaluate(() => calls.slice(1)), expected);
    await page.click('#filesChooseNone');
    await page.locator('#filesList:focus').waitFor();
  });

  await t.test('an emptied field takes off the last tag', async () => {
    await page.locator('.file-row').first().click({ button: 'right' });
    await page.locator('.menu-item', { hasText: 'tag' }).click();
    const before = await page.evaluate(() => calls.length);
    await page.fill('#modalInput', '');
    await page.keyboard.press('Enter');
    await page.locator('#modalOverlay').waitFor({ state: 'detached' });
    assert.deepEqual(await page.evaluate(from => calls.slice(from), before), [['/d/Sheet 0.csv', []]]);
  });

  await t.test('the folders stay in sight while the system asks for one', async () => {
    const leave = () => page.evaluate(() => dispatchEvent(new Event('blur')));
    const menu = page.locator('.menu');
    await page.click('#filesMore');
    await leave();
    await menu.waitFor({ state: 'detached' });
    await page.click('#filesMore');
    await page.locator('.menu-item', { hasText: 'folders' }).click();
    await page.focus('#filesAddRoot');
    await leave();
    assert.equal(await menu.count(), 1);
    await page.keyboard.press('Enter');
    await toast(page, 'Whole drives');
    await page.keyboard.press('Escape');
  });

  await t.test('nobody reads that contents never leave, while colleagues read some', async () => {
    for (const [isSharing, text] of [
      [true, /dates\. Colleagues can read .* 1 shared folder; other file contents never leave/],
      [false, /dates\. File contents never leave/],
    ] as const) {
      await page.evaluate(enabled => {
        talvero.fm.share.get = async () => ({ enabled, shares: [{ enabled: true }] });
      }, isSharing);
      await page.click('#filesMore');
      await page.locator('.menu-notice', { hasText: text }).waitFor();
      await page.keyboard.press('Escape');
    }
  });

  await t.test('another folder for downloads is among them', async () => {
    for (const path of ['/old', '/new']) {
      await page.evaluate(path => {
        const root = { id: 'talvero', path, label: 'fm.root.talvero', builtin: true, enabled: true };
        talvero.fm.getRoots = async () => [root];
      }, path);
      await page.click('#railChat');
      await page.click('#railFiles');
      await page.click('#filesMore');
      await page.locator('.menu-item', { hasText: 'folders' }).click();
      await page.locator('.folders-menu', { hasText: path }).waitFor();
      await page.keyboard.press('Escape');
    }
  });

  await t.test('a scan that fails says so, and takes nothing away', async () => {
    await page.click('#filesMore');
    await page.locator('.menu-item').first().click();
    await toast(page, 'try again');
    await page.locator('#filesStatus', { hasText: /^600 files/ }).waitFor();
    assert.ok((await page.locator('.file-row').count()) > 5);
  });

  await t.test('a notice that is clicked takes nothing that was filled into a template', async () => {
    await page.click('#filesMore');
    await page.locator('.menu-item', { hasText: 'template' }).click();
    await page.locator('.template').first().click();
    const fields = page.locator('input[data-variable]');
    for (const i of [0, 1]) await fields.nth(i).fill('Kho 2');
    await tell('onOpenChat', 'announce');
    await page.locator('#modalOverlay button').first().click();
    assert.equal(await fields.first().inputValue(), 'Kho 2');
    const back = page.getByRole('button', { name: 'Back', exact: true });
    await back.click();
    await page.getByRole('button', { name: 'Keep editing' }).click();
    assert.equal(await fields.first().inputValue(), 'Kho 2');
    await back.click();
    await page.getByRole('button', { name: 'Discard' }).click();
    await page.locator('.template').first().waitFor();
    await page.keyboard.press('Escape');
    await page.locator('.dialog').waitFor({ state: 'detached' });
  });

  await t.test('it is as it was when the user comes back', async () => {
    const top = () => page.locator('#filesList').evaluate(list => list.scrollTop);
    await page.locator('#filesList').evaluate(list => {
      list.scrollTop = 1000;
    });
    await page.click('#railChat');
    await page.click('#railFiles');
    assert.equal(await top(), 1000);
    await page.locator('.file-row[aria-current]').waitFor({ state: 'detached' });
    await page.locator('.file-row').first().click();
    const name = await page.locator('#filesHead h2').innerText();
    await page.click('#filesModes [data-remote]');
    await page.locator('#filesHead').waitFor({ state: 'hidden' });
    await page.click('#colleaguesColumn [data-own]');
    await page.locator('#filesHead h2', { hasText: name }).waitFor();
    await page.focus('#filesList');
    await page.keyboard.press('Escape');
  });

  await t.test('what stands in a document is found, and goes to an AI outside after a yes', async () => {
    const before = await page.evaluate(() => calls.length);
    await page
      .locator('.file-row')
      .first()
      .click({ modifiers: ['Control'] });
    await page.click('#filesInContent');
    await page.fill('#filesSearch', ' due ');
    await page.locator('.found-passage', { hasText: 'Pages 3–5Due: <b>5 March</b>' }).click();
    await page.locator('#filesHead h2', { hasText: 'Sheet 7.csv' }).waitFor();
    await page.keyboard.press('Delete'); // which doesn't mean the chosen one, either
    await page.locator('#modalOverlay', { hasText: 'Sheet 7.csv' }).waitFor();
    await page.locator('#modalOverlay button').first().click();
    await page.fill('#filesSearch', '');
    await page.focus('#filesHead [data-do="star"]');
    await page.keyboard.press('ArrowDown'); // goes through no list that nobody sees
    await page.waitForTimeout(200);
    assert.equal(await page.locator('#filesHead h2').innerText(), 'Sheet 7.csv');

    await page.click('#filesHead [data-do="assistant"]');
    const find = page.locator('[data-kind="tasks"]');
    await find.click();
    await page.keyboard.press('Escape');
    await page.locator('.dialog').waitFor({ state: 'detached' });
    await find.click();
    await page.locator('.dialog-actions button', { hasText: 'this time' }).click();
    await page.locator('[data-item]').click();
    const form = page.locator('.dialog');
    assert.equal(await form.locator('[name="name"]').inputValue(), '<b>Review</b>');
    assert.equal(await form.locator('[name="at"]').inputValue(), 'Friday, 05/03/2027 09:00');
    const asked = (consent?: string) => ['tasks', '/d/Sheet 7.csv', consent];
    assert.deepEqual(await page.evaluate(from => calls.slice(from), before), [
      ['search', 'due'],
      ...[asked(), asked(), asked('once')],
    ]);
    await page.locator('.doc-ai-body', { hasText: 'nothing is created yet' }).waitFor();
    await form.locator('.dialog-actions button').last().click();
    await page.locator('.doc-ai-items', { hasText: 'Created in “Personal calendar”' }).waitFor();
    assert.doesNotMatch(await page.locator('.doc-ai-body').innerText(), /nothing is created yet/);
  });

  await t.test('hundreds go to the bin in steps, and whoever presses again means no others', async () => {
    await page.click('#filesInContent');
    await page.fill('#filesSearch', '');
    await page.click('#filesChooseNone');
    await page.evaluate(() => {
      const trash = async (paths: string[]) => ({ ok: true, done: paths, failed: [] });
      talvero.fm.trash = async (paths: string[]) => {
        await new Promise(goOn => Object.assign(globalThis, { goOn }));
        talvero.fm.trash = trash;
        return trash(paths);
      };
    });
    await page
      .locator('.file-row')
      .first()
      .click({ modifiers: ['Control'] });
    await page.click('#filesChooseAll');
    await page.keyboard.press('Delete');
    await page.locator('.dialog', { hasText: '600' }).waitFor();
    await page.locator('.dialog-actions button').last().click();
    await page.waitForFunction('globalThis.goOn');
    await page.keyboard.press('Delete');
    assert.equal(await page.locator('.dialog').count(), 0);
    await page.evaluate('goOn()');
    await toast(page, 'Moved 600 files');
  });
});

test('a document that was changed and sent stands before its copy', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  await page.click('#railFiles');
  const [first, second] = [0, 1].map(nth => page.locator('.file-row').nth(nth));
  await page.locator('.file-row', { hasText: 'Sheet 3.csv' }).click();
  await page.locator('#filesHead h2', { hasText: 'Sheet 3.csv' }).waitFor();
  await page.mouse.move(900, 500);
  await page.evaluate(() => {
    const facts = { name: 'Sheet 3.csv', ext: 'csv', cat: 'sheet', rootId: 'r', size: 10 };
    const own = { id: 'f3', path: '/d/Sheet 3.csv', dir: '/d', mtimeMs: 2e12, ...facts };
    const source = { peerId: '', chatId: 'g', chatName: 'Mai', ts: 1, direction: 'out', msgId: 'm' };
    const copy = { ...own, id: 'copy', path: '/c/Sheet 3.csv', dir: '/c', mtimeMs: 2e12 - 1, source };
    const recalled = { ...copy, source: { ...source, isRecalled: true } };
    const recall = () => tellChange({ upserted: [recalled], removed: [] });
    Object.assign(globalThis, { recall });
    talvero.fm.stat = async () => ({ ok: true, size: 10, mtimeMs: 2e12 });
    talvero.sendFiles = async (_: string, paths: string[]) => {
      tellChange({ upserted: [copy], removed: [] });
      return paths.map(() => null);
    };
    tellChange({ upserted: [own], removed: [] });
  });
  await page.locator('.file-row', { hasText: 'Sheet 3.csv' }).getByText('10 B').waitFor();
  assert.match(await first!.innerText(), /Sheet 0/, 'it keeps its place while it is worked on');
  await page.click('#filesHead [data-do="send"]');
  await page.locator('.chat-choice').first().click();
  await page.locator('.dialog-actions button').last().click();
  await second!.getByText('Sent to Mai').waitFor();
  await second!.getByText('Modified 18/05/2033').waitFor(); // the list goes by that, and not by the day of sending
  assert.match(await first!.innerText(), /Sheet 3\.csv\s+d\s+·/);

  // Whoever bins the copy hasn't taken it back, unless they have done so before.
  const dialog = page.getByRole('dialog');
  const told = dialog.getByText('can still download it');
  const bin = async () => {
    await second!.hover();
    await second!.getByRole('button', { name: 'Recycle Bin' }).click();
    await dialog.waitFor();
  };
  await bin();
  await told.waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await page.evaluate('recall()');
  await second!.getByText('Recalled').waitFor();
  await bin();
  assert.equal(await told.count(), 0);
});
