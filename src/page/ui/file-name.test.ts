import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./file-name.ts') & typeof import('./render.ts');

test('a name is shown with all its blanks, wherever it is parted', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['ui/file-name.ts', 'ui/render.ts']);
  for (const name of ['HĐLĐ 021-2027 Trần Minh Khoa.docx', 'HĐLĐ 021-2027 Trần  Thị Minh Khoa.docx']) {
    await page.evaluate(name => ui.render(document.getElementById('overlays')!, ui.fileNameHtml(name)), name);
    const shown = await page.locator('#overlays').innerText();
    assert.equal(shown.replace('\n', ''), name); // which stands between its parts
  }
});
