import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./file-name.ts') & typeof import('./html.ts') & typeof import('./render.ts');

test('a name is seen with all its blanks, and two offers differ where their customers do', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['ui/file-name.ts', 'ui/html.ts', 'ui/render.ts']);
  for (const [name, seen] of [
    ['HĐLĐ 021-2027 Trần  Thị Minh Khoa.docx', 'Trần  Thị'],
    ['Báo giá gạo Công ty Minh Phát 02-01-2027.docx', 'Minh Phát'],
    [`Báo giá.pdf${' '.repeat(180)}.exe`, '.exe'],
  ] as const) {
    const isSeen = await page.evaluate(
      ([name, seen]) => {
        const box = document.getElementById('overlays')!;
        ui.render(box, ui.html`<p style="width: 240px">${ui.fileNameHtml(name)}</p>`);
        const text = box.querySelector('.file-name')!.firstChild as Text;
        const range = document.createRange();
        range.setStart(text, text.data.indexOf(seen));
        range.setEnd(text, text.data.indexOf(seen) + seen.length);
        const { left, right } = box.firstElementChild!.getBoundingClientRect();
        return [...range.getClientRects()].every(rect => rect.left >= left && rect.right <= right + 1);
      },
      [name, seen] as const,
    );
    assert.ok(isSeen, `${seen} in ${name}`);
  }
});
