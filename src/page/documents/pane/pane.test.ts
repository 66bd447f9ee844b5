import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openScripted, stopClock } from '../../../../test/kit/demo.ts';
import { docx, p } from '../../../../test/kit/docx.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';
import { workbook } from '../../../../test/kit/workbook.ts';

declare const talvero: any;
/** What the back end has been asked for, and how to end it: reading "a.txt", and writing. */
declare const asked: Record<string, (() => void) | undefined>;
/** Tells the page that "b.txt" has changed, or that it lies somewhere else. */
declare const tellChange: (dir?: string, name?: string) => void;
declare const looksNow: () => number;
/** What the back end was told: whether there are unsaved edits, and that the program may end. */
declare const told: { unsaved?: boolean; quit?: true };
/** Whether the disk is there and takes anything, and the texts that other programs were given. */
declare const disk: {
  isAway: boolean;
  isOut: boolean;
  isFull: boolean;
  path: string;
  text: string;
  opened: string[];
};

/** Runs in the page: two texts, of which the first takes long to read and everything to write. */
function prepare() {
  const files = ['a', 'b'].map((name, i) => {
    const source = {
      chatId: '4',
      chatName: 'Đạt',
      msgId: name,
      peerId: '4',
      peerName: 'Đạt',
      ts: 2e12,
      direction: name === 'a' ? 'in' : 'out',
    };
    const facts = { name: `${name}.txt`, ext: 'txt', cat: 'text', dir: '/d', rootId: 'r', source };
    return { id: name, path: `/d/${name}.txt`, size: 1, mtimeMs: 2e12 - i, ...facts };
  });
  const asked: Record<string, () => void> = {};
  const wait = (what: string) =>
    new Promise<void>(done => {
      asked[what] = done;
    });
  const told: { unsaved?: boolean; quit?: true } = {};
  const disk = { isAway: false, isOut: false, isFull: false, path: '', text: '', opened: [] as string[] };
  Object.assign(globalThis, { asked, told, disk });
  Object.assign(talvero, {
    async setUnsaved(isUnsaved: boolean) {
      told.unsaved = isUnsaved;
    },
    async quit() {
      told.quit = true;
    },
  });
  Object.assign(talvero.fm, {
    getRoots: async () => [{ id: 'r', path: '/d', label: 'd', builtin: false, enabled: true }],
    findAbsentRoots: async () => (disk.isAway ? ['r'] : []),
    getRecent: async () => [],
    touchRecent: async () => ({ ok: true, recent: [] }),
    getCached: async () => null,
    getMeta: async () => ({ stars: [], tags: {}, collections: [] }),
    onChanged(listener: (change: object) => void) {
      const tellChange = (dir?: string, name = 'b.txt') => {
        const removed = dir ? [files[1]!.id] : [];
        const path = `${dir}/${name}`;
        const moved = [{ from: files[1]!.path, to: path }];
        if (dir) files[1] = { ...files[1]!, id: path, dir, name, path };
        listener({ upserted: [files[1]], removed, reason: 'watch', ...(dir && { moved }) });
      };
      Object.assign(globalThis, { tellChange });
    },
    findDuplicates: async () => ({ groups: [], reclaimable: 0 }),
    scan: async () => ({ files, scannedAt: 1, truncated: false }),
    async readText(path: string) {
      if (path === '/d/a.txt') await wait('read');
      return { ok: true, text: path, mtimeMs: files.find(file => file.path === path)!.mtimeMs };
    },
    async open() {
      disk.opened.push(disk.text);
      return { ok: true };
    },
    async writeText(path: string, text: string) {
      if (disk.isAway) return { ok: false, error: 'notFound' };
      if (disk.isOut) return { ok: false, error: 'denied' };
      if (disk.isFull) return { ok: false, error: 'busy' };
      Object.assign(disk, { path, text });
      files[1] = { ...files[1]!, mtimeMs: 2.1e12 };
      await wait('write');
      return { ok: true, mtimeMs: 2.1e12 };
    },
    stat: async (path: string) => ({ ok: true, ...files.find(file => file.path === path) }),
    recv: {
      ...talvero.fm.recv,
      editedTs: async (id: string) => (id === 'b' && disk.text ? 2.1e12 : null),
      stat: async () => ({ ok: true, size: 1, mtimeMs: 1 }),
      readText: async () => ({ ok: true, text: '185000', mtimeMs: 1 }),
    },
  });
}

test('what comes late changes nothing that is newer', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, prepare);
  await page.click('#railChat');
  await page.click('#chatList [data-chat="4"]');
  await page.click('#railFiles');
  await page.locator('.file-row').first().click();
  await page.locator('.file-row').last().click();
  await page.click('#filesHead [data-do="edit"]');
  const field = page.locator('#filesBody textarea');
  /** Ends it as soon as the page has asked. */
  const finish = (what: 'read' | 'write') =>
    page.waitForFunction(what => {
      const end = asked[what];
      delete asked[what];
      end?.();
      return !!end;
    }, what);

  await t.test('a document that is opened after another one', async () => {
    await field.waitFor();
    await finish('read');
    await page.waitForTimeout(50);
    assert.deepEqual([await field.count(), await field.inputValue()], [1, '/d/b.txt']);
  });

  await t.test('the news of a save that is still at work', async () => {
    await field.fill('mine');
    await page.keyboard.press('Control+s');
    await page.evaluate(() => tellChange());
    await page.waitForTimeout(300);
    await finish('write');
    await toast(page, 'Saved');
    await toast(page, 'The others still have the earlier version');
    const origin = page.locator('.head-origin', { hasText: /Sent to .*Đạt/ });
    await origin.filter({ hasText: 'Changed since' }).waitFor();
    const sendAs = (msgId: string) =>
      page.evaluate(async msgId => {
        const { files } = await talvero.fm.scan();
        files[1] = { ...files[1], source: { ...files[1].source, msgId } };
        tellChange();
      }, msgId);
    await sendAs('again');
    await origin.filter({ hasNotText: 'Changed since' }).waitFor();
    await sendAs('b');
    await origin.filter({ hasText: 'Changed since' }).waitFor();
    assert.equal(await page.locator('.fv-banner:visible').count(), 0);
    assert.equal(await field.inputValue(), 'mine');
    await page.locator('[data-do="save"]:disabled').waitFor();
  });

  await t.test('whoever leaves a document that is being saved is asked only about newer text', async () => {
    const other = page.locator('.file-row', { hasText: 'a.txt' });
    const question = page.locator('#modalOverlay .dialog-actions button');
    await field.fill('one');
    await page.keyboard.press('Control+s');
    await other.click();
    await field.fill('two');
    assert.equal(await question.count(), 0);
    await finish('write');
    await question.first().click();
    assert.equal(await field.inputValue(), 'two');

    // Meanwhile keys in the list mean the document that was chosen there; whoever comes back stays.
    const same = page.locator('.file-row', { hasText: 'b.txt' });
    await field.press('Control+s');
    await other.click();
    await page.keyboard.press('Delete');
    await page.locator('#modalOverlay', { hasText: 'a.txt' }).waitFor();
    await question.first().click();
    await same.click();
    await finish('write');
    await page.locator('[data-do="save"]:disabled').waitFor();
    await page.waitForTimeout(50);
    assert.equal(await field.inputValue(), 'two');

    // Newer text may be saved as well by then.
    await field.fill('three');
    await field.dispatchEvent('keydown', { key: 'ห', code: 'KeyS', ctrlKey: true }); // while Thai is typed
    await other.click();
    await field.fill('four');
    await field.press('Control+s');
    await finish('write');
    await finish('write');
    await finish('read');
    await eventually(async () => assert.equal(await field.inputValue(), '/d/a.txt'));
    await same.click();
    await page.click('#filesHead [data-do="edit"]');
  });

  await t.test('what other programs, colleagues and the AI get is saved first', async () => {
    const openElsewhere = async () => {
      await page.click('#filesHead [data-do="more"]');
      await page.locator('.menu-item').first().click();
    };
    await field.fill('new price');
    await page.evaluate(() => {
      disk.isFull = true;
    });
    await openElsewhere();
    await page.getByRole('alert').waitFor();
    await page.click('#filesHead [data-do="send"]');
    await page.waitForTimeout(100);
    assert.equal(await page.locator('.dialog').count(), 0);
    await page.evaluate(() => {
      disk.isFull = false;
    });
    await openElsewhere();
    await finish('write');
    await page.waitForFunction(() => disk.opened.length);
    assert.deepEqual(await page.evaluate(() => disk.opened), ['new price']);
    // Both clicks of a double click wait for the save, and one question comes of them.
    await field.fill('last price');
    await page.dblclick('#filesHead [data-do="send"]');
    await finish('write');
    await page.locator('.dialog button').first().click();
    await page.waitForTimeout(100);
    assert.equal(await page.locator('.dialog').count(), 0);

    await page.evaluate(() => {
      talvero.fm.ai.run = async () => ({ ok: true, text: `Sum of ${disk.text}` });
    });
    await field.fill('summed price');
    await page.click('#filesHead [data-do="assistant"]');
    await page.click('[data-kind="summary"]');
    await finish('write');
    await page.locator('#docAiText', { hasText: 'Sum of summed price' }).waitFor();

    await page.evaluate(() => {
      const { writeText } = talvero.fm;
      talvero.fm.writeText = async () => {
        talvero.fm.writeText = writeText;
        return { ok: false, error: 'conflict' };
      };
    });
    await field.fill('doubtful price');
    await page.click('[data-kind="summary"]');
    await page.getByText('This goes on once the changes are saved').waitFor();
    await page.getByRole('button', { name: 'Overwrite' }).click();
    await finish('write');
    await page.locator('#docAiText', { hasText: 'Sum of doubtful price' }).waitFor();
    await page.click('#filesHead [data-do="assistant"]');
  });

  await t.test(
    'a folder that is away, or out of the list, is named, and nothing is to be saved anew there',
    async () => {
      await field.fill('for later');
      await page.evaluate(() => {
        disk.isAway = true;
      });
      await page.keyboard.press('Control+s');
      await page.locator('.fv-banner', { hasText: 'reached right now: /d' }).waitFor();
      assert.equal(await page.getByRole('button', { name: 'Save here again' }).count(), 0);
      await page.evaluate(() => Object.assign(disk, { isAway: false, isOut: true }));
      await page.keyboard.press('Control+s');
      await page.locator('.fv-banner', { hasText: "/d isn't among" }).waitFor();
      await page.evaluate(() => {
        disk.isOut = false;
      });
    },
  );

  await t.test('whoever leaves can save first, and stays with what nothing takes', async () => {
    const save = page.locator('#modalOverlay').getByRole('button', { name: 'Save', exact: true });
    await field.fill('to be kept');
    await page.click('#railChat');
    await save.waitFor();
    await page.keyboard.press('Space'); // it may be meant for the text
    await save.waitFor({ state: 'detached' });
    assert.equal(await field.inputValue(), 'to be kept');
    await page.evaluate(() => {
      disk.isFull = true;
    });
    await page.click('#railChat');
    await save.click();
    await page.locator('.fv-banner', { hasText: 'another app is using it' }).waitFor();
    assert.equal(await field.inputValue(), 'to be kept');
    await page.evaluate(() => {
      disk.isFull = false;
      const { writeText } = talvero.fm;
      talvero.fm.writeText = async () => {
        talvero.fm.writeText = writeText;
        return { ok: false, error: 'conflict' };
      };
    });
    // The save has a question of its own; who writes on before they answer is no longer about to leave.
    await page.click('#railChat');
    await save.click();
    const overwrite = page.getByRole('button', { name: 'Overwrite' });
    await overwrite.waitFor();
    await field.fill('to be kept, too');
    await overwrite.click();
    await finish('write');
    await page.locator('[data-do="save"]:disabled').waitFor();
    await page.waitForTimeout(50);
    assert.equal(await field.isVisible(), true);

    await field.fill('to be kept');
    await page.click('#railChat');
    await save.click();
    await finish('write');
    await page.locator('#filesBody').waitFor({ state: 'hidden' });
    assert.equal(await page.evaluate(() => disk.text), 'to be kept');
    await page.click('#railFiles');
    assert.equal(await field.inputValue(), 'to be kept');
  });

  await t.test('a click on Save leaves the caret where it was, and nothing to discard', async () => {
    await field.fill('mine');
    await page.click('#filesHead [data-do="save"]');
    await finish('write');
    await page.getByRole('button', { name: 'Done editing' }).waitFor();
    await page.keyboard.type('!');
    assert.equal(await field.inputValue(), 'mine!');
    await page.getByRole('button', { name: 'Discard changes' }).click();
    assert.equal(await page.locator('#modalOverlay .dialog-actions button').count(), 2);
    // Whoever wanted to undo a slip reads what does that.
    await page.locator('#modalOverlay', { hasText: 'since the last save will be lost' }).waitFor();
    await page.getByRole('button', { name: 'Keep editing' }).click();
    await page.keyboard.press('Control+z');
    assert.equal(await field.inputValue(), 'mine');
    await page.keyboard.type('!?');
    assert.equal(await field.inputValue(), 'mine!?');
  });

  await t.test('a document stays open under its new name, or that of its folder', async () => {
    await page.keyboard.press('Control+s');
    await finish('write');
    await page.locator('[data-do="save"]:disabled').waitFor();
    const path = page.locator('.head-path');
    await page.evaluate(() => tellChange('/new'));
    await path.getByText('/new/b.txt').waitFor();
    // What is being typed stays, and is saved there.
    await field.fill('mine');
    await page.evaluate(() => tellChange('/new', 'c.txt'));
    await path.getByText('/new/c.txt').waitFor();
    assert.equal(await field.inputValue(), 'mine');
    await page.keyboard.press('Control+s');
    await finish('write');
    await page.locator('[data-do="save"]:disabled').waitFor();
    assert.deepEqual(await page.evaluate(() => [disk.path, disk.text]), ['/new/c.txt', 'mine']);
  });

  await t.test('what would take unsaved edits: a new start, or the end of the program', async () => {
    await field.fill('unsaved');
    const [question] = await Promise.all([
      page.waitForEvent('dialog'),
      page.evaluate(() => void setTimeout(() => location.reload())),
    ]);
    assert.equal(question.type(), 'beforeunload');
    await question.dismiss();

    const stay = page.locator('#modalOverlay .dialog-actions button').first();
    await page.locator('.file-row', { hasText: 'c.txt' }).hover();
    await page.click('.file-row [data-do="trash"]');
    await page.locator('#modalOverlay', { hasText: 'Your unsaved changes will be lost.' }).waitFor();
    await stay.click();
    await page.click('#filesHead [data-do="chat"]');
    await stay.click();
    await page.waitForTimeout(50);
    assert.equal(
      await page.getByText("This message can't be found. It may have been deleted, or be too old.").count(),
      0,
      'nobody looks for it behind the document',
    );

    await tell('onQuitting');
    await stay.click();
    assert.deepEqual(await page.evaluate(() => told), { unsaved: true });

    await tell('onUpdateAvailable', {
      available: true,
      version: '2.0.0',
      current: '1.0.0',
      mandatory: false,
      url: '',
    });
    await tell('onUpdateProgress', { status: 'ready' });
    await page.click('#updateAction');
    await stay.click();

    await page.click('#railAvatar');
    await page.click('#settingsBtn');
    await page.click('#settingsLanguage');
    await page.keyboard.press('ArrowDown');
    const change = page.getByRole('button', { name: 'OK', exact: true });
    await change.click();
    await stay.click();
    assert.equal(await field.inputValue(), 'unsaved');
    await change.click();
    const loaded = page.waitForEvent('load');
    await page.locator('#modalOverlay .danger').click();
    await loaded;
    // Now there is nothing to decide. The page may not listen yet.
    while (!(await page.evaluate(() => told.quit))) await tell('onQuitting');
  });
});

test('a drive that takes nothing for long keeps nobody at a document', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'b.txt' }).click();
  await page.click('#filesHead [data-do="edit"]');
  await page.locator('#filesBody textarea').fill('new');
  await page.keyboard.press('Control+s');
  await stopClock(page);
  await page.locator('.file-row', { hasText: 'a.txt' }).click();
  await page.clock.runFor(9000);
  const question = page.getByText('Discard unsaved changes?');
  assert.equal(await question.count(), 0);
  await page.clock.runFor(2000);
  await question.waitFor();
});

test('whoever edits an old document again comes to the copy with their changes', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(() => {
    const names = ['Đơn.odt', 'Đơn (converted).docx', 'Đơn (đã chuyển) (2).docx', 'Đơn (converted) cũ.docx'];
    const files = names.map((name, i) => {
      const facts = { ext: name.split('.')[1], cat: 'doc', dir: '/d', rootId: 'r', size: 1 };
      return { id: `${i}`, name, path: `/d/${name}`, mtimeMs: 1e12 + 9e3 * i, ...facts };
    });
    talvero.fm.scan = async () => ({ files, scannedAt: 1, truncated: false });
    talvero.fm.readBinary = async () => ({ ok: false, error: 'busy' });
  });
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'Đơn.odt' }).click();
  await page.click('#filesHead [data-do="edit"]');
  await page.locator('.dialog', { hasText: '“Đơn (đã chuyển) (2).docx” was already made' }).waitFor();
  await page.getByRole('button', { name: 'Go on editing' }).click();
  await page.locator('#filesHead h2', { hasText: 'Đơn (đã chuyển) (2).docx' }).waitFor();

  // Nor does the old one go to a colleague unasked, unless both are to go.
  const send = async (...names: string[]) => {
    for (const name of names)
      await page.locator('.file-row', { hasText: name }).locator('.file-lead').click();
    await page.click('#filesSend');
  };
  const choice = page.locator('.dialog', { has: page.locator('.chat-choice') });
  const question = page.locator('.dialog', { hasText: '“Đơn (đã chuyển) (2).docx” is a newer version' });
  await send('Đơn.odt');
  await question.getByRole('button', { name: 'The new version' }).click();
  await choice.getByText('Đơn (đã chuyển) (2).docx').waitFor();
  await choice.getByRole('button', { name: 'Cancel' }).click();
  await send('Đơn (đã chuyển) (2).docx');
  await choice.getByText('2 files').waitFor();
  await choice.getByRole('button', { name: 'Cancel' }).click();
});

test('whoever wants to change what was sent is asked whether they mean their own document', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(() => {
    const minute = 1_000_000_020_000;
    const places: [dir: string, name: string, mtimeMs: number, direction?: string, original?: string][] = [
      ['/d/Talvero/Đạt', 'Kho (1).txt', minute - 1, 'out'],
      ['/d/Talvero/Đạt', 'Kho.txt', 3e12, 'in'],
      ['/d/Talvero/Đạt', 'Giá.txt', 1e12, 'out'],
      ['/d/Talvero/Notes', 'Kho.txt', 1e12 - 1],
      ['/d/2026', 'Kho.txt', 2e12],
      ['/d/2027', 'Kho.txt', minute],
      ['/d/Talvero/Đạt', 'Tồn (1).txt', 1e12, 'out'],
      ['/d/2027', 'Tồn.txt', 3e12],
      ['/d/2027', 'Tồn (1).txt', 2e12],
      ['/d/Talvero/Đạt', 'Sổ.txt', 1e12, 'out', '/d/2027/QT001.txt'],
      ['/d/2027', 'QT001.txt', 1e12],
      ['/d/Talvero/Đạt', 'Báo giá An.txt', 1e12, 'out', '/d/2027/Báo giá Hà.txt'],
      ['/d/2027', 'Báo giá Hà.txt', 2e12],
      ['/d/2026', 'Sổ.txt', 1e12],
      ['/d/Talvero/Đạt', 'Thuế.txt', 1e12, 'out', '/d/Talvero/Mai/Thuế.txt'],
      ['/d/Talvero/Mai', 'Thuế.txt', 2e12, 'in'],
      ['/d/2026', 'Thuế.txt', 1e12],
      ['/d/Talvero/Hà', 'Đơn.txt', 1e12, 'out', '/d/Talvero/Mai/Đơn mới.txt'],
      ['/d/Talvero/Mai', 'Đơn mới.txt', 9e11, 'out'],
      ['/d/Talvero/Hà', 'Lương.txt', 1e12, 'out', '/outside/Lương.txt'],
      ['/d/Talvero/Hà', 'Bảng (3).txt', 1e12 - 1, 'out'],
      ['/d/2027', 'Bảng (2).txt', 1e12],
      ['/d/2027', 'Bảng.txt', 3e12],
      ['/d/Talvero/Hà', 'Thầu.txt', 1e12, 'out'],
      ['/d/2027', 'Thầu.txt', 2e12, 'in'],
      ['/d/Talvero/Đạt', 'Vé.txt', 1e12, 'out', '/d/2026/Vé.txt'],
      ['/d/2027', 'Vé.txt', 2e12],
      ['/outside', 'Lương.txt', 2e12],
    ];
    const files = places.map(([dir, name, mtimeMs, direction]) => {
      const rootId = dir === '/outside' ? '' : 'r';
      const facts = { name, dir, mtimeMs, ext: 'txt', cat: 'text', rootId, size: 1 };
      const source = direction && {
        chatId: '4',
        chatName: 'Đạt',
        msgId: 'm',
        peerId: '4',
        direction,
        isRecalled: name === 'Kho (1).txt',
        isKept: dir === '/d/2027',
      };
      return { id: `${dir}/${name}`, path: `${dir}/${name}`, ...facts, ...(source && { source }) };
    });
    const listed = files.filter(({ rootId }) => rootId);
    talvero.fm.scan = async () => ({ files: listed, scannedAt: 1, truncated: false });
    talvero.fm.originalOf = async (path: string) => {
      const original = places.find(([dir, name]) => `${dir}/${name}` === path)![4];
      return files.find(file => file.path === original) ?? (original ? 'gone' : null);
    };
    talvero.fm.readText = async (path: string) => ({ ok: true, text: path, mtimeMs: 1 });
    talvero.fm.open = async (path: string) => ({ ok: disk.opened.push(path) > 0 });
  });
  const question = page.locator('.dialog', { hasText: 'This is the copy that was sent' });
  const field = page.locator('#filesBody textarea');
  const show = async (path: string) => {
    await page.locator(`.file-row[data-key="${path}"]`).click();
    await page.locator('#filesHead .head-path', { hasText: path }).waitFor();
  };
  const edit = async (path: string) => {
    await show(path);
    await page.click('#filesHead [data-do="edit"]');
  };
  const openOutside = async () => {
    await page.click('#filesHead [data-do="more"]');
    await page.getByRole('menuitem', { name: 'Open with app' }).click();
  };
  await page.click('#railFiles');
  for (const name of ['Kho.txt', 'Giá.txt', 'Vé.txt']) {
    const path = `/d/Talvero/Đạt/${name}`;
    await edit(path);
    await field.waitFor();
    assert.equal(
      await question.count(),
      0,
      'it is the only one, or somebody else’s, or its original is gone',
    );
  }
  for (const [path, original, likely = 'My own file'] of [
    ['/d/Talvero/Đạt/Sổ.txt', 'Your own file: QT001.txt · 2027'], // it was renamed since
    ['/d/Talvero/Đạt/Báo giá An.txt', 'Your own file: Báo giá Hà.txt', ''], // and written anew, for whomever
    ['/d/Talvero/Đạt/Thuế.txt', 'The file you received: Thuế.txt · From Trần Quốc Đạt', 'The received file'],
    ['/d/Talvero/Hà/Bảng (3).txt', 'Your own file: Bảng (2).txt'], // it was moved since
    ['/d/Talvero/Hà/Thầu.txt', 'Your own file: Thầu.txt · 2027'], // it was received, kept there and worked on
    // Made beside a received one, and sent from there; then the copy was corrected.
    ['/d/Talvero/Hà/Đơn.txt', 'Your own file: Đơn mới.txt', 'The sent copy'],
  ] as const) {
    await edit(path);
    await question.getByText(original).waitFor();
    assert.deepEqual(await question.locator('.solid').allInnerTexts(), likely ? [likely] : []);
    await question.getByRole('button', { name: 'Cancel' }).click();
  }
  for (const [answer, path] of [
    ['My own file', '/d/2027/Kho.txt'],
    ['The sent copy', '/d/Talvero/Đạt/Kho (1).txt'],
  ] as const) {
    await edit('/d/Talvero/Đạt/Kho (1).txt');
    await question.getByText('Your own file: Kho.txt · 2027').waitFor();
    const [own, copy] = (await question.innerText()).match(/\d\d:\d\d/g)!;
    assert.equal(own, copy);
    await question.getByRole('button', { name: answer }).click();
    await field.waitFor();
    assert.equal(await field.inputValue(), path);
  }

  await openOutside(); // they have just said that they mean the copy
  await edit('/d/Talvero/Hà/Lương.txt');
  await question.getByRole('button', { name: 'My own file' }).click();
  await toast(page, '“Lương.txt” is outside the folders in Documents');
  await show('/d/Talvero/Đạt/Tồn (1).txt');
  await openOutside();
  // The other program reads the file itself, however long that takes here.
  await page.evaluate(() => {
    const { readText } = talvero.fm;
    talvero.fm.readText = (path: string) =>
      path === '/d/2027/Tồn (1).txt' ? new Promise(() => {}) : readText(path);
  });
  await question.getByRole('button', { name: 'My own file' }).click();
  await page.locator('#filesHead .head-path', { hasText: '/d/2027/Tồn (1).txt' }).waitFor();
  await eventually(async () =>
    assert.deepEqual(await page.evaluate(() => disk.opened), [
      '/d/Talvero/Đạt/Kho (1).txt',
      '/outside/Lương.txt',
      '/d/2027/Tồn (1).txt',
    ]),
  );

  // A copy goes out again without a question, unless their own is newer.
  const send = async (path: string) => {
    const sent = page.locator(`.file-row[data-key="${path}"]`);
    await sent.hover();
    await sent.locator('[data-do="send"]').click();
  };
  const choice = page.locator('.dialog', { has: page.locator('.chat-choice') });
  await send('/d/Talvero/Đạt/Kho (1).txt');
  await choice.getByText('Recalled · Sent to Trần Quốc Đạt').waitFor();
  await choice.getByRole('button', { name: 'Cancel' }).click();
  await send('/d/Talvero/Đạt/Tồn (1).txt');
  await question.getByRole('button', { name: 'My own file' }).click();
  await choice.getByText('Tồn (1).txt (/d/2027)').waitFor();
  await choice.getByRole('button', { name: 'Cancel' }).click();
  await send('/d/Talvero/Đạt/Thuế.txt');
  await question.getByRole('button', { name: 'The received file' }).click();
  await choice.getByText('Thuế.txt (/d/Talvero/Mai)').waitFor();
  await choice.getByRole('button', { name: 'Cancel' }).click();

  // Whoever opens another one while their own is on its way only reads that.
  await page.evaluate(() => {
    const { readText } = talvero.fm;
    talvero.fm.readText = async (path: string) => {
      if (path === '/d/2027/Kho.txt') await new Promise(answer => setTimeout(answer, 300));
      return readText(path);
    };
  });
  await edit('/d/Talvero/Đạt/Kho (1).txt');
  await question.getByRole('button', { name: 'My own file' }).click();
  await show('/d/Talvero/Đạt/Giá.txt');
  await page.waitForTimeout(500);
  assert.ok(await page.locator('#filesHead [data-do="edit"]').isVisible());
});

test('from the chat, too, no outdated copy goes to a colleague or another program unasked', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, prepare);
  await page.evaluate(() => {
    const facts = { name: 'Giá.txt', ext: 'txt', cat: 'text', rootId: 'r', size: 1 };
    const own = { ...facts, id: 'own', dir: '/d', path: '/d/Giá.txt', mtimeMs: 2e12 };
    const source = { chatId: '4', chatName: 'Đạt', msgId: 'sent', peerId: '', direction: 'out' };
    const copy = { ...facts, id: 'copy', dir: '/d/Đạt', path: '/d/Đạt/Giá.txt', mtimeMs: 1e12, source };
    talvero.fm.recv.locate = async () => copy;
    talvero.fm.originalOf = async () => own;
    talvero.fm.open = async (path: string) => ({ ok: disk.opened.push(path) > 0 });
    talvero.openFile = async (id: string) => void disk.opened.push(id);
    talvero.sendFiles = async (_: string, paths: string[]) => void disk.opened.push(`sent ${paths}`);
    talvero.forwardMessage = async (id: string) => void disk.opened.push(`forwarded ${id}`);
  });
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('sent', { name: 'Giá.txt', path: '/d/Đạt/Giá.txt' }, { out: true }));
  const question = page.locator('.dialog', { hasText: 'This is the copy that was sent' });
  await page.locator('[data-id="sent"] .file-main').click();
  for (const answer of ['Cancel', 'The sent copy', 'My own file']) {
    await page.locator('.sheet').getByRole('button', { name: 'Open with app' }).click();
    await question.getByRole('button', { name: answer }).click();
  }
  await page.keyboard.press('Escape');
  for (const answer of ['Cancel', 'The sent copy', 'My own file']) {
    await page.locator('[data-id="sent"] .bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Forward' }).click();
    await question.getByRole('button', { name: answer }).click();
    if (answer === 'Cancel') continue;
    await page.locator('.dialog .chat-choice').first().click();
    await page.locator('.dialog').getByRole('button', { name: 'Send' }).click();
  }
  await eventually(async () =>
    assert.deepEqual(await page.evaluate(() => disk.opened), [
      'sent',
      '/d/Giá.txt',
      'forwarded sent',
      'sent /d/Giá.txt',
    ]),
  );
});

test('who forwards an old document that they have changed in two ways is asked once for each', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, prepare);
  await page.evaluate(() => {
    const entry = (name: string, dir: string, mtimeMs: number) => {
      const facts = { ext: name.split('.')[1], cat: 'doc', rootId: 'r', size: 1 };
      return { id: `${dir} ${name}`, name, dir, path: `${dir}/${name}`, mtimeMs, ...facts };
    };
    const own = entry('Đơn.doc', '/d', 2e12);
    const files = [own, entry('Đơn (converted).docx', '/d', 3e12)];
    const source = { chatId: '4', chatName: 'Đạt', msgId: 'sent', peerId: '', direction: 'out' };
    talvero.fm.scan = async () => ({ files, scannedAt: 1, truncated: false });
    talvero.fm.recv.locate = async () => ({ ...entry('Đơn.doc', '/d/Đạt', 1e12), source });
    talvero.fm.originalOf = async () => own;
  });
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'Đơn.doc' }).waitFor();
  await page.click('#railChat');
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('sent', { name: 'Đơn.doc', path: '/d/Đạt/Đơn.doc' }, { out: true }));
  await page.locator('[data-id="sent"] .bubble').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Forward' }).click();
  await page.getByRole('button', { name: 'My own file' }).click();
  await page.getByRole('button', { name: 'The old version' }).click();
  await page.locator('.dialog .chat-choice').first().waitFor();
});

test("what can't be saved isn't written in for nothing", { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(() => {
    talvero.fm.isReadOnly = async () => true;
  });
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'b.txt' }).click();
  const edit = page.locator('#filesHead [data-do="edit"]');
  await edit.click();
  await toast(page, 'This file is read-only');
  await edit.waitFor();
});

test('a document that another program put aside for a moment is there again', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'b.txt' }).click();
  await page.click('#filesHead [data-do="edit"]');
  await page.evaluate(() => {
    const { stat } = talvero.fm;
    let looks = 0;
    talvero.fm.stat = async (path: string) => {
      looks++;
      return disk.isAway ? { ok: false, error: 'notFound' } : stat(path);
    };
    Object.assign(globalThis, { looksNow: () => looks });
    disk.isAway = true;
    let minutes = 0;
    performance.now = () => ++minutes * 60_000;
  });
  // However often they come back meanwhile, the disk is asked only now and then.
  for (let i = 0; i < 3; i++) {
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.locator('#filesGone').waitFor();
  }
  const before = await page.evaluate(() => looksNow());
  await page.waitForTimeout(2500);
  assert.equal(await page.evaluate(() => looksNow()), before + 1);
  await page.evaluate(() => {
    disk.isAway = false;
  });
  await page.locator('#filesGone').waitFor({ state: 'hidden' });
});

test('neither editing nor its first key moves the document from where the next click aims', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare, () => {
    const texts = new XMLHttpRequest();
    texts.open('GET', '/locales/pt.json', false); // the longest ones
    texts.send();
    const data = { locale: 'pt', dicts: { pt: JSON.parse(texts.responseText) } };
    talvero.getLocaleData = () => data;
  });
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'b.txt' }).click();
  const places = () =>
    page.evaluate(() =>
      ['.head-facts', '.head-actions', '.document-host'].map(
        part => document.querySelector(`#filesView ${part}`)!.getBoundingClientRect().top,
      ),
    );
  const width = () => page.locator('.head-actions').evaluate(element => element.clientWidth);
  const end = page.locator('[data-do="discard"]');
  await page.locator('#filesHead [data-do="edit"]').waitFor();
  const seen = await places();
  assert.equal(seen[0], seen[1], 'no button goes into another line');
  for (const dated of ['.head-meta', '.head-origin > span']) {
    const isSeenWhole = page.locator(dated).evaluate(facts => {
      const range = document.createRange();
      range.selectNodeContents(facts);
      const { right, y } = range.getBoundingClientRect();
      const isCut = getComputedStyle(facts).overflowX !== 'visible' && facts.scrollWidth > facts.clientWidth;
      return !isCut && facts.contains(document.elementFromPoint(right - 2, y + 5));
    });
    assert.ok(await isSeenWhole, dated);
  }
  await page.click('#filesHead [data-do="edit"]');
  await end.getByText('Concluir edição').waitFor();
  assert.deepEqual(await places(), seen);
  const before = await width();
  await page.locator('#filesBody textarea').fill('new');
  await end.getByText('Descartar alterações').waitFor();
  assert.deepEqual([await places(), await width()], [seen, before]);
});

test('a look into the chat leaves the document where it is read', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(() => {
    talvero.fm.readText = async () => ({ ok: true, text: 'a line\n'.repeat(500), mtimeMs: 2e12 - 1 });
  });
  const field = page.locator('#filesBody textarea');
  const lookIntoChat = async () => {
    await page.click('#railChat');
    await page.click('#railFiles');
  };
  await page.click('#railFiles');
  await page.locator('.file-row').last().click();
  await field.evaluate(area => area.scrollTo(0, 700));
  await lookIntoChat();
  assert.equal(await field.evaluate(area => area.scrollTop), 700);

  await page.click('#filesHead [data-do="edit"]');
  await lookIntoChat();
  await page.locator('#filesBody textarea:focus').waitFor(); // they write on
  await page.locator('#filesHead').click({ position: { x: 5, y: 5 } }); // beside everything
  await page.locator('#filesBody textarea:focus').waitFor();
  await page.click('#filesHead [data-do="star"]');
  await page.locator('#filesBody textarea:focus').waitFor();
  await field.fill('not to be kept');
  await page.click('#railChat');
  await page.getByRole('button', { name: 'Discard' }).last().click();
  await page.locator('#filesBody').waitFor({ state: 'hidden' });
  await page.click('#railFiles');
  await page.locator('#filesOverview').waitFor();
});

test('keys around the open document are for that one', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  const field = page.locator('#filesBody textarea');
  const readsOn = async (name: string) => {
    await page.keyboard.press('PageDown');
    await eventually(async () => assert.ok((await field.evaluate(area => area.scrollTop)) > 100));
    await page.waitForTimeout(200); // another one would be open by then
    assert.equal(await page.locator('#filesHead h2').innerText(), name);
  };
  await page.click('#railFiles');
  // It may still be on its way.
  await page.locator('.file-row', { hasText: 'a.txt' }).click();
  await page.keyboard.press('PageDown');
  await page.evaluate(() => {
    talvero.fm.readText = async () => ({ ok: true, text: 'a line\n'.repeat(500), mtimeMs: 2e12 - 1 });
    asked.read!();
  });
  await page.locator('#filesBody textarea:focus').waitFor();
  assert.equal(await page.locator('#filesHead h2').innerText(), 'a.txt');

  await page.locator('.file-row', { hasText: 'b.txt' }).click();
  await field.waitFor();
  await readsOn('b.txt');
  await page.fill('#filesSearch', 'a.txt');
  await page.keyboard.press('Enter');
  await page.locator('#filesHead h2', { hasText: 'a.txt' }).waitFor();
  await readsOn('a.txt');
  await page.focus('#filesSearch');
  await page.keyboard.press('F6');
  await page.locator('#filesBody textarea:focus').waitFor();

  // But what stands around it is read, too.
  await page.evaluate(() => {
    const items = Array.from({ length: 30 }, () => ({ type: 'task', title: 'a task' }));
    const text = 'a line\n'.repeat(99);
    talvero.fm.ai.run = async (_: string, kind: string) => ({ ok: true, kind, items, text });
    const versions = Array.from({ length: 30 }, (_, i) => ({ id: `${i}`, ts: i, size: 1 }));
    talvero.fm.listVersions = async () => ({ ok: true, versions, current: { size: 1, mtimeMs: 1 } });
  });
  await page.getByRole('button', { name: 'AI', exact: true }).click();
  for (const [button, part, within, key, from] of [
    ['Summarize', '#docAiText', 'a line', 'PageUp', 'end'],
    ['Extract tasks', '.doc-ai-items', 'a task', 'PageDown', 'top'],
    ['History', '#filesHistory', 'Version history', 'PageDown', 'top'],
  ] as const) {
    await page.getByRole('button', { name: button }).click();
    const read = page.locator(part, { hasText: within });
    await read
      .getByText(within)
      .first()
      .click({ position: { x: 9, y: 9 } });
    const passed = () =>
      read.evaluate(({ scrollTop, scrollHeight, clientHeight }, from) => {
        return from === 'top' ? scrollTop : scrollHeight - clientHeight - scrollTop;
      }, from);
    assert.ok((await passed()) < 1, part);
    await page.keyboard.press(key);
    await eventually(async () => assert.ok((await passed()) > 100, part));
  }
  await page.click('#filesHistory [data-back]');

  await page.click('#filesHead [data-do="edit"]');
  await field.fill('one');
  await page.locator('[data-do="save"]:enabled').waitFor();
  for (const key of ['F6', 'Enter']) await page.keyboard.press(key);
  await page.waitForFunction(() => asked.write);
  await page.evaluate(() => asked.write!());
  await page.locator('[data-do="save"]:disabled').waitFor();
  await page.keyboard.type(' two');
  assert.equal(await field.inputValue(), 'one two');

  // Enter pressed twice answers no question that the first one has led to.
  await page.evaluate(() => {
    const { writeText } = talvero.fm;
    talvero.fm.writeText = async () => {
      talvero.fm.writeText = writeText;
      return { ok: false, error: 'conflict' };
    };
  });
  await page.locator('[data-do="save"]:enabled').waitFor();
  for (const key of ['F6', 'Enter']) await page.keyboard.press(key);
  const overwrite = page.getByRole('button', { name: 'Overwrite' });
  await overwrite.and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Enter');
  await page.waitForTimeout(100);
  assert.ok(await overwrite.isVisible());
});

/** These documents lie there instead. */
const bring = (page: Page, contents: Record<string, Uint8Array>) =>
  page.evaluate(
    contents => {
      const files = Object.keys(contents).map((name, i) => {
        const [ext, cat] = name.endsWith('docx') ? ['docx', 'doc'] : ['xlsx', 'sheet'];
        const facts = { name, ext, cat, dir: '/d', rootId: 'r', size: 1, mtimeMs: 2e12 - i };
        return { id: name, path: `/d/${name}`, ...facts };
      });
      Object.assign(talvero.fm, {
        scan: async () => ({ files, scannedAt: 1, truncated: false }),
        stat: async (path: string) => ({ ok: true, ...files.find(file => file.path === path) }),
        readBinary: async (path: string) => ({
          ok: true,
          data: Uint8Array.from(contents[path.slice(3)]!),
          mtimeMs: files.find(file => file.path === path)!.mtimeMs,
        }),
      });
    },
    Object.fromEntries(Object.entries(contents).map(([name, bytes]) => [name, [...bytes]])),
  );

/** The open document has an older one. */
async function showVersion(page: Page) {
  await page.evaluate(() => {
    const { readBinary } = talvero.fm;
    const versions = [{ id: '1', ts: 1, size: 1 }];
    Object.assign(talvero.fm, {
      listVersions: async () => ({ ok: true, versions, current: { size: 1, mtimeMs: 1 } }),
      readVersion: async (path: string) => ({ ...(await readBinary(path)), kind: 'binary' }),
    });
  });
  await page.click('#filesHead [data-do="history"]');
  await page.locator('[data-version]').click();
}

test('whoever sends a document beside its older version reads which one goes', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await bring(page, { 'a.xlsx': await workbook(), 'b.xlsx': await workbook() });
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'b.xlsx' }).click();
  await showVersion(page);
  const told = page.locator('.dialog', { hasText: 'sends the current version' });
  for (const [name, isTold] of [
    ['a.xlsx', false],
    ['b.xlsx', true],
  ] as const) {
    const row = page.locator('.file-row', { hasText: name });
    await row.hover();
    await row.getByRole('button', { name: 'Send to chat' }).click();
    await page.locator('.dialog', { hasText: name }).waitFor();
    assert.equal(await told.isVisible(), isTold, name);
    await page.locator('.dialog').getByRole('button', { name: 'Cancel' }).click();
  }
});

test('keys that are meant for a sheet never reach its document', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare);
  await bring(page, { 'b.xlsx': await workbook() });
  await page.click('#railFiles');
  await page.locator('.file-row').click();
  const cells = page.locator('.xr-edit');
  const hint = page.locator('.fv-banner', { hasText: 'press Edit' });
  await cells.press('Delete');
  await page.keyboard.press('F6');
  await page.locator('#filesHead [data-do="edit"]:focus').waitFor();
  await hint.getByRole('button', { name: 'Close' }).press('Enter');
  await page.keyboard.press('Delete');
  await hint.waitFor();

  await showVersion(page);
  await page.locator('.version-content .xr-edit').focus();
  await page.keyboard.press('Escape');
  await page.locator('.version-content').waitFor({ state: 'detached' });
  await page.locator('.xr-edit:focus').waitFor();
});

test('F6 leads to all that is open around a document, and Escape closes the newest first', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await bring(page, { 'b.xlsx': await workbook() });
  await page.click('#railFiles');
  await page.locator('.file-row').click();
  const opened = ['#filesHead', '#filesAssistant', '#filesHistory', '.fv-banners .fv-banner'];
  await page.click('#filesHead [data-do="assistant"]');
  await page.click('#filesHead [data-do="history"]');
  // A sheet keeps the Tab key.
  await page.locator('#filesHistory .version:focus').waitFor();
  for (const next of ['.xr-edit', '#filesHead button', '#filesHistory .version', '.xr-edit']) {
    await page.keyboard.press('F6');
    await page.locator(next).and(page.locator(':focus')).waitFor();
  }
  await page.keyboard.press('3');
  while (opened.length) {
    await page.locator('#filesBody textarea:focus').waitFor();
    for (const part of opened) await page.locator(part).waitFor();
    await page.keyboard.press('Escape');
    await page.locator(opened.pop()!).waitFor({ state: 'hidden' });
  }
});

const FIELD = '<w:p><w:r><w:t>Tên: </w:t></w:r><w:fldSimple w:instr="FORMTEXT"/></w:p>';

test('whoever comes back to a letter or a sheet writes on where they were, by keys as by the mouse', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await bring(page, { 'a.docx': await docx(p('Phòng 3') + FIELD + p('Tầng')), 'b.xlsx': await workbook() });
  const byMouse = (button: string) => page.click(button);
  const byKeys = async (button: string) => {
    await page.focus(button);
    await page.keyboard.press('Enter');
  };
  await page.click('#railChat');
  await page.click('#chatList [data-chat="4"]');
  await page.click('#railFiles');
  await page.locator('.file-row', { hasText: 'a.docx' }).click();
  await page.focus('#filesHead [data-do="edit"]');
  await page.keyboard.down('Enter');
  await page.locator('.fv-dx-t:focus').waitFor();
  await page.keyboard.down('Enter'); // held, or pressed twice: it writes nothing
  await page.keyboard.up('Enter');
  // The mouse chooses anew.
  await page.keyboard.press('Shift+End');
  await page.click('#filesSearch');
  await page
    .locator('.fv-dx-t')
    .first()
    .dblclick({ position: { x: 5, y: 5 } });
  assert.equal(await page.evaluate(() => getSelection()!.toString()), 'Phòng');
  // A form's field takes no letter, and neither does the text before it.
  await page.locator('.fv-dx-a').click();
  await page.keyboard.type('An');
  const refusal = page.locator('.fv-banner', { hasText: "can't be filled in" });
  await refusal.waitFor();
  await page.keyboard.press('Escape');
  await refusal.waitFor({ state: 'detached' });
  assert.deepEqual(await page.locator('.fv-dx-t').allTextContents(), ['Phòng 3', 'Tên: ', 'Tầng']);
  const letter = page.locator('.fv-dx-t').last();
  await letter.click();
  await page.keyboard.press('End');
  for (const go of [byMouse, byKeys]) {
    await go('#railChat');
    await page.locator('#msgInput:focus').waitFor();
    await go('#railFiles');
    await page.locator('.fv-dx-t:focus').waitFor();
    assert.equal(await page.evaluate(() => getSelection()!.focusOffset), 'Tầng'.length);
  }
  await page.keyboard.type(' 2');
  await page.click('#railChat');
  await page.getByRole('button', { name: 'Keep editing' }).click();
  await page.keyboard.press('F6');
  await page.locator('#filesHead [data-do="save"]:focus').waitFor();
  await page.keyboard.press('F6');
  await page.keyboard.type(', trái');
  assert.equal(await letter.textContent(), 'Tầng 2, trái');
  await page.click('#filesHead [data-do="discard"]');
  await page.locator('.dialog').getByRole('button', { name: 'Discard' }).click();
  // Whoever ends it reads on.
  await page.locator('.dxr-scroll:focus').waitFor();
  await page.click('#filesHead [data-do="edit"]');
  await page.locator('.fv-dx-t:focus').waitFor();
  await page.getByRole('button', { name: 'Done editing' }).click();
  await page.locator('.dxr-scroll:focus').waitFor();

  await page.locator('.file-row', { hasText: 'b.xlsx' }).click();
  // Beside its versions there is nothing to press.
  await page.locator('.xr-edit').press('3');
  const hint = page.locator('.fv-banner', { hasText: 'press Edit' });
  await hint.waitFor();
  await page.click('#filesHead [data-do="history"]');
  await hint.waitFor({ state: 'detached' });
  await page.locator('#filesHistory .version:focus').waitFor();
  await page.locator('.xr-edit').press('3');
  await hint.filter({ hasText: 'close the version history' }).waitFor();
  await page.click('#filesHistory [data-back]');
  await page.click('#filesHead [data-do="edit"]');
  await page.locator('.xr-edit:focus').waitFor();
  for (const go of [byMouse, byKeys]) {
    await go('#railChat');
    await page.locator('#msgInput:focus').waitFor();
    await go('#railFiles');
    await page.locator('.xr-edit:focus').waitFor();
  }
  // Beside the sheet, too, the arrows are for nothing else.
  await page.focus('#railFiles');
  await page.keyboard.press('ArrowUp');
  await page.waitForTimeout(400);
  await page.locator('#filesHead', { hasText: 'b.xlsx' }).waitFor();
});
