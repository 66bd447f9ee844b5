/*
 * Draws markup into a page of the demo, changes something there as a user or another drawing
 * function would, draws again and looks at what has stayed. The subtests of the first test share
 * that page and are awaited one after another, so each begins by putting an empty section in place
 * of what the last one left. The second test needs no page: it compares the text that `html` makes
 * of awkward values.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

/**
 * Callbacks given to `evaluate` run in the page, where nothing of this module exists: they take
 * the functions from this global, and values such as `count` have to be passed as arguments.
 */
declare const ui: typeof import('./html.ts') & typeof import('./render.ts');

/** Draws into an empty part of the page. */
const clean = (page: Page) =>
  page.evaluate(() => {
    // A new section each time, because `render` remembers by element what it drew; in an old one,
    // equal markup would be skipped.
    document.getElementById('overlays')!.replaceChildren(document.createElement('section'));
  });

test('a redraw takes nothing from the user', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['ui/html.ts', 'ui/render.ts']);

  await t.test('text, caret and focus of the field being typed in', async () => {
    await clean(page);
    const draw = (count: number) =>
      page.evaluate(count => {
        const { html, render } = ui;
        render(
          document.querySelector('#overlays section')!,
          html`<b>${count}</b>${count > 1 && html`<i>new</i>`}<input id="a" value="${count}"><textarea id="b">${count}</textarea>`,
        );
      }, count);
    await draw(1);
    await page.fill('#a', 'Xin chào');
    await page.evaluate(() => document.querySelector<HTMLInputElement>('#a')!.setSelectionRange(3, 5));
    // The new `<i>` comes to stand before the input, which is still found by its id. As it has the
    // focus, its `value` attribute isn't touched, so the 2 doesn't replace the typed text.
    await draw(2);
    const field = () =>
      page.evaluate(() => {
        const { id, value, selectionStart, selectionEnd } = document.activeElement as HTMLInputElement;
        return [id, value, selectionStart, selectionEnd];
      });
    assert.deepEqual(await field(), ['a', 'Xin chào', 3, 5]);
    // This moves the focus from the input to the textarea, so the next drawing may write its 3
    // into the input but has to spare the textarea.
    await page.fill('#b', 'ghi chú');
    await draw(3);
    assert.equal(await page.inputValue('#b'), 'ghi chú');
    assert.equal(await page.inputValue('#a'), '3', 'a field that nobody types in shows what was drawn');
  });

  await t.test('the same, when parts of its kind come and go beside it', async () => {
    // `withFocus` looks for the focused field by its id, and by its name where it has none; both
    // ways are tried.
    for (const isNamed of [false, true]) {
      await clean(page);
      const shown = await page.evaluate(isNamed => {
        const { html, render } = ui;
        const root = document.querySelector('#overlays section')!;
        const field = html`<textarea ${isNamed ? html`name="b"` : html`id="b"`}></textarea>`;
        const part = (name: string) => html`<div><i>${name}</i>${name === 'b' ? field : html`<input>`}</div>`;
        const draw = (...names: string[]) => render(root, html`${names.map(part)}`);
        draw('a', 'b', 'c');
        const typed = root.querySelector('textarea')!;
        typed.focus();
        typed.value = 'đang gõ';
        // The `<div>` parts have no key, so only the focused field tells which one is b. From bc
        // to cb, a new c is inserted before the b that stays, and the old c after it is removed.
        return ['xaybc', 'bc', 'cb'].map(names => {
          draw(...names);
          return [root.textContent, document.activeElement === typed && typed.value];
        });
      }, isNamed);
      assert.deepEqual(
        shown,
        ['xaybc', 'bc', 'cb'].map(names => [names, 'đang gõ']),
      );
    }
  });

  await t.test('the scroll position and the selected text', async () => {
    await clean(page);
    const draw = (rows: number) =>
      page.evaluate(rows => {
        const { html, render } = ui;
        render(
          document.querySelector('#overlays section')!,
          html`<ul id="list" class="selectable" style="height: 50px; overflow: auto">
            ${Array.from({ length: rows }, (_, i) => html`<li id="row${i}">line ${i} of ${rows}</li>`)}</ul>`,
        );
      }, rows);
    await draw(30);
    await page.evaluate(() => {
      document.querySelector('#list')!.scrollTop = 120;
      const line = document.querySelector('#row7')!.firstChild!;
      getSelection()!.setBaseAndExtent(line, 0, line, 6);
    });
    await draw(300); // with which each line goes on
    assert.deepEqual(
      await page.evaluate(() => [document.querySelector('#list')!.scrollTop, String(getSelection())]),
      [120, 'line 7'],
    );
  });

  await t.test('rows with a key move with their focus instead of being written anew', async () => {
    await clean(page);
    const [order, focused] = await page.evaluate(() => {
      const { html, render } = ui;
      const root = document.querySelector('#overlays section')!;
      const draw = (...keys: string[]) => {
        render(root, html`${keys.map(key => html`<p data-key="${key}" tabindex="0">${key}</p>`)}`);
        return [...root.children];
      };
      const rows = draw('a', 'b', 'c');
      // This row has neither id nor name, so `withFocus` can't pair it. Its key does, and
      // `moveBefore` takes it to the front without a blur.
      (rows[2] as HTMLElement).focus();
      const after = draw('c', 'x', 'a', 'b');
      return [after.map(element => rows.indexOf(element)), document.activeElement?.textContent];
    });
    // The former places in the new order: c was at 2, x is new and gives −1, a was at 0 and b at
    // 1.
    assert.deepEqual(order, [2, -1, 0, 1]);
    assert.equal(focused, 'c');
  });

  await t.test('a tick that the markup says nothing new of', async () => {
    await clean(page);
    const ticks = await page.evaluate(() => {
      const { html, render } = ui;
      const root = document.querySelector('#overlays section')!;
      // The title differs each time, or `render` would return early on equal markup. The click
      // sets no `checked` attribute, so the second drawing finds nothing to change; the third adds
      // the attribute and the fourth removes it, which clears the tick.
      const draw = (title: string, checked: string) => {
        render(root, html`<input type="checkbox" title="${title}" ${checked}>`);
        return root.querySelector('input')!.checked;
      };
      draw('1', '');
      root.querySelector('input')!.click();
      return [draw('2', ''), draw('3', 'checked'), draw('4', '')];
    });
    assert.deepEqual(ticks, [true, true, false]);
  });

  await t.test('what was drawn into an element that is empty here', async () => {
    await clean(page);
    const text = await page.evaluate(() => {
      const { append, html, render } = ui;
      const root = document.querySelector('#overlays section')!;
      const draw = (title: string) => render(root, html`<h1>${title}</h1><ul></ul>`);
      draw('a');
      // `append` marks the list as a region, so `patch` leaves its content alone while the markup
      // around it holds it empty.
      append(root.querySelector('ul')!, html`<li>own</li>`);
      draw('b');
      return root.textContent;
    });
    assert.equal(text, 'bown');
  });

  await t.test('a drawing knows what was changed by hand since the last one', async () => {
    await clean(page);
    const text = await page.evaluate(() => {
      const { append, html, render, replace } = ui;
      const root = document.querySelector('#overlays section')!;
      const draw = () => render(root, html`<div><p>1</p></div>`);
      draw();
      append(root, html`<p>2</p>`);
      append(root, html`<p>0</p>`, 'start');
      replace(root.querySelector('div > p')!, html`<p class="own">one</p>`);
      const before = root.textContent;
      // The markup is the same as in the first drawing; it is compared with the page again only
      // because `append` and `replace` made the root forget it.
      draw();
      return [before, root.innerHTML];
    });
    assert.deepEqual(text, ['0one2', '<div><p>1</p></div>']);
  });
});

test('markup holds every text literally', async () => {
  const { html, safeUrl } = await import('./html.ts');
  // The `&amp;` at the end is text like the rest, so its ampersand is escaped once more.
  const name = `"><img src=x onerror='alert(1)'>&amp;`;
  // Of the values in the list, null, false and undefined leave nothing behind, but 0 is written.
  const drawn = html`<b title="${name}">${name}</b>${[html`<i></i>`, null, false, 0, undefined]}`.text;
  const safe = '&quot;&gt;&lt;img src=x onerror=&#39;alert(1)&#39;&gt;&amp;amp;';
  assert.equal(drawn, `<b title="${safe}">${safe}</b><i></i>0`);
  for (const url of ['javascript:alert(1)', ' https://a', 'file:///etc']) assert.equal(safeUrl(url), '');
});
