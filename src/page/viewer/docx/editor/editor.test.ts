/*
 * Runs the docx editor in a real browser and holds it to what a writer would see. The tests open a
 * small generated document, switch editing on with `handle.setEditing(true)`, press keys or move
 * the mouse, and compare the texts of the `.fv-dx-t` elements or the paragraphs of the saved
 * bytes, read back with `openDocx`. Names such as `handle`, `api` and `saved` belong to the
 * browser page and are reached only inside callbacks that run there. An arrow that leaves a text
 * moves the caret a moment later by a timer, so some tests wait briefly between keys.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { withoutBrowser } from '../../../../../test/kit/browser.ts';
import { docx, openFile, p, show } from '../../../../../test/kit/docx.ts';
import { toast } from '../../../../../test/kit/toasts.ts';
import { openDocx } from '../../../../shared/office/docx/package.ts';
import { flatText } from '../../../../shared/office/docx/paragraph.ts';

/**
 * Passed to each test as its options: where `withoutBrowser` is truthy, node:test reports the
 * tests as skipped instead of failing them.
 */
const options = { skip: withoutBrowser };

test('what was changed last is undone where it was changed', options, async t => {
  const page = await openFile(t, await docx(p('Một') + p('Hai') + p('Ba')));
  await page.evaluate(() => handle.setEditing(true));
  const paragraph = (nth: number) => page.locator('.fv-dx-t').nth(nth);
  const steps = [(await page.locator('.fv-dx-t').allTextContents()).join('|')];
  // Adds one snapshot for each change, so that `steps[0]` is the document as opened and every
  // later entry is the state after one more change. The undo loop below expects exactly one
  // Control+z between two neighbouring entries.
  const after = async (change: () => Promise<unknown>) => {
    await change();
    steps.push((await page.locator('.fv-dx-t').allTextContents()).join('|'));
  };
  // However many keys it gets, it takes a single snapshot after the last. Keys pressed in one call
  // therefore have to be one undo step.
  const press = (...keys: string[]) =>
    after(async () => {
      for (const key of keys) await page.keyboard.press(key);
    });
  await paragraph(0).click();
  // The a is typed before the visit to the toolbar and the b after it. Both end up in the one
  // entry 'Mộtab', so the caret must return to its old place and a single Control+z has to take
  // both letters away.
  await press('End', 'a', 'F6', 'F6', 'b'); // to the toolbar, and back
  await paragraph(2).click();
  await press('End', 'c');
  await paragraph(0).click();
  // Home and ArrowRight put the caret behind M, Shift+ArrowRight selects ộ, and Enter replaces it
  // by the split: 'Mộtab' becomes 'M' and 'tab'.
  await press('Home', 'ArrowRight', 'Shift+ArrowRight', 'Enter'); // what is selected gives way
  await press('x');
  // By now the rows are M, xtab, Hai and Bac, so index 2 is Hai. Its delete button is used after
  // hovering over that text.
  await after(() =>
    paragraph(2)
      .hover()
      .then(() => page.click('[data-delete]')),
  );
  assert.deepEqual(steps, [
    'Một|Hai|Ba',
    'Mộtab|Hai|Ba',
    'Mộtab|Hai|Bac',
    'M|tab|Hai|Bac',
    'M|xtab|Hai|Bac',
    'M|xtab|Bac',
  ]);
  // A copy is needed because `press` goes on adding to `steps` while undoing. Without it the redo
  // loop would also run through the states that the undo loop has added.
  const made = [...steps];
  // The last state is left out, since the document is in it already. The first undo has to lead to
  // 'M|xtab|Hai|Bac', the fifth to the document as it was opened.
  for (const before of made.slice(0, -1).reverse()) {
    await press('Control+z');
    assert.equal(steps.at(-1), before);
  }
  // The change undone last was made in the first paragraph, so the focus has to be there. With
  // everything taken back, the document must count as unchanged too, which may be known a little
  // later and is therefore waited for.
  assert.equal(await page.evaluate(() => document.activeElement?.textContent), 'Một');
  await page.waitForFunction(() => !handle.isDirty());
  for (const next of made.slice(1)) {
    await press('Control+Shift+z');
    assert.equal(steps.at(-1), next);
  }
});

test('whoever types on during a save loses nothing, and what it wrote can be undone', options, async t => {
  const page = await openFile(t, await docx(p('Một') + p('Hai')));
  await page.evaluate(() => {
    handle.setEditing(true);
    const { writeBinary } = api;
    // Holds each save until the test lets it go. The promise puts its own resolve function on the
    // page as `finish`, so the existence of that name also tells that a write has begun.
    api.writeBinary = async (...file) => {
      await new Promise(done => Object.assign(globalThis, { finish: done }));
      return writeBinary!(...file);
    };
  });
  const texts = () => page.locator('.fv-dx-t').allTextContents();
  /** Presses the keys while the file is being written; answers what it holds then. */
  const written = async (...keys: string[]) => {
    // Keys pressed before `finish` exists might still get into the file that is being saved.
    // Waiting for it makes sure that they come during the write.
    await page.waitForFunction(() => 'finish' in globalThis);
    for (const key of keys) await page.keyboard.press(key);
    const bytes = await page.evaluate(async () => {
      const { finish } = globalThis as any;
      // Removed before it is called, so that the next call of `written` waits for the `finish` of
      // its own save and not for this one.
      Reflect.deleteProperty(globalThis, 'finish');
      finish();
      while (document.querySelector('.fv-status')!.textContent === 'Saving…')
        await new Promise(requestAnimationFrame);
      // The bytes leave the page as a plain array of numbers, from which `Uint8Array.from` builds
      // them again on this side.
      return [...saved.at(-1)!];
    });
    const { analysis } = await openDocx(Uint8Array.from(bytes));
    return analysis.paragraphs.map(({ parts }) => flatText(parts));
  };
  await page.locator('.fv-dx-t').first().click();
  for (const key of ['End', '!', 'Control+s']) await page.keyboard.press(key);
  await page.locator('[data-answer="0"]').click();
  // The file holds the text as it was when the save began, 'Một!' without the x and the new line,
  // whereas the editor shows all three keys. The document has to stay dirty for that reason.
  assert.deepEqual(await written('x', 'Enter', 'y'), ['Một!', 'Hai']);
  assert.deepEqual(await texts(), ['Một!x', 'y', 'Hai']);
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
  await page.keyboard.press('Control+s');
  assert.deepEqual(await written(), ['Một!x', 'y', 'Hai']);
  await page.waitForFunction(() => !handle.isDirty());
  // Takes back only the y. The Enter before it was pressed during the first save and stays, which
  // leaves an empty paragraph; the file still has the y, so the document becomes dirty again.
  await page.keyboard.press('Control+z');
  assert.deepEqual(await texts(), ['Một!x', '', 'Hai']);
  await page.waitForFunction(() => handle.isDirty());
});

test('what is taken back after a save can be saved again', options, async t => {
  const page = await openFile(t, await docx(p('Một') + p('Hai') + p('Ba')));
  await page.evaluate(() => handle.setEditing(true));
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
    return page.locator('.fv-dx-t').allTextContents();
  };
  const save = async () => {
    await press('Control+s');
    // The question may come up at any moment or not at all, so each poll tries to answer it. An
    // alert ends the waiting as well: a save that fails then shows up in the comparison of the
    // texts instead of a timeout.
    await page.waitForFunction(() => {
      document.querySelector<HTMLElement>('[data-answer="0"]')?.click(); // it's asked once for each file
      return !handle.isDirty() || document.querySelector('.fv-banner[role="alert"]');
    });
    const { analysis } = await openDocx(Uint8Array.from(await page.evaluate(() => [...saved.at(-1)!])));
    return analysis.paragraphs.map(({ parts }) => flatText(parts));
  };
  // A new paragraph comes back to its place, also when the file has got another one before it meanwhile.
  await page.locator('.fv-dx-t').nth(1).click();
  // Makes an empty paragraph behind 'Hai' and takes it away with Backspace. It is this removal
  // that gets undone below, after a save that never contained the paragraph.
  await press('End', 'Enter', 'Backspace');
  await page.locator('.fv-dx-t').first().click();
  await press('End', 'Enter', 'x');
  assert.deepEqual(await save(), ['Một', 'x', 'Hai', 'Ba']);
  // The three undos take back the x, the Enter that made its line, and the Backspace from before
  // the save. The empty paragraph is then behind 'Hai' again with the caret in it, where the n
  // goes.
  assert.deepEqual(await press('Control+z', 'Control+z', 'Control+z', 'n'), ['Một', 'Hai', 'n', 'Ba']);
  assert.deepEqual(await save(), ['Một', 'Hai', 'n', 'Ba']);

  // Lines that were added, deleted or joined go back and forth, whatever has been saved between.
  await page.locator('.fv-dx-t').last().click();
  await press('End', 'Enter', 'y');
  assert.deepEqual(await save(), ['Một', 'Hai', 'n', 'Ba', 'y']);
  await page.locator('.fv-dx-t').first().click();
  // Delete empties 'Một' and keeps its line; it's the Backspace after it that removes the line.
  // These are two undo steps.
  assert.deepEqual(await press('Control+a', 'Delete', 'Backspace'), ['Hai', 'n', 'Ba', 'y']);
  await page.locator('.fv-dx-t').nth(2).click();
  assert.deepEqual(await press('Home', 'Backspace'), ['Hai', 'nBa', 'y']);
  assert.deepEqual(await save(), ['Hai', 'nBa', 'y']);
  const before = ['Một', 'Hai', 'n', 'Ba'];
  // Five steps lie between the two states: the join of 'n' and 'Ba', the removal of the first
  // line, the deletion of its text, the y, and the Enter before the y. Two saves came in between
  // and must not cut this history short.
  const undo = ['Control+z', 'Control+z', 'Control+z', 'Control+z', 'Control+z'];
  assert.deepEqual(await press(...undo), before);
  assert.deepEqual(await save(), before);
  assert.deepEqual(await press(...undo.map(() => 'Control+y')), ['Hai', 'nBa', 'y']);
  assert.deepEqual(await save(), ['Hai', 'nBa', 'y']);
});

/** A paragraph whose words between stars are bold. */
function starred(text: string): string {
  // Splits at the stars and keeps them on the bold pieces: 'Harga kopi *5.000* per kilo' gives
  // 'Harga kopi ', '*5.000*' and ' per kilo'. An empty text has no match and would throw, so
  // callers write an empty paragraph themselves. The text goes into the XML unescaped.
  const runs = text.match(/\*.+?\*|[^*]+/g)!.map(run => {
    const look = run.startsWith('*') ? '<w:rPr><w:b/></w:rPr>' : '';
    return `<w:r>${look}<w:t xml:space="preserve">${run.replaceAll('*', '')}</w:t></w:r>`;
  });
  return `<w:p>${runs.join('')}</w:p>`;
}
/** Saves, and answers what the file holds then, with stars around what is bold. */
async function saveStarred(page: Page): Promise<string[]> {
  // The document must have a change to save. The wait ends as soon as nothing is dirty, and the
  // last entry of `saved` is taken for the result.
  await page.keyboard.press('Control+s');
  await page.waitForFunction(() => {
    document.querySelector<HTMLElement>('[data-answer="0"]')?.click(); // it's asked once for each file
    return !handle.isDirty();
  });
  const { analysis } = await openDocx(Uint8Array.from(await page.evaluate(() => [...saved.at(-1)!])));
  // Stars are put around each run by itself. Had ',50' become a bold run of its own behind
  // '5.000', the answer would be '*5.000**,50*', so the comparisons also notice runs that are
  // split needlessly. Parts that aren't text are left out.
  return analysis.paragraphs.map(({ parts }) =>
    parts
      .flatMap(part => (part.type === 'text' ? part.seg.runs : []))
      .map(({ text, rPr }) => (rPr.includes('w:b/') ? `*${text}*` : text))
      .join(''),
  );
}
/** Marks the words, and presses the keys. */
async function atWords(page: Page, words: string, ...keys: string[]) {
  // Takes the first text that contains the words, and counts both ends of the selection within its
  // first child node, so the words have to lie in that node. An ArrowLeft or ArrowRight as the
  // first key then only collapses the selection to its beginning or end, which is how the tests
  // place the caret beside a word.
  await page.evaluate(words => {
    const texts = [...document.querySelectorAll<HTMLElement>('.fv-dx-t')];
    const text = texts.find(text => text.textContent!.includes(words))!;
    const from = text.textContent!.indexOf(words);
    // The focus has to come before the selection: when a text gets the focus, the editor may put
    // back the range it remembers, and that would replace the one chosen here.
    text.focus();
    getSelection()!.setBaseAndExtent(text.firstChild!, from, text.firstChild!, from + words.length);
  }, words);
  for (const key of keys) await page.keyboard.press(key);
}

test('corrections leave what stands between them as it looks, also when undone', options, async t => {
  const page = await openFile(t, await docx(starred('Harga kopi *5.000* per kilo') + starred('*Total:* 7')));
  await page.evaluate(() => handle.setEditing(true));
  // The number is deleted and brought back first, so that the later letters meet a text that has
  // already been restored once. ',50' is typed right behind it and has to become bold with it,
  // while 'teh' in place of 'kopi' stays plain.
  await atWords(page, '5.000', 'Delete', 'Control+z');
  await atWords(page, 'kopi', 't', 'e', 'h');
  await atWords(page, '5.000', 'ArrowRight', ',', '5', '0');
  await page.waitForTimeout(1100); // what follows is undone by itself
  await atWords(page, 'kilo', 'd', 'u', 's');
  assert.deepEqual(await saveStarred(page), ['Harga teh *5.000,50* per dus', '*Total:* 7']);

  // An older text that comes back after a save, and a paragraph that is parted between two looks.
  await atWords(page, 'dus', 'Control+z');
  // Parts the paragraph exactly where bold ends, into 'Total:' and ' 7'. The point typed after the
  // colon is deleted has to be bold, though nothing but the end of the line stands behind it now.
  await atWords(page, 'Total:', 'ArrowRight', 'Enter');
  await atWords(page, 'Total:', 'ArrowRight', 'Backspace', '.');
  assert.deepEqual(await saveStarred(page), ['Harga teh *5.000,50* per kilo', '*Total.*', ' 7']);

  // What was deleted when it was saved comes back as it looked.
  await atWords(page, ' teh 5.000,50', 'Delete');
  assert.deepEqual(await saveStarred(page), ['Harga per kilo', '*Total.*', ' 7']);
  await page.keyboard.press('Control+z');
  assert.deepEqual(await saveStarred(page), ['Harga teh *5.000,50* per kilo', '*Total.*', ' 7']);
});

test('a Thai text that is parted keeps its looks, and the blanks between its words', options, async t => {
  const page = await openFile(t, await docx(starred('ราคา แรก\u200bรวม *ภาษี* แล้ว\u200bครับ')));
  await page.evaluate(() => handle.setEditing(true));
  // Enter behind the first word leaves the blank at the beginning of the second paragraph. U+200B
  // is a blank of no width, used in Thai to show where a line may break; since nobody would see it
  // missing, only comparing the strings can tell that it survived the split.
  await atWords(page, 'ราคา', 'ArrowRight', 'Enter', 'End', '!');
  assert.deepEqual(await saveStarred(page), ['ราคา', ' แรก\u200bรวม *ภาษี* แล้ว\u200bครับ!']);
});

test('Backspace joins paragraphs of the file as it joins new ones', options, async t => {
  const lines = ['Một', '', '*Hai:*', ' 2', ''];
  // An empty line becomes a bare `<w:p/>`, because `starred` can't take an empty text.
  const page = await openFile(t, await docx(lines.map(line => (line ? starred(line) : '<w:p/>')).join('')));
  await page.evaluate(() => handle.setEditing(true));
  const texts = () => page.locator('.fv-dx-t').allTextContents();
  await atWords(page, 'Hai:', 'ArrowLeft', 'Backspace');
  assert.deepEqual(await texts(), ['Một', 'Hai:', ' 2', ''], 'an empty line above goes');
  // After the join the caret has to stand at the seam, between 'Hai:' and ' 2', where the
  // exclamation mark goes. The save further down shows that it takes the bold look of the text
  // before it: '*Hai:!* 2'.
  await atWords(page, ' 2', 'ArrowLeft', 'Backspace', '!');
  assert.deepEqual(await texts(), ['Một', 'Hai:! 2', '']);
  await page.locator('.fv-dx-t').last().click();
  await page.keyboard.press('Backspace');
  assert.deepEqual(await texts(), ['Một', 'Hai:! 2'], 'the last one, which has to stay, takes the text');
  // The letters only count to four: one undo each for the empty line, the join, the exclamation
  // mark and the line at the end.
  for (const _ of 'abcd') await page.keyboard.press('Control+z');
  assert.deepEqual(await texts(), ['Một', '', 'Hai:', ' 2', '']);
  for (const _ of 'abcd') await page.keyboard.press('Control+y');
  assert.deepEqual(await saveStarred(page), ['Một', '*Hai:!* 2']);
  // The x stands in a paragraph that has just been made and isn't in any saved file. The paragraph
  // of the file has to join it all the same.
  await atWords(page, 'Một', 'ArrowRight', 'Enter', 'x');
  await atWords(page, 'Hai', 'ArrowLeft', 'Backspace');
  assert.deepEqual(await texts(), ['Một', 'xHai:! 2'], 'also with a new one before it');
});

/**
 * A paragraph with nothing but a symbol in it. The editor shows it without a `.fv-dx-t`, so it
 * takes up a row but isn't counted when a test picks a text by its index.
 */
const sign = '<w:p><w:r><w:sym w:font="Wingdings" w:char="F04A"/></w:r></w:p>';

test('of a new document, too, the first line can be deleted', options, async t => {
  const page = await openFile(t, await docx('<w:p/>'));
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t').click();
  await page.keyboard.type('Một');
  // Enter is pressed as a key and the other words are typed letter by letter, so the three lines
  // come about as they would under somebody's hands.
  for (const key of ['Enter', 'Hai', 'Enter', 'Ba'])
    await (key === 'Enter' ? page.keyboard.press(key) : page.keyboard.type(key));
  assert.deepEqual(await saveStarred(page), ['Một', 'Hai', 'Ba']);
  // Delete empties the first line and Backspace removes it. No line stands above, so the caret has
  // to go to the beginning of the next one: the 1 makes 'Hai' into '1Hai'.
  await atWords(page, 'Một', 'Delete', 'Backspace', '1');
  assert.deepEqual(await saveStarred(page), ['1Hai', 'Ba']);
  await page.locator('.fv-dx-p').first().hover();
  await page.click('[data-delete]');
  assert.deepEqual(await saveStarred(page), ['Ba']);
});

test('whoever deletes an empty line below a picture writes on', options, async t => {
  const page = await openFile(t, await docx(`${p('Một')}${sign}<w:p/>${p('Hai')}`));
  await page.evaluate(() => handle.setEditing(true));
  // Index 1 is the empty line, as the symbol above it has no text. Backspace can't join it with
  // the symbol, so the line goes and the caret moves on before 'Hai'.
  await page.locator('.fv-dx-t').nth(1).click();
  for (const key of ['Backspace', 'x']) await page.keyboard.press(key);
  assert.deepEqual(await page.locator('.fv-dx-t').allTextContents(), ['Một', 'xHai']);
});

test('Backspace takes no words into a link, and none out of it', options, async t => {
  const link = '<w:p><w:hyperlink w:anchor="a"><w:r><w:t>kopi.example</w:t></w:r></w:hyperlink></w:p>';
  const page = await openFile(t, await docx(p('Web:') + link + p('Total') + p('')));
  await page.evaluate(() => handle.setEditing(true));
  // Tries both borders: from the link's paragraph into the one above, and from 'Total' into the
  // link. Each Backspace has to leave all four texts alone.
  await atWords(page, 'kopi', 'ArrowLeft', 'Backspace');
  await atWords(page, 'Total', 'ArrowLeft', 'Backspace');
  const texts = () => page.locator('.fv-dx-t').allTextContents();
  assert.deepEqual(await texts(), ['Web:', 'kopi.example', 'Total', '']);
  // The x is in a new paragraph made by Enter behind the link, and ArrowLeft puts the caret before
  // it. Joining is allowed here, as it only takes back that Enter: 'kopi.example' and 'x' become
  // 'kopi.examplex'.
  await atWords(page, 'example', 'ArrowRight', 'Enter', 'x', 'ArrowLeft', 'Backspace');
  assert.deepEqual(await texts(), ['Web:', 'kopi.examplex', 'Total', ''], 'but takes an Enter back');
});

test('the caret stays in a paragraph whose last words were deleted and saved', options, async t => {
  // One paragraph with two texts and a symbol between them. When 'b' is deleted and saved, the
  // second text is empty, and nothing in the file would call for it any more; the caret must still
  // find it there for the x.
  const words = `<w:p><w:r><w:t>a</w:t></w:r><w:r><w:sym w:font="Wingdings" w:char="F04A"/></w:r><w:r><w:t>b</w:t></w:r></w:p>`;
  const page = await openFile(t, await docx(words + p('c')));
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t').nth(1).click();
  for (const key of ['End', 'Backspace', 'Control+s']) await page.keyboard.press(key);
  await page.waitForFunction(() => {
    document.querySelector<HTMLElement>('[data-answer="0"]')?.click(); // it's asked once for each file
    return !handle.isDirty();
  });
  await page.keyboard.press('x');
  assert.deepEqual(await page.locator('.fv-dx-t').allTextContents(), ['a', 'x', 'c']);
});

test(
  'the caret goes from one paragraph to the next, and a pasted one brings no empty one',
  options,
  async t => {
    const page = await openFile(t, await docx(p('Một') + p('Hai') + p('Ba')));
    await page.evaluate(() => handle.setEditing(true));
    await page.locator('.fv-dx-t').first().click();
    // The pause lets the browser move the caret first and the editor's timer run after it. Only
    // then is it certain which text has the caret.
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
      return page.waitForTimeout(50);
    };
    // A step forward enters a text at its beginning and a step back at its end. So 1 comes before
    // 'Hai', 2 before 'Ba' after ArrowDown, and 3 behind 'Hai' after ArrowUp: '1Hai3' and '2Ba'.
    await press('End', 'ArrowRight');
    await press('1', 'ArrowDown');
    await press('2', 'ArrowUp');
    await press('3');
    const texts = page.locator('.fv-dx-t');
    assert.deepEqual(await texts.allTextContents(), ['Một', '1Hai3', '2Ba']);
    await texts.first().click();
    for (const key of ['ArrowDown', 'ArrowDown', '4', 'ArrowUp', 'ArrowUp', '5']) await press(key);
    assert.deepEqual(await texts.allTextContents(), ['Một5', '1Hai3', '42Ba'], 'a line for each press');
    for (const key of ['Control+End', '6', 'Control+Home', '7']) await press(key);
    assert.deepEqual(await texts.allTextContents(), ['7Một5', '1Hai3', '42Ba6']);
    // From what is selected, an arrow leads to its end only.
    await press('ArrowDown');
    // Were the arrow to lead on from a selection, the 8 would land in the line below and the 1 in
    // the line above. Instead the 8 goes to the end of '1Hai3', and Delete takes its first letter,
    // which is typed again at once.
    await press('Control+a', 'ArrowRight');
    await press('8', 'Control+a', 'ArrowLeft');
    await press('Delete', '1');
    assert.deepEqual(await texts.allTextContents(), ['7Một5', '1Hai38', '42Ba6']);
    await press('End', 'Backspace');

    const paste = (text: string, markup = '') =>
      page.evaluate(
        ([text, markup]) => {
          const clipboardData = new DataTransfer();
          clipboardData.setData('text/plain', text!);
          if (markup) clipboardData.setData('text/html', markup);
          const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
          // An event made by a script doesn't make the browser paste. `dispatchEvent` answers
          // false when the editor has handled the text and prevented the default; otherwise the
          // plain text is inserted here in the browser's place.
          if (document.activeElement!.dispatchEvent(event)) document.execCommand('insertText', false, text);
        },
        [text, markup],
      );
    // A copied paragraph ends with a line break. That one must not make an empty paragraph behind
    // it, whereas the vertical tab in the next paste is a line break within the paragraph.
    await paste(' từ Word\r\n');
    assert.equal(await page.locator('.fv-dx-t').nth(1).innerText(), '1Hai3 từ Word');
    await paste(', tầng 2\vnhà B');
    assert.equal(await page.locator('.fv-dx-t').nth(1).innerText(), '1Hai3 từ Word, tầng 2\nnhà B');
    // Rows of a sheet are paragraphs, as if each had been typed.
    await press('Home', 'Shift+End');
    // Replaces the selected line 'nhà B'. The first row continues the paragraph, the other two
    // become paragraphs of their own, and the caret ends up behind the last, so the 0 makes 9 into
    // 90. One undo takes back the 0, the next the whole paste.
    await paste('bút\t5\r\nvở\t7\r\nkẹp\t9\r\n');
    await press('0');
    const pasted = ['7Một5', '1Hai3 từ Word, tầng 2\nbút\t5', 'vở\t7', 'kẹp\t90', '42Ba6'];
    assert.deepEqual(await texts.allTextContents(), pasted);
    await press('Control+z', 'Control+z');
    assert.deepEqual(await texts.allTextContents(), ['7Một5', '1Hai3 từ Word, tầng 2\nnhà B', '42Ba6']);
    // Browsers copy a table without the tab behind an empty first cell, and as if each paragraph in it were a row.
    await press('Control+a');
    // Builds the markup that comes along with the plain text. Within this test it hides the
    // `table` function of the module, which makes Word's XML.
    const table = (...rows: string[][]) => {
      const cells = rows.map(row => row.map(text => `<td><p>${text}</p></td>`).join(''));
      return `<table><tr>${cells.join('</tr><tr>')}</tr></table>`;
    };
    // The plain text has lost the empty cell before 'bút' and shows 'xanh' as a row, so only the
    // markup tells how it was: '\tbút\nxanh' is one row with a break in its second cell. In the
    // table of a single cell, the two paragraphs remain two.
    await paste(
      'STT\tTên\nbút\nxanh\nMột\nHai\n',
      table(['STT', 'Tên'], ['', 'bút</p><p>xanh']) + table(['Một</p><p>Hai']),
    );
    const lines = ['STT\tTên', '\tbút\nxanh', 'Một', 'Hai'];
    assert.deepEqual(await texts.allTextContents(), ['7Một5', ...lines, '42Ba6']);
    // They also put an empty line between two paragraphs.
    await press('Control+a');
    // The empty line between the clauses is not a paragraph in the markup and must not become one,
    // whereas the line after `<br>` does become a paragraph.
    await paste('Điều 1\n\nĐiều 2\nkhoản a', '<p>Điều 1</p><p>Điều 2<br>khoản a</p>');
    const clauses = ['Điều 1', 'Điều 2', 'khoản a'];
    assert.deepEqual((await texts.allTextContents()).slice(-4), [...clauses, '42Ba6']);
  },
);

test('the Tab key leads from cell to cell, and past the buttons beside them', options, async t => {
  const cells = ['10', '', '5.000'].map(text => `<w:tc>${p(text)}</w:tc>`);
  const page = await openFile(
    t,
    await docx(`${p('Ngày')}<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl>${p('Hết')}`),
  );
  await page.evaluate(() => handle.setEditing(true));
  const type = async (...words: string[]) => {
    // Words that contain Tab, F6, Enter or a plus sign are pressed as keys, and all others are
    // typed. Text for the cells must therefore contain none of these.
    for (const word of words)
      await (/Tab|F6|Enter|\+/.test(word) ? page.keyboard.press(word) : page.keyboard.type(word));
    return page.locator('.fv-dx-t').allTextContents();
  };
  await page.locator('.fv-dx-t').nth(1).click();
  // Tab selects what is in the cell it reaches, so '5.000' is replaced by '18500000'. The last Tab
  // leaves the table, where nothing is selected and the caret goes to the end: 'Hết' becomes 'Hết
  // So 12'.
  const filled = await type('Control+a', '100', 'Tab', '185000', 'Tab', '18500000', 'Tab', ' So 12');
  assert.deepEqual(filled, ['Ngày', '100', '185000', '18500000', 'Hết So 12']);
  // There is no further one, and nothing is lost.
  await page.locator('.fv-dx-t').nth(3).click();
  const back = await type('Shift+Tab', '7', 'Shift+Tab', '8');
  assert.deepEqual(back, ['Ngày', '8', '7', '18500000', 'Hết So 12']);
  // Shift+F6 and Enter add an empty paragraph below the one with the caret without using the
  // mouse. The caret moves into it, so the x stands there.
  assert.deepEqual(await type('Shift+F6', 'Enter', 'x'), ['Ngày', '8', 'x', '7', '18500000', 'Hết So 12']);
});

/** A table whose cells hold one paragraph for each line. */
function table(columns: number[], rows: (string | { text?: string; props: string })[][], props = '') {
  const cells = rows.map(row => {
    const all = row.map(cell => {
      // A plain string is a cell without properties. A text that begins with '<' goes in as
      // finished markup, such as a table within the cell; any other gives one paragraph for each
      // of its lines, and an empty one gives an empty paragraph.
      const { text = '', props } = typeof cell === 'string' ? { text: cell, props: '' } : cell;
      const content = text.startsWith('<') ? text : text.split('\n').map(line => p(line));
      return `<w:tc><w:tcPr>${props}</w:tcPr>${[content].flat().join('')}</w:tc>`;
    });
    return `<w:tr>${all.join('')}</w:tr>`;
  });
  const grid = columns.map(width => `<w:gridCol w:w="${width}"/>`).join('');
  return `<w:tbl><w:tblPr>${props}</w:tblPr><w:tblGrid>${grid}</w:tblGrid>${cells.join('')}</w:tbl>`;
}

test('one sees which column of a table a cell belongs to', options, async t => {
  const covers = '<w:vMerge w:val="restart"/>';
  // The nested table is followed by a paragraph, since in this format a cell has to end with one.
  const inner = table([1, 1], [['trong 1', 'trong 2']]) + p('dưới');
  const page = await openFile(
    t,
    await docx(
      p('Đầu') +
        table(
          [1000, 2000, 3000],
          [
            [{ text: 'cả hai', props: '<w:gridSpan w:val="2"/>' }, 'NLĐ'],
            [{ text: 'Địa chỉ', props: covers }, 'a\nb', 'c'],
            [{ props: '<w:vMerge/>' }, 'd', { text: inner, props: '' }],
            ...Array.from({ length: 32 }, (_, i) => [`x${i}`, `y${i}`, `z${i}`]),
          ],
        ) +
        table([1, 1], [['phải', 'trái']], '<w:bidiVisual/>') +
        table([], [Array.from({ length: 20 }, (_, i) => `cột ${i}`)]) +
        p('Cuối'),
    ),
  );
  await page.evaluate(() => handle.setEditing(true));
  await page.getByText('Cuối').waitFor();
  const boxes = await page.locator('.fv-dx-c').evaluateAll(boxes =>
    boxes.map(box => {
      const { x, y, width } = box.getBoundingClientRect();
      return [box.textContent!, { x: Math.round(x), y: Math.round(y), width }] as const;
    }),
  );
  // The text serves as the key, so each one must occur once in the document; a second box with the
  // same text would replace the first.
  const at = new Map(boxes);
  // The row of x0, y0 and z0 has three plain cells and serves as the measure for the columns. The
  // grid gives them 1000, 2000 and 3000, so the third has to be about three times as wide as the
  // first, within 12 pixels.
  const [first, second, third] = ['x0', 'y0', 'z0'].map(text => at.get(text)!);
  assert.ok(first!.x < second!.x && second!.x < third!.x);
  assert.ok(Math.abs(third!.width - 3 * first!.width) < 12, 'as wide beside each other as in the document');
  // The rows come to the page in several parts.
  for (let i = 0; i < 32; i++) {
    // Each cell must have the left edge of its column from the first plain row, and the same top
    // as the first cell of its own row. A part of the table drawn with other column widths would
    // be noticed here.
    const cells = ['x', 'y', 'z'].map(column => at.get(column + i)!);
    assert.deepEqual(
      cells.map(({ x, y }) => [x, y]),
      [first, second, third].map(above => [above!.x, cells[0]!.y]),
    );
  }
  // Checks that a text begins at the left edge of the given column and at the same height as the
  // text named by `row`. So 'trong 1' has to open the third column, with 'trong 2' beside it and
  // not below.
  const stands = (text: string, column: { x: number } | undefined, row: string) =>
    assert.deepEqual([at.get(text)!.x, at.get(text)!.y], [column!.x, at.get(row)!.y], text);
  stands('NLĐ', third, 'cả hai');
  stands('a', second, 'Địa chỉ');
  stands('c', third, 'Địa chỉ');
  stands('d', second, 'trong 1');
  stands('trong 1', third, 'trong 2');
  assert.ok(at.get('b')!.x === second!.x && at.get('b')!.y > at.get('a')!.y);
  assert.ok(at.get('trái')!.x < at.get('phải')!.x, 'also where tables begin at the right');
  assert.ok(!at.has(''), 'what is written into a covered cell would be lost');
});

test('the page keys take the caret along', options, async t => {
  const texts = Array.from({ length: 200 }, (_, i) => `Điều ${i}.`);
  const page = await openFile(t, await docx(texts.map(text => p(text)).join('')));
  await page.evaluate(() => handle.setEditing(true));
  const caretAfter = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
    // Answers the number of the paragraph that has the focus, and fails if it lies even partly
    // outside the view. Each paragraph has its own index as its number, so the answer can be used
    // as an index too.
    return page.evaluate(() => {
      const { top, bottom } = document.activeElement!.getBoundingClientRect();
      const view = document.querySelector('.fv-dx')!.getBoundingClientRect();
      if (top < view.top || bottom > view.bottom) throw new Error('out of sight');
      return Number(document.activeElement!.textContent!.match(/\d+/));
    });
  };
  await page.locator('.fv-dx-t', { hasText: 'Điều 3.' }).click();
  const first = await caretAfter('PageDown');
  const second = await caretAfter('PageDown');
  // Both steps must be equally long, give or take a line. If the first press leads from 3 to 20,
  // the second has to lead to 36, 37 or 38.
  assert.ok(first > 8 && Math.abs(second - first - (first - 3)) <= 1, `${first}, ${second}`);
  await page.keyboard.type('Hà Nội');
  assert.match(await page.locator('.fv-dx-t').nth(second).innerText(), /Hà Nội/);
  assert.equal(await caretAfter('PageUp'), first);
  // At the top the view can't scroll any further, and the caret then goes to the first text
  // instead of staying where it was. The next check shows the same at the bottom, where the second
  // PageDown has to reach 199.
  assert.equal(await caretAfter('PageUp', 'PageUp', 'PageUp'), 0);
  assert.equal(await caretAfter('Control+End', 'PageUp', 'PageDown', 'PageDown'), 199);
});

test('the caret stays in the column, and what is deleted comes back to its cell', options, async t => {
  const rows = [
    ['Địa chỉ', 'một\nhai', 'ba'],
    ['Email', 'bốn', 'năm'],
  ];
  const file = await docx(p('Đầu') + table([1, 1, 1], rows) + p('Cuối'));
  const page = await openFile(t, file);
  await page.evaluate(() => handle.setEditing(true));
  const click = (text: string) => page.locator('.fv-dx-t', { hasText: text }).click();
  // Waits after each key, because an arrow that finds no further line in its text leads to another
  // one by a timer.
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      await page.waitForTimeout(20);
    }
    return page.evaluate(() => document.activeElement!.textContent);
  };
  await click('một');
  // In the order of the document, 'ba' and 'Email' come between 'hai' and 'bốn'. They are passed
  // over because their cells don't lie below the caret; 'Cuối' is outside the table and fits any
  // column.
  const down = [await press('ArrowDown'), await press('ArrowDown'), await press('ArrowDown')];
  assert.deepEqual(down, ['hai', 'bốn', 'Cuối']);
  await click('năm');
  assert.deepEqual([await press('ArrowUp'), await press('ArrowUp')], ['ba', 'Đầu']);
  await click('một');
  // Tab goes by cells, not texts: from 'một' it skips 'hai', which is in the same cell. On the way
  // back it stops at 'hai' first, so the second Shift+Tab has to skip 'một' to reach 'Địa chỉ'.
  assert.deepEqual([await press('Tab'), await press('Shift+Tab', 'Shift+Tab')], ['ba', 'Địa chỉ']);

  // A table with many columns reaches further than the text around it.
  const wide = Array.from({ length: 20 }, (_, i) => `cột ${i}.`);
  await show(page, await docx(p('Đầu') + table([], [wide]) + p('Cuối')));
  await page.evaluate(() => handle.setEditing(true));
  // The caret is now further right than any word of 'Cuối'. It must get there nevertheless, since
  // only cells are compared with the caret's column.
  await click('cột 19.');
  assert.equal(await press('ArrowDown'), 'Cuối');

  // Two empty lines leave room for a signature.
  await show(page, await docx(p('Đầu') + p('Giám đốc') + p('Cuối')));
  await page.evaluate(() => handle.setEditing(true));
  await click('Giám đốc');
  await press('End', 'Shift+Enter', 'Shift+Enter', 'Shift+Enter', 'K');
  await press('ArrowUp', 'ArrowUp', 'ArrowDown', 'ArrowUp', '1', 'ArrowDown');
  assert.equal(await press('2'), 'Giám đốc\n1\n2\nK');
  await press('Control+End', 'ArrowUp', 'Backspace');
  assert.equal(await press('ArrowDown'), 'Cuối', 'from the last line, though it is empty');

  await show(page, file);
  await page.evaluate(() => handle.setEditing(true));
  // However busy the computer is, the next keys are for the place below.
  await click('Email');
  // Puts off every timer by 300 ms until the first key is released, as on a busy computer. The
  // editor's own move is then still pending when the next key comes.
  await page.evaluate(() => {
    const { setTimeout } = globalThis;
    Object.assign(globalThis, { setTimeout: (run: () => void) => setTimeout(run, 300) });
    addEventListener('keyup', () => Object.assign(globalThis, { setTimeout }), { once: true });
  });
  // The exclamation mark arrives before the delayed timer has run. The editor has to finish the
  // pending move first, or the mark would be written into 'Email' instead of before 'Cuối'.
  for (const key of ['ArrowDown', '!']) await page.keyboard.press(key);
  assert.equal(await page.locator('.fv-dx-t').last().textContent(), '!Cuối');
  await press('Control+z');

  const cells = () =>
    page
      .locator('.fv-dx-td')
      .evaluateAll(cells => cells.map(cell => cell.textContent!.trim().replace(/\s+/g, ' ')));
  const before = await cells();
  await click('một');
  assert.equal(
    await press('Control+a', 'Delete', 'Backspace'),
    'hai',
    'the next words are for the same cell',
  );
  // 'một' and 'hai' are two paragraphs of the cell with index 1, so only that cell may change,
  // from 'một hai' to 'hai'. Two undos bring back the line and then its text.
  assert.deepEqual(await cells(), before.with(1, 'hai'));
  await press('Control+z', 'Control+z');
  assert.deepEqual(await cells(), before);
});

test('what is written into a cell that another one covers stays in view', options, async t => {
  // A `w:vMerge` without a value continues the cell above, and what such a cell holds is covered.
  // This one has words of its own, which have to be shown so that they can be edited; the empty
  // one in the third row has no text in the editor.
  const covered = { text: 'cỡ 3x4', props: '<w:vMerge/>' };
  const rows = [
    [{ text: 'Ảnh', props: '<w:vMerge w:val="restart"/>' }, 'Tên'],
    [covered, { text: sign, props: '' }],
    [{ ...covered, text: '' }, 'Tuổi'],
  ];
  const page = await openFile(t, await docx(table([1, 1], rows)));
  await page.evaluate(() => handle.setEditing(true));
  const texts = () => page.locator('.fv-dx-t').allTextContents();
  await page.locator('.fv-dx-t', { hasText: 'cỡ' }).click();
  for (const key of ['End', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'Enter', '!'])
    await page.keyboard.press(key);
  assert.deepEqual(await texts(), ['Ảnh', 'Tên', 'cỡ ', '!3x4', 'Tuổi']);

  // The caret passes over the empty one.
  await page.locator('.fv-dx-a').hover();
  await page.locator('[data-add]').click();
  for (const key of ['Backspace', '4']) await page.keyboard.press(key);
  assert.deepEqual(await texts(), ['Ảnh', 'Tên', 'cỡ ', '!3x4', '4Tuổi']);
});

test(
  'behind a link, and before a footnote, an Enter begins a paragraph; elsewhere it says why not',
  options,
  async t => {
    const link = '<w:hyperlink w:anchor="a"><w:r><w:t>kopi.example</w:t></w:r></w:hyperlink></w:p>';
    const mark = '<w:r><w:footnoteReference w:id="1"/></w:r></w:p>';
    // The link and the footnote mark bring the closing tag of the paragraph with them, so they
    // take the place of the one that `p` has written.
    const lines = p('Web:').replace('</w:p>', link) + p('Thank you.').replace('</w:p>', mark);
    const page = await openFile(t, await docx(lines));
    await page.evaluate(() => handle.setEditing(true));
    const texts = () => page.locator('.fv-dx-t').allTextContents();
    await atWords(page, 'example', 'ArrowRight', 'Enter', '1');
    await atWords(page, 'Thank you.', 'ArrowRight', 'Enter', '2');
    const made = ['Web:', 'kopi.example', '1', 'Thank you.', '2'];
    assert.deepEqual(await texts(), made);
    for (const _ of 'abcd') await page.keyboard.press('Control+z');
    assert.deepEqual(await texts(), ['Web:', 'kopi.example', 'Thank you.']);
    for (const _ of 'abcd') await page.keyboard.press('Control+y');
    // The editor shows 'Web:' and the link as two texts, but they are one paragraph of the file
    // and are saved as such.
    assert.deepEqual(await saveStarred(page), ['Web:kopi.example', '1', 'Thank you.', '2']);

    // Here the caret is within 'Thank you.', not at its end, and the split is refused with a
    // message. Adding a line below by the button still works, which gives the 3 its place before
    // '2'.
    await atWords(page, 'Thank', 'ArrowRight', 'Enter');
    await toast(page, "This paragraph can't be split.");
    for (const key of ['Shift+F6', 'Enter', '3']) await page.keyboard.press(key);
    assert.deepEqual(await texts(), made.toSpliced(4, 0, '3'));
  },
);

test('in a paragraph the Tab key writes its sign, and takes no words away', options, async t => {
  const page = await openFile(t, await docx(p('Một') + p('Hai')));
  await page.evaluate(() => handle.setEditing(true));
  // In the first paragraph a tab is written at both ends, and Shift+Tab at the end changes
  // nothing. In the second, all of 'Hai' is selected when Tab is pressed: the tab goes before the
  // word instead of replacing it, and the y follows the tab.
  for (const [nth, keys] of [
    ['Home', 'Tab', 'End', 'Tab', 'x', 'Shift+Tab'],
    ['Control+a', 'Tab', 'y'],
  ].entries()) {
    await page.locator('.fv-dx-t').nth(nth).click();
    for (const key of keys) await page.keyboard.press(key);
  }
  assert.deepEqual(await page.locator('.fv-dx-t').allTextContents(), ['\tMột\tx', '\tyHai']);
  await page.keyboard.press('Control+s');
  await page.locator('[data-answer="0"]').click();
  await page.waitForFunction(() => !handle.isDirty());
  const { analysis } = await openDocx(Uint8Array.from(await page.evaluate(() => [...saved.at(-1)!])));
  assert.deepEqual(
    analysis.paragraphs.map(({ parts }) => flatText(parts)),
    ['\tMột\tx', '\tyHai'],
  );
});

test('editing begins where the document was read', options, async t => {
  // The last hundred paragraphs have no text that could take the caret, so only the scroll
  // position of the editor is checked for them.
  const page = await openFile(t, await docx(p('dòng').repeat(300) + sign.repeat(100)));
  await page
    .locator('.dxr-scroll')
    .evaluate(pages => pages.scrollTo({ top: pages.scrollHeight, behavior: 'instant' }));
  await page.waitForFunction(() => !document.querySelector('.fv-bar')!.textContent!.includes(' 1/'));
  await page.evaluate(() => handle.setEditing(true));
  await page.waitForFunction(() => document.querySelector('.fv-dx')!.scrollTop > 3000);

  // However many short lines stand before, as in a list of contents.
  const clauses = Array.from({ length: 20 }, (_, i) => p(`Điều ${i + 1}`, '<w:pageBreakBefore/>'));
  await show(page, await docx(p('mục').repeat(300) + clauses.join('')));
  const bar = page.locator('.fv-bar-text', { hasText: '/' });
  await page.waitForFunction(() => / 1\/2\d/.test(document.querySelector('.fv-bar')!.textContent!));
  const total = Number((await bar.textContent())!.split('/')[1]);
  // Scrolls to the top of page `total - 9`. Each of the 20 clauses begins a page, so they fill the
  // last 20: with 25 pages, the first clause is on page 6 and page 16 has 'Điều 11', which must
  // get the focus.
  await page
    .locator('.dxr-scroll')
    .evaluate((pages, total) => pages.scrollTo({ top: (pages.scrollHeight * (total - 10)) / total }), total);
  await bar.getByText(`${total - 9}/`).waitFor();
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t:focus', { hasText: 'Điều 11' }).waitFor();

  // An old file has no pages.
  await page.evaluate(async () => {
    const blocks = [
      { t: 'table', rows: Array.from({ length: 100 }, () => ['một\nhai', 'ba']) },
      ...Array.from({ length: 60 }, (_, i) => ({ t: 'p', text: `Khoản ${i} ${'dài '.repeat(300)}` })),
    ];
    // Stands in for reading an old file and answers with the blocks made above: a long table, then
    // long paragraphs. The place has to be found by what is in view, as there are no page numbers
    // to go by.
    api.readDocText = async () => ({ ok: true, mtimeMs: 1, paragraphs: [], truncated: false, blocks }) as any;
    await showFile('cũ.doc');
  });
  await page.locator('.fv-doc p', { hasText: 'Khoản 30' }).evaluate(text => text.scrollIntoView());
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t:focus', { hasText: 'Khoản 30' }).waitFor();
});

test('a click beside a line puts the caret there, and a selection may end beside one', options, async t => {
  const lines = (...texts: string[]) =>
    `<w:p>${texts.map(text => `<w:r><w:t>${text}</w:t></w:r>`).join('<w:r><w:br/></w:r>')}</w:p>`;
  const field = '<w:fldSimple w:instr="DATE"><w:r><w:t>2/1</w:t></w:r></w:fldSimple>';
  const page = await openFile(
    t,
    await docx(lines('Một', 'Hai', 'Ba') + lines('Bốn', 'Năm', 'Sáu').replace('</w:p>', `${field}</w:p>`)),
  );
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t').first().click(); // it waits until the lines are drawn
  for (const nth of [0, 1]) {
    const text = page.locator('.fv-dx-t').nth(nth);
    const { x, y } = (await page.locator('.fv-dx-c').nth(nth).boundingBox())!;
    const line = (number: number) => y + 6 + 22 * number + 11;
    const before = (await text.textContent())!;
    const [first, second, third] = before.split('\n');
    // 300 pixels to the right is beyond the words, so the click is beside the line. The caret has
    // to go to the end of that line and not of the whole text. In the second paragraph a field
    // follows the text, which must make no difference.
    await page.mouse.click(x + 300, line(0));
    await page.keyboard.type('!');
    assert.equal(await text.textContent(), `${first}!\n${second}\n${third}`);
    await page.mouse.move(x + 12, line(1));
    await page.mouse.down();
    await page.mouse.move(x + 300, line(1), { steps: 4 });
    await page.mouse.up();
    await page.keyboard.type('x');
    assert.equal(await text.textContent(), `${first}!\nx\n${third}`);
    // A word of the third line is selected first. The click beside the second line must give that
    // choice up, so that the y goes behind the x and nothing is dragged or replaced.
    await page.mouse.dblclick(x + 14, line(2));
    await page.mouse.click(x + 300, line(1));
    await page.keyboard.type('y');
    assert.equal(await text.textContent(), `${first}!\nxy\n${third}`);
    // Three clicks choose one line where the text has several, so the z replaces 'xy' and leaves
    // the lines above and below.
    await page.mouse.click(x + 14, line(1), { clickCount: 3 });
    await page.keyboard.type('z');
    assert.equal(await text.textContent(), `${first}!\nz\n${third}`);
  }
});

test('words are copied together with what is kept between them', options, async t => {
  const field = '<w:fldSimple w:instr="DATE"><w:r><w:t>2/1</w:t></w:r></w:fldSimple>';
  const line = p('Ngày ').replace(
    '</w:p>',
    `${field}<w:r><w:t xml:space="preserve"> tại Huế</w:t></w:r></w:p>`,
  );
  const page = await openFile(t, await docx(line + p('Hết')));
  await page.evaluate(() => handle.setEditing(true));
  const texts = page.locator('.fv-dx-t');
  await texts.first().click();
  const copied = async () => {
    await page.evaluate(() => {
      // Listens on the window, so the editor's handlers on the way up have already run. Where they
      // have put nothing on the clipboard, the browser copies what is selected, and that is read
      // from the selection instead.
      const inEditor = new Promise(done =>
        addEventListener(
          'copy',
          event => done(event.clipboardData!.getData('text/plain') || `${getSelection()}`),
          { once: true },
        ),
      );
      Object.assign(globalThis, { inEditor }); // the page of all these tests has listeners of theirs
    });
    await page.keyboard.press('Control+c');
    return page.evaluate(() => (globalThis as any).inEditor);
  };
  const [first, last] = [(await texts.first().boundingBox())!, (await texts.nth(1).boundingBox())!];
  const y = first.y + first.height / 2;
  const ways: Record<string, () => Promise<unknown>> = {
    'Ctrl+A': () => page.keyboard.press('Control+a'),
    'three clicks': () => page.mouse.click(last.x + 20, y, { clickCount: 3 }),
  };
  for (const [way, choose] of Object.entries(ways)) {
    await choose();
    assert.equal(await copied(), 'Ngày 2/1 tại Huế', way);
    // ArrowLeft and Shift+ArrowRight leave a single letter selected. The marks on the other parts
    // must be gone by then, or the whole paragraph would be copied again.
    await page.keyboard.press('ArrowLeft');
    await page.keyboard.press('Shift+ArrowRight');
    assert.equal((await copied()).length, 1, `${way}, then a letter`);
  }
  const chip = (await page.locator('.fv-dx-a').boundingBox())!;
  // The mouse can select only within the text where it was pressed. Released on the field or
  // behind the last text, it takes in whole parts up to there, in either direction: from the end
  // of ' tại Huế' back to the field gives '2/1 tại Huế'. A drag within the first text copies
  // nothing more.
  for (const [from, to, expected] of [
    [first.x + 1, last.x + last.width + 40, 'Ngày 2/1 tại Huế'],
    [first.x + 1, chip.x + 20, 'Ngày 2/1'],
    [last.x + last.width - 1, chip.x + 20, '2/1 tại Huế'],
    [first.x + 1, first.x + first.width - 1, 'Ngày '],
  ] as const) {
    await texts.last().click(); // or the words that are chosen already would be dragged
    await page.mouse.move(from, y);
    await page.mouse.down();
    await page.mouse.move(to, y, { steps: 4 });
    await page.mouse.up();
    assert.equal(await copied(), expected);
  }
  await page.mouse.dblclick(first.x + 5, y);
  assert.equal((await copied()).trim(), 'Ngày', 'a word alone');

  // What is typed takes the place of the text with the caret, and of nothing that is kept.
  await texts.first().click();
  for (const key of ['Control+a', 'x', 'Control+a']) await page.keyboard.press(key);
  assert.equal(await copied(), 'x2/1 tại Huế');
  // The text now ends with a line break, which needs another one to be displayed. That extra one
  // isn't part of the text, so exactly one may be copied: 'x\n2/1 tại Huế'.
  for (const key of ['End', 'Shift+Enter', 'Control+a']) await page.keyboard.press(key);
  assert.equal(await copied(), 'x\n2/1 tại Huế');
});

test('a click anywhere in a cell but on its button is for the cell', options, async t => {
  const cells = ['Một', 'Hai'].map(text => `<w:tc>${p(text)}</w:tc>`).join('');
  const page = await openFile(t, await docx(`<w:tbl><w:tr>${cells}</w:tr></w:tbl>${p('Hết')}`));
  await page.evaluate(() => handle.setEditing(true));
  const texts = page.locator('.fv-dx-t');
  await texts.first().click();
  const { x, y, width } = (await page.locator('.fv-dx-c').nth(1).boundingBox())!;
  // Four points from right to left of the place where the button appears, coming closer to the
  // edge. Each click has to put the caret at the end of 'Hai', so the digits line up as 'Hai0123'.
  for (const [i, fromRight] of [60, 45, 36, 30].entries()) {
    await page.mouse.move(x + width - fromRight, y + 12); // where the button comes up
    await page.mouse.click(x + width - fromRight, y + 12);
    await page.keyboard.type(`${i}`);
  }
  // Keeps the buttons invisible for a minute by delaying their animation. A click where one will
  // appear must then go to the cell, since nobody can have meant the button.
  const unseen = await page.addStyleTag({
    content: '.fv-dx-pointed > * { animation-delay: 60s !important }',
  });
  t.after(() => unseen.evaluate(style => (style as Element).remove())); // the next test has the same page
  const first = (await page.locator('.fv-dx-c').first().boundingBox())!;
  await page.mouse.click(first.x + first.width - 12, first.y + 12); // on the button, before one can see it
  await page.keyboard.type('!');
  assert.deepEqual(await texts.allTextContents(), ['Một!', 'Hai0123', 'Hết']);
});

test('whoever clicks beside what stays as it is writes into no other line', options, async t => {
  const field = '<w:fldSimple w:instr="DATE"><w:r><w:t>2/1</w:t></w:r></w:fldSimple>';
  const control = `<w:sdt><w:sdtContent>${p('Ba')}</w:sdtContent></w:sdt>`;
  const page = await openFile(t, await docx(`${p('Một')}<w:p>${field}</w:p>${control}${p('Hết')}`));
  await page.evaluate(() => handle.setEditing(true));
  // The rows with index 1 and 2 are a paragraph with only a field and one inside a content
  // control. After a click on either, the x must go nowhere, not even into 'Một', which had the
  // caret before.
  for (const nth of [1, 2]) {
    await page.locator('.fv-dx-t').first().click();
    await page.locator('.fv-dx-c').nth(nth).click();
    await page.keyboard.type('x');
  }
  assert.deepEqual(await page.locator('.fv-dx-t').allTextContents(), ['Một', 'Ba', 'Hết']);
  await page.locator('.fv-dx-lock').click();
  assert.equal(await page.evaluate(() => document.activeElement!.textContent), 'Ba');
  // The keys that take something back are for the whole letter.
  await page.locator('.fv-dx-t').first().click();
  await page.keyboard.type('!');
  // The field has no text to put the caret into, yet Control+z must still reach the editor and
  // take back the exclamation mark.
  await page.locator('.fv-dx-a').click();
  await page.keyboard.press('Control+z');
  assert.equal(await page.locator('.fv-dx-t').first().textContent(), 'Một');
});

test('buttons that are pressed again go on there, also at the edge of the view', options, async t => {
  const cells = ['a', 'b', 'c'].map(text => `<w:tr><w:tc>${p(text)}</w:tc></w:tr>`).join('');
  const lines = Array.from({ length: 40 }, (_, i) => `${i}`);
  const page = await openFile(t, await docx(`<w:tbl>${cells}</w:tbl>${lines.map(line => p(line)).join('')}`));
  await page.evaluate(() => handle.setEditing(true));
  const rows = page.locator('.fv-dx-p');
  /** Presses a button of a row twice, and answers what stands there then. */
  const pressTwice = async (nth: number, button: string) => {
    await rows.nth(nth).hover({ position: { x: 50, y: 8 } });
    const { x, y, width } = (await rows.nth(nth).locator(button).boundingBox())!;
    // Aims near the top of the button, because its lower part may lie outside the view. From here
    // on the pointer doesn't move, so the second press hits whatever has come to that spot.
    await page.mouse.move(x + width / 2, y + 6);
    await page.waitForTimeout(500); // until one has seen it
    for (const _ of 'ab') {
      await page.mouse.down();
      await page.mouse.up();
      await page.waitForTimeout(300); // the browser finds out what is below the pointer now
    }
    return page.locator('.fv-dx-t').allTextContents();
  };
  // The last cell is the lowest line, the second time in part.
  for (const hidden of [0, 12]) {
    // Cuts the view off at the lower edge of the third row, or 12 pixels above it. It is scrolled
    // to the top first, since the height is taken from where the row stands on the screen.
    await rows.nth(2).evaluate((row, hidden) => {
      const view = row.closest<HTMLElement>('.fv-dx')!;
      view.scrollTop = 0;
      view.style.flex = 'none';
      view.style.height = `${row.getBoundingClientRect().bottom - view.getBoundingClientRect().top - hidden}px`;
    }, hidden);
    // Both presses have to add a line below 'c'. The row must therefore keep its place under the
    // pointer, though the new lines find no room in view.
    assert.deepEqual(await pressTwice(2, '[data-add]'), ['a', 'b', 'c', '', '', ...lines]);
    for (const _ of 'ab') await page.keyboard.press('Control+z');
  }
  // The three cells come first, so row 23 holds '20'. When it's deleted at the upper edge, '21'
  // has to move under the pointer, and the second press deletes that one.
  await rows.nth(23).evaluate(row => row.scrollIntoView({ block: 'start' }));
  const left = await pressTwice(23, '[data-delete]');
  assert.deepEqual(
    lines.filter(line => !left.includes(line)),
    ['20', '21'],
  );
});
