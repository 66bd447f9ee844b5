import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { keepToasts } from '../../../../test/kit/toasts.ts';
import { WITH_FOLDER } from '../../../shared/bridge/drop.ts';

declare const talvero: any;
declare const calls: any[];
declare const toasted: string[];
declare const unsaved: boolean[];
declare const answer: (value: unknown) => void;

/** Two colleagues of the sample data. */
const [DAT, TRANG] = ['4', '5'];
const open = (page: Page, id: string) => page.click(`#chatList [data-chat="${id}"]`);
const text = (page: Page) => page.inputValue('#msgInput');
const skip = withoutBrowser;

test('a text that could not be sent comes back, to where it was written', { skip }, async t => {
  const { page } = await openScripted(t, () => {
    talvero.send = () =>
      new Promise(resolve => {
        (globalThis as any).answer = resolve;
      });
  });
  await open(page, DAT!);
  await page.locator('#messages .bubble').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply' }).click();
  await page.keyboard.type('one');
  await page.click('#sendBtn'); // and writing goes on
  assert.equal(await text(page), '');
  await page.keyboard.type('two');
  await page.evaluate(() => answer(null));
  await page.getByText('back in the message box').waitFor();
  assert.equal(await text(page), 'one\ntwo');
  assert.ok(await page.isVisible('#replyBar'));

  await page.keyboard.press('Enter');
  await open(page, TRANG!);
  await page.fill('#msgInput', 'other');
  await page.evaluate(() => answer(null));
  await page.getByText('kept there as a draft').waitFor();
  assert.equal(await text(page), 'other');
  await open(page, DAT!);
  assert.equal(await text(page), 'one\ntwo');
});

const choose = async (message: Locator, entry: string) => {
  await message.locator('.bubble').click({ button: 'right' });
  await message.page().getByRole('menuitem', { name: entry }).click();
};

test('what is being written outlives the message it was for, and a reload', { skip }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    talvero.editMessage = async () => void calls.push('edit');
  });
  const takeBack = async (message: Locator) =>
    tell('onMessageDeleted', { peerId: DAT!, id: (await message.getAttribute('data-id'))! });
  await open(page, DAT!);
  await page.keyboard.type('first');
  await page.keyboard.press('Enter');
  const own = page.locator('#messages .msg-row', { hasText: 'first' });
  await page.keyboard.type('later');
  await choose(own, 'Edit');
  await page.keyboard.press('Enter');
  await page.click('#sendBtn'); // some press it after the Enter key, too
  assert.equal(await text(page), 'later', 'only the edit was meant');
  assert.deepEqual(await page.evaluate(() => calls), [], 'nothing was changed');
  await choose(own, 'Edit');
  await page.fill('#msgInput', 'first, but better');
  await page.keyboard.press('Escape');
  await open(page, TRANG!);
  assert.equal(await text(page), '');
  await open(page, DAT!); // who has only looked something up goes on
  assert.equal(await text(page), 'first, but better');
  await takeBack(own);
  await page.locator('#editBar').waitFor({ state: 'detached' });
  assert.equal(await text(page), 'first, but better\nlater');

  // The computer may restart while its user is away.
  const kept = await page.evaluate(() => {
    dispatchEvent(new Event('blur'));
    return localStorage.getItem('talvero-drafts');
  });
  assert.match(kept!, /first, but better/);
  // So it may while the user writes without a pause, or right after a message was sent.
  const [whileWriting, afterSending] = await page.evaluate(async () => {
    const field = document.getElementById('msgInput') as HTMLTextAreaElement;
    const { value } = field;
    const wait = (ms = 0) => new Promise(done => setTimeout(done, ms));
    const press = (type: string, key: string) =>
      field.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true, cancelable: true }));
    for (let i = 0; i < 15; i++) {
      field.value += ' on';
      press('keyup', 'n');
      await wait(100);
    }
    const kept = () => localStorage.getItem('talvero-drafts')!;
    const steps = [kept()];
    press('keydown', 'Enter');
    await wait();
    steps.push(kept());
    field.value = value;
    return steps;
  });
  assert.match(whileWriting!, /better\\nlater on on/);
  assert.doesNotMatch(afterSending!, /better/);

  // The Escape key leaves the reply or the edit, and nothing else.
  await choose(page.locator('#messages .msg-row:not(.out)[data-id]').last(), 'Reply');
  await page.keyboard.press('Escape');
  await page.locator('#replyBar').waitFor({ state: 'detached' });
  assert.equal(await text(page), 'first, but better\nlater');

  // Who comes back to the chat writes on.
  await page.click('#railCalendar');
  await page.click('#railChat');
  await page.keyboard.type('!');
  assert.equal(await text(page), 'first, but better\nlater!');
  await page.keyboard.press('Backspace');

  // Whatever else of the chat was pressed, whoever writes on means the next message.
  await page.click('#chatInfo .avatar');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.keyboard.type('?');
  await page.click('#rpClose');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('.');
  assert.equal(await text(page), 'first, but better\nlater?.');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');

  // Its author takes back what is being answered: the quote would tell it again.
  const answered = page.locator('#messages .msg-row:not(.out)[data-id]').last();
  await choose(answered, 'Reply');
  await takeBack(answered);
  await page.locator('#replyBar').waitFor({ state: 'detached' });

  const message = page.locator('#messages .msg-row:not(:has(.recalled), .service)').last();
  const refId = (await message.getAttribute('data-id'))!;
  await choose(message, 'Pin');
  await tell('onPinned', { chatId: DAT!, refId, on: true });
  await page.click('#pinBar [data-unpin]');
  await tell('onPinned', { chatId: DAT!, refId, on: false });
  await page.locator('#msgInput:focus').waitFor();

  // The focus goes to the next message, and what is typed there is written.
  const rows = page.locator('#messages .msg-row');
  const count = await rows.count();
  await message.focus();
  await choose(message, 'Delete for me');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete for me' }).click();
  await eventually(async () => assert.equal(await rows.count(), count - 1));
  await page.locator('.msg-row:focus').waitFor();
  await page.keyboard.type('!');
  assert.equal(await text(page), 'first, but better\nlater!');

  await page.reload();
  await open(page, DAT!);
  assert.equal(await text(page), 'first, but better\nlater!');
});

test('a reply waits with its text while something else is looked up', { skip }, async t => {
  const { page, tell } = await openScripted(t);
  const quote = page.locator('#replyBar');
  const elsewhere = async (meanwhile: () => Promise<unknown> = async () => {}) => {
    await open(page, TRANG!);
    assert.deepEqual([await text(page), await quote.count()], ['', 0]);
    await meanwhile();
    await open(page, DAT!);
  };
  await open(page, DAT!);
  await page.keyboard.type('own');
  await page.keyboard.press('Enter');
  const answered = page.locator('#messages .msg-row:not(.out, .service)[data-id]').last();
  const id = (await answered.getAttribute('data-id'))!;
  await choose(answered, 'Reply');
  const asked = await quote.textContent();
  await elsewhere();
  assert.equal(await quote.textContent(), asked);
  await page.keyboard.type('Vâng');
  await choose(page.locator('#messages .msg-row', { hasText: 'own' }), 'Edit');
  await page.keyboard.press('Escape');
  await elsewhere(async () => {
    await page.evaluate(() => dispatchEvent(new Event('blur')));
    await page.reload();
  });
  assert.deepEqual([await text(page), await quote.textContent()], ['Vâng', asked]);

  // Its author takes back what is being answered: the quote would tell it again.
  await elsewhere(() => tell('onMessageDeleted', { peerId: DAT!, id }));
  assert.deepEqual([await text(page), await quote.count()], ['Vâng', 0]);
});

test('what is written and pasted beside the field stands in it', { skip }, async t => {
  const { page } = await openScripted(t);
  await open(page, DAT!);
  await page.fill('#msgInput', 'kho\tsố 2');
  for (const keys of ['Control+a', 'Control+x']) await page.keyboard.press(keys);

  const message = page.locator('#messages .msg-row').last();
  await message.locator('.bubble').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete for me' }).waitFor();
  assert.equal(await page.locator('.menu-item:focus').count(), 0);
  await page.keyboard.type('xem dưới ');
  await message.click({ position: { x: 5, y: 5 } });
  await page.keyboard.press('Control+v');
  await eventually(async () => assert.equal(await text(page), 'xem dưới kho\tsố 2'));
  await choose(message, 'Copy');
  await page.keyboard.type(' ngay');
  assert.equal(await text(page), 'xem dưới kho\tsố 2 ngay');
});

test('Ctrl+Z takes back what was written last in this field', { skip }, async t => {
  const { page } = await openScripted(t);
  await open(page, DAT!);
  const search = page.locator('#searchInput');
  await page.keyboard.type('Anh oi');
  await search.pressSequentially('thao');
  await page.focus('#msgInput');
  await page.keyboard.press('Control+z');
  await eventually(async () => assert.notEqual(await text(page), 'Anh oi'));
  assert.notEqual(await text(page), 'Anh o', 'more than a letter');
  assert.equal(await search.inputValue(), 'thao');
});

test('a menu opened by a key begins at its first entry, and takes no text for one', { skip }, async t => {
  const { page } = await openScripted(t);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await open(page, DAT!);
  const count = await page.locator('#messages .msg-row').count();
  for (const [opened, word] of [
    ['ContextMenu', 'delete pin '], // no letter leads to what takes something away
    ['ContextMenu', 'copied, pp '], // "Copy" was meant until the "i"
    ['ContextMenu', 'pin pin '],
    ['Enter', 'leave '],
    ['Enter', 'searched '],
  ] as const) {
    if (opened === 'Enter') await page.focus('#chatMenuBtn');
    else await page.locator('#messages .msg-row[data-id]').last().focus();
    await press(opened);
    await page.locator('.menu-item:focus').waitFor();
    await page.keyboard.type(word);
    await eventually(async () => assert.equal(await text(page), word));
    await press('Control+a', 'Delete');
  }
  assert.equal(await page.locator('#messages .msg-row').count(), count);
  assert.equal(await page.locator('#pinBar').isVisible(), false);

  await page.locator('#messages .msg-row[data-id]').last().focus();
  await press('ContextMenu', 'Enter');
  await page.locator('#replyBar').waitFor();
});

test('a pasted table whose corner is empty keeps its headings over their columns', { skip }, async t => {
  const { page } = await openScripted(t);
  await open(page, DAT!);
  const table = '\tTháng 1\nThuê\t3\nKho\t';
  await page.fill('#msgInput', `\n${table}\n`);
  await page.keyboard.press('Enter');
  const cells = page.locator('#messages .msg-row', { hasText: 'Thuê' }).locator('td');
  await cells.last().waitFor();
  assert.deepEqual(await cells.allTextContents(), ['', 'Tháng 1', 'Thuê', '3', 'Kho', '']);
});

test('a number of a pasted table is whole, or plainly goes on', { skip }, async t => {
  const { page } = await openScripted(t);
  await open(page, DAT!);
  const rows = [
    'Mã đơn hàng',
    'Nhà cung cấp',
    'Ngày giao hàng',
    'Người nhận hàng',
    'Thành tiền',
    'Điện thoại',
  ];
  const figures = [
    'DH-2027-001',
    'Công ty Hoàng Gia',
    '12/01/2027',
    'Lê Thị Hạnh',
    '1.250.000.000',
    '028 3822 5678',
  ];
  const paste = async (times: number) => {
    const line = (cells: string[]) => Array.from({ length: times }, () => cells.join('\t')).join('\t');
    await page.fill('#msgInput', `${line(rows)}\n${line(figures)}`);
    await page.keyboard.press('Enter');
    await page.waitForFunction(count => document.querySelectorAll('.cells').length === count, times);
    return page.locator('.cells').last();
  };
  const look = (table: Locator) =>
    table.evaluate(table => ({
      isWhole: table.scrollWidth <= table.clientWidth,
      fades: getComputedStyle(table).maskImage !== 'none',
      phone: table.querySelector('tr:last-child td:last-child')!.getClientRects().length,
    }));
  const table = await paste(1);
  for (const width of [1280, 900]) {
    await page.setViewportSize({ width, height: 800 });
    await eventually(async () =>
      assert.deepEqual(await look(table), { isWhole: true, fades: false, phone: 1 }),
    );
  }
  const wide = await paste(2);
  await eventually(async () => assert.deepEqual(await look(wide), { isWhole: false, fades: true, phone: 1 }));
  await wide.evaluate(table => table.scrollTo(9999, 0));
  await eventually(async () => assert.ok(!(await look(wide)).fades));
});

test('Enter sends a text, but not while it ends a word of an input method', { skip }, async t => {
  const { page } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    talvero.sendTyping = async () => void calls.push('sendTyping');
    talvero.send = async (_: string, text: string) => void calls.push(text);
  });
  await open(page, DAT!);
  const hand = await page.context().newCDPSession(page);
  await page.focus('#msgInput');
  await hand.send('Input.imeSetComposition', { text: 'việ', selectionStart: 3, selectionEnd: 3 });
  await page.keyboard.press('Enter');
  // Some keyboards write the marks as signs of their own.
  await hand.send('Input.insertText', { text: 'việc'.normalize('NFD') });
  assert.deepEqual(await page.evaluate(() => calls), ['sendTyping']);
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.press('Enter');
  assert.deepEqual(await page.evaluate(() => calls), ['sendTyping', 'việc']);
});

test('what is dropped, pasted and spoken goes to the open chat', { skip }, async t => {
  const { page, tell } = await openScripted(t, keepToasts, () => {
    Object.assign(globalThis, { calls: [], unsaved: [] });
    // What was copied out of a program lies nowhere on the disk.
    talvero.getPathForFile = ({ name }: File) => (name === 'image.png' ? '' : `/home/an/${name}`);
    talvero.sendFiles = async (...sent: unknown[]) => {
      calls.push(sent);
      return [];
    };
    talvero.pasteImage = async () => void calls.push('picture');
    talvero.quit = async () => void calls.push('quit');
    talvero.setUnsaved = async (isUnsaved: boolean) => void unsaved.push(isUnsaved);
    talvero.sendVoice = async (chatId: string, bytes: Uint8Array, seconds: number) =>
      void calls.push([chatId, bytes.length > 0, seconds >= 1]);
    const getUserMedia = () =>
      new Promise(resolve => {
        (globalThis as any).answer = resolve;
      });
    Object.defineProperty(navigator, 'mediaDevices', {
      value: Object.assign(new EventTarget(), { getUserMedia }),
    });
  });
  const microphone = () =>
    page.evaluateHandle(() => {
      const { stream } = new AudioContext().createMediaStreamDestination();
      answer(stream);
      return stream;
    });
  const state = (stream: Awaited<ReturnType<typeof microphone>>) =>
    stream.evaluate(one => one.getTracks()[0]!.readyState);

  await t.test('dropped files go to the chat that is seen, and nowhere else', async () => {
    const drop = () =>
      page.evaluate(() => {
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File(['x'], 'Lương.xlsx'));
        for (const type of ['dragenter', 'drop'])
          document.body.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
        return calls.splice(0);
      });
    await open(page, DAT!);
    await page.click('#railSaved');
    assert.deepEqual(await drop(), []);
    await page.locator('#toasts').getByText('Select a conversation first').waitFor();
    await page.click('#railChat');
    const sent = [[DAT, ['/home/an/Lương.xlsx']]];
    assert.deepEqual(await drop(), sent);
    await page.evaluate(() => document.dispatchEvent(new DragEvent('dragstart')));
    assert.deepEqual(await drop(), [], 'a picture of the page itself');
    assert.deepEqual(await drop(), sent);

    await page.focus('#msgInput');
    await page.evaluate(type => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['x'], 'Hợp đồng'));
      dataTransfer.setData(type, 'yes');
      document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
      calls.splice(0);
    }, WITH_FOLDER);
    const toast = page.getByText("Folders can't be sent");
    await toast.waitFor();
    const [low, field] = await Promise.all([toast.boundingBox(), page.locator('#msgInput').boundingBox()]);
    assert.ok(low!.y + low!.height <= field!.y, 'what is being written stays in sight');

    // A busy computer sometimes tells no end of a drag.
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['x'], 'Lương.xlsx'));
      document.body.dispatchEvent(new DragEvent('dragenter', { dataTransfer, bubbles: true }));
    });
    await page.locator('#dropOverlay').waitFor();
    await page.mouse.move(500, 400);
    await page.locator('#dropOverlay').waitFor({ state: 'hidden' });
  });

  await t.test('a large file is seen to be on its way', async () => {
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['x'], 'Khảo sát.mp4'));
      const { sendFiles } = talvero;
      talvero.sendFiles = () => new Promise(resolve => Object.assign(globalThis, { answer: resolve }));
      document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
      talvero.sendFiles = sendFiles;
    });
    const word = page.getByText('Preparing to send');
    await word.waitFor();
    await page.locator('#attachBtn[aria-busy="true"]').waitFor();
    await page.evaluate(() => answer([null]));
    await page.locator('#attachBtn[aria-busy="false"]').waitFor();
    await word.waitFor({ state: 'detached' });

    // From the paperclip it begins once the system's dialog is closed.
    await page.evaluate(() => {
      talvero.pickFiles = () => new Promise(resolve => Object.assign(globalThis, { answer: resolve }));
    });
    await page.click('#attachBtn');
    await page.locator('#attachBtn[aria-busy="true"]').waitFor();
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await word.waitFor();
    await page.evaluate(() => answer([null]));
    await word.waitFor({ state: 'detached' });
  });

  await t.test(
    'cells are pasted as text, copied pictures as pictures, and other files not at all',
    async () => {
      await open(page, DAT!);
      /** Whether the browser was left to paste it. */
      const paste = (cells: string, ...names: string[]) =>
        page.evaluate(
          ([cells, names]) => {
            const clipboardData = new DataTransfer();
            if (cells) clipboardData.setData('text/plain', cells);
            for (const name of names) {
              const type = name.endsWith('.pdf') ? 'application/pdf' : 'image/png';
              clipboardData.items.add(new File(['x'], name, { type }));
            }
            const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
            return document.getElementById('msgInput')!.dispatchEvent(event);
          },
          [cells, names] as const,
        );
      assert.equal(await paste('Tháng\tDoanh thu', 'image.png'), true);
      assert.equal(await paste('', 'image.png'), false);
      await page.waitForFunction(() => calls.length === 1);
      assert.equal(await paste('', 'sân.jpg', 'báo giá.pdf', 'cổng.png'), false);
      await page.waitForFunction(() => calls.length === 2);
      await page.getByText('Not sent: báo giá.pdf. To send').waitFor();
      const together = [DAT, ['/home/an/sân.jpg', '/home/an/cổng.png']];
      assert.deepEqual(await page.evaluate(() => calls.splice(0)), ['picture', together]);

      // One is read while the next is being sent.
      await page.evaluate(() => {
        let count = 0;
        talvero.pasteImage = async (peerId: string) => {
          const id = `pasted${count++}`;
          const file = { fileId: id, name: 'clip.png', size: 1, received: 1, mime: '', fstate: 'done' };
          if (count === 2) await new Promise(resolve => Object.assign(globalThis, { answer: resolve }));
          return { id, peerId, out: true, ts: Date.now(), kind: 'image', text: '', state: 'sent', file };
        };
      });
      await paste('', 'image.png', 'image.png');
      const first = page.locator('[data-id="pasted0"]');
      await first.waitFor();
      await tell('onMessageState', { peerId: DAT!, id: 'pasted0', state: 'read' });
      await page.evaluate(() => answer(null));
      await page.locator('[data-id="pasted1"]').waitFor();
      await first.getByRole('img', { name: 'Read' }).waitFor();

      await open(page, 'announce');
      assert.equal(await paste('', 'image.png'), false);
      await page.getByText('Only text can be sent here').waitFor();
      assert.deepEqual(await page.evaluate(() => calls), []);
    },
  );

  await t.test('a recording goes on elsewhere, and waits where another chat is opened', async () => {
    await open(page, DAT!);
    await page.click('#sendBtn');
    const stream = await microphone();
    await page.locator('#voiceRecTime', { hasText: /0:0[1-9]/ }).waitFor();
    await page.click('#railCalendar');
    await page.locator('.toast', { hasText: 'Go back to Chat' }).waitFor();
    await page.click('#railChat');
    await page.locator('#voiceRec > .dot').waitFor();
    assert.equal(await state(stream), 'live');
    await page.click('#railCalendar');
    await stream.evaluate(one => one.getTracks()[0]!.stop());
    await page.locator('.toast', { hasText: 'The recording has stopped' }).waitFor();
    await page.click('#railChat');
    await page.click('#voiceCancelBtn');
    await page.click('#sendBtn');
    const other = await microphone();
    await page.locator('#voiceRecTime', { hasText: /0:0[1-9]/ }).waitFor();
    await open(page, TRANG!);
    await page.getByText('What you said waits in').waitFor();
    assert.equal(await page.isVisible('#voiceRec'), false);
    await eventually(async () => assert.equal(await state(other), 'ended'));
    await open(page, DAT!);
    await page.locator('#voiceRec', { hasText: 'The recording has stopped' }).waitFor();
    assert.deepEqual(await page.evaluate(() => calls), []);
    // Whoever has a word to write first finds it behind that.
    await page.keyboard.type('Chờ em');
    assert.equal(await text(page), 'Chờ em');
    await page.keyboard.press('Enter');
    await page.locator('#messages .msg-row', { hasText: 'Chờ em' }).waitFor();
    await page.click('#voiceSendBtn');
    await page.waitForFunction(() => calls.length);
    assert.deepEqual(await page.evaluate(() => calls.splice(0)), [[DAT, true, true]]);

    // Another chat would open where those with colleagues are.
    await page.click('#railSaved');
    await page.locator('#notesColumn [data-chat]').first().click();
    await page.click('#sendBtn');
    await microphone();
    await page.locator('#voiceRec > .dot').waitFor();
    await page.click('#railCalendar');
    await page.locator('.toast', { hasText: 'Go back to Notes' }).waitFor();
    await page.click('#railSaved');
    await page.click('#voiceCancelBtn');
    await page.click('#railChat');
    await page.click('#sendBtn');
    await microphone();
    await page.locator('#voiceRec > .dot').waitFor();
    await page.evaluate(() => toasted.splice(0));
    await page.click('#railSaved'); // whose note opens again
    await page.waitForFunction(() => toasted.length);
    await page.waitForTimeout(300);
    const told = new Set(await page.evaluate(() => toasted));
    assert.match([...told].join('|'), /^[^|]+What you said waits in[^|]+$/);
    // It would be lost with the program.
    const quit = async (answer: string) => {
      await tell('onQuitting', undefined);
      await page.locator('.dialog', { hasText: 'waits in Trần Quốc Đạt' }).getByText(answer).last().click();
      await page.locator('.dialog').waitFor({ state: 'detached' });
    };
    await quit('Cancel');
    assert.deepEqual(await page.evaluate(() => calls), []);
    await page.click('#railChat');
    await page.locator('#voiceCancelBtn').waitFor();
    await quit('Discard');
    await page.waitForFunction(() => calls.length);
    assert.deepEqual(await page.evaluate(() => calls.splice(0)), ['quit']);
    assert.deepEqual(await page.evaluate(() => unsaved.slice(-2)), [true, false]);
    assert.equal(await page.locator('#voiceRec').isVisible(), false, 'the program may go on after all');
  });

  await t.test('what is said while the button is held is recorded, too', async () => {
    await open(page, TRANG!);
    await page.hover('#sendBtn');
    await page.mouse.down();
    const stream = await microphone();
    await page.locator('#voiceRecTime', { hasText: /0:0[1-9]/ }).waitFor();
    await page.mouse.up(); // over the button that sends
    assert.equal(await state(stream), 'live');
    assert.deepEqual(await page.evaluate(() => calls), []);
    await page.keyboard.press('Enter');
    await page.waitForFunction(() => calls.length);
    assert.deepEqual(await page.evaluate(() => calls.splice(0)), [[TRANG, true, true]]);
  });

  await t.test('who has no microphone hears it while the button is down, and writes on', async () => {
    await page.hover('#sendBtn');
    await page.mouse.down();
    await page.evaluate(() => answer(Promise.reject(new Error('none'))));
    await page.getByRole('dialog').waitFor();
    await page.mouse.up();
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await page.keyboard.type('Gọi em nhé');
    assert.equal(await text(page), 'Gọi em nhé');
    await page.fill('#msgInput', '');
  });

  await t.test('the microphone is let go when another chat was opened before it was there', async () => {
    await open(page, DAT!);
    await page.click('#sendBtn');
    await open(page, TRANG!);
    assert.equal(await state(await microphone()), 'ended');
    assert.ok(!(await page.isVisible('#voiceRec')));

    // Somebody calls meanwhile.
    const call = { callId: 'c', from: DAT! };
    await page.click('#sendBtn');
    await tell('onCallSignal', { ...call, type: 'CALL_OFFER', sdp: 'v=0' });
    assert.equal(await state(await microphone()), 'ended');
    await tell('onCallSignal', { ...call, type: 'CALL_END' });

    // A recording that ends at once says nothing and is dropped.
    await page.click('#sendBtn');
    await page.evaluate(() => {
      const bar = document.getElementById('voiceRec')!;
      const stop = () => document.getElementById('voiceSendBtn')!.click();
      new MutationObserver((_, observer) => {
        observer.disconnect();
        stop();
      }).observe(bar, { attributes: true });
    });
    await microphone();
    await page.waitForSelector('#sendBtn');

    const interruptions = [
      null,
      (stream: Awaited<ReturnType<typeof microphone>>) => stream.evaluate(one => one.getTracks()[0]!.stop()),
      () => tell('onCallSignal', { ...call, type: 'CALL_OFFER', sdp: 'v=0' }),
      () => tell('onWindowClosed', undefined),
    ];
    for (const interrupt of interruptions) {
      await page.click('#sendBtn');
      const stream = await microphone();
      await page.locator('#voiceRecTime', { hasText: /0:0[1-9]/ }).waitFor();
      if (interrupt) {
        await interrupt(stream);
        await eventually(async () => assert.equal(await state(stream), 'ended'));
        await page.getByText('The recording has stopped').waitFor();
        await page.waitForTimeout(300);
        assert.deepEqual(await page.evaluate(() => calls), [], 'nothing is sent by itself');
        await tell('onCallSignal', { ...call, type: 'CALL_END' });
        await page.locator('#incomingCall').waitFor({ state: 'detached' });
        // Whoever only lost the headset still sits before it.
        if (interrupt !== interruptions[1]) await page.keyboard.press('Enter');
        assert.ok(await page.isVisible('#voiceRec'), 'who was called away goes back to it first');
      }
      await page.click('#voiceSendBtn');
      await page.waitForFunction(() => calls.length);
      assert.equal(await state(stream), 'ended');
      assert.deepEqual(await page.evaluate(() => calls.splice(0)), [[TRANG, true, true]]);
    }
  });

  await t.test('whoever writes is not recorded', async () => {
    await page.fill('#msgInput', 'Xin chào');
    // Some press the button after the Enter key, too.
    await page.evaluate(() => {
      const key = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
      document.getElementById('msgInput')!.dispatchEvent(key);
      Object.assign(globalThis, { answer: null });
      document.getElementById('sendBtn')!.click();
    });
    assert.equal(await page.evaluate(() => answer), null, 'no microphone was asked for');

    await page.waitForFunction(() => {
      document.getElementById('sendBtn')!.click();
      return answer;
    });
    const stream = await microphone();
    await page.locator('#voiceRecTime', { hasText: /0:0[1-9]/ }).waitFor();
    await page.keyboard.type('anh ơi');
    assert.equal(await text(page), 'anh ơi');
    assert.ok(!(await page.isVisible('#voiceRec')));
    await eventually(async () => assert.equal(await state(stream), 'ended'));
    assert.deepEqual(await page.evaluate(() => calls), []);
  });

  await t.test('what was put in by a click can be undone', async () => {
    await open(page, '3');
    await page.keyboard.type('Hỏi @thao');
    await page.locator('#mentionPop').getByText('Phương Thảo').click();
    assert.equal(await text(page), 'Hỏi @Nguyễn Thị Phương Thảo\u00a0');
    await page.click('#emojiBtn');
    await page.click('.emoji-panel [data-emoji="👍"]');
    assert.equal(await text(page), 'Hỏi @Nguyễn Thị Phương Thảo\u00a0👍');
    await page.keyboard.press('Escape');
    await page.keyboard.press('Control+z');
    await page.keyboard.press('Control+z');
    assert.equal(await text(page), 'Hỏi @thao');
  });

  await t.test('the emoji stay until the message is sent', async () => {
    await page.click('#emojiBtn');
    await page.click('.emoji-panel [data-emoji="👍"]');
    await page.click('.emoji-panel [data-emoji="🎉"]');
    assert.equal(await text(page), 'Hỏi @thao👍🎉');
    await page.keyboard.press('Enter');
    await page.locator('.emoji-panel').waitFor({ state: 'detached' });
    await page.locator('#messages .msg-row', { hasText: 'Hỏi @thao👍🎉' }).waitFor();
  });

  await t.test('names are offered for what is typed, not for a text that is being changed', async () => {
    await page.fill('#msgInput', 'Trà lúc 16:00 @Everyone');
    await page.locator('#mentionPop').waitFor();
    await page.keyboard.press('Enter');
    await choose(page.locator('#messages .msg-row', { hasText: 'Trà lúc 16:00' }), 'Edit');
    await page.locator('#editBar').waitFor();
    assert.ok(!(await page.isVisible('#mentionPop')));
    await page.keyboard.press('Backspace');
    await page.locator('#mentionPop').waitFor();
    await page.keyboard.press('Escape');
    await page.click('#editCancel');
  });

  await t.test('whoever reaches a name with the Tab key writes on behind it', async () => {
    await page.fill('#msgInput', '');
    await page.keyboard.type('Hỏi @thao');
    await page.keyboard.press('Tab');
    await page.keyboard.type('nhờ xem');
    assert.equal(await text(page), 'Hỏi @Nguyễn Thị Phương Thảo\u00a0nhờ xem');
    await page.fill('#msgInput', '');
    await page.keyboard.type('Chìa khoá ở @thao');
    for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
    await page.locator('#messages .msg-row', { hasText: 'Chìa khoá ở @Nguyễn Thị Phương Thảo' }).waitFor();
  });

  await t.test('the arrow keys go through the names once the Tab key has reached them', async () => {
    await page.fill('#msgInput', '');
    await page.keyboard.type('Hỏi @');
    const second = await page.locator('#mentionPop [data-mention]').nth(1).textContent();
    for (const key of ['Tab', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    assert.ok(second!.endsWith((await text(page)).slice('Hỏi @'.length).trim()));
  });

  await t.test('a part of a name is marked while it is typed, and calls', async () => {
    await page.fill('#msgInput', '');
    await page.keyboard.type('Nhờ @thảo xem');
    assert.equal(await page.textContent('#mentionMarks mark'), '@thảo');
    await page.keyboard.press('Enter');
    await page.locator('#messages .mention', { hasText: '@thảo' }).waitFor();
  });
});
