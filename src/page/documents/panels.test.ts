import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./documents.ts') &
  typeof import('./panels.ts') &
  typeof import('../shell/modes.ts');
declare const told: unknown[][];

/** Runs in the page: sets the screen up once more, so that the test can reach it, and then adds panels to it. */
function prepare() {
  for (const id of ['colleaguesColumn', 'colleaguesView']) document.getElementById(id)!.remove();
  for (const id of ['filesColumn', 'filesView']) {
    const old = document.getElementById(id)!;
    old.replaceWith(old.cloneNode(false));
  }
  ui.setUpDocuments();
  const told: unknown[][] = [];
  const tell =
    (what: string) =>
    (...more: unknown[]) =>
      void told.push([what, ...more.map(value => (value instanceof Element ? value.id : value))]);
  Object.assign(globalThis, { told });
  return ui.setRail('files').then(() => {
    const before = document.querySelectorAll('#filesModes *, #filesInContent:not([hidden])').length;
    ui.addPanel('colleagues', { show: tell('show'), hide: tell('hide'), openSharing: tell('sharing') });
    ui.addPanel('content', {
      show: tell('find'),
      search: tell('search'),
      openSettings: tell('settings'),
      privacyNote: () => '',
    });
    return before;
  });
}

test('what other areas add appears on the screen, and is left alone while nobody looks', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['documents/documents.ts', 'documents/panels.ts', 'shell/modes.ts']);
  assert.equal(await page.evaluate(prepare), 0);
  const heard = () => page.evaluate(() => told.splice(0).map(String));

  await page.fill('#filesSearch', 'thuê');
  await page.click('#filesInContent');
  assert.deepEqual(await heard(), ['find,filesFound', 'search,thuê']);
  assert.ok((await page.isVisible('#filesFound')) && !(await page.isVisible('#filesChips')));
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  assert.deepEqual(await heard(), ['search,']);
  assert.ok(await page.isVisible('#filesChips'));

  await page.click('#filesModes [data-remote]');
  assert.ok((await page.isVisible('#colleaguesView')) && !(await page.isVisible('#filesColumn')));
  await page.evaluate(() => ui.setRail('chat'));
  assert.equal(await page.isVisible('#colleaguesView'), false);
  await page.evaluate(() => ui.setRail('files'));
  assert.deepEqual(await heard(), [
    'show,colleaguesColumn,colleaguesView',
    'hide',
    'show,colleaguesColumn,colleaguesView',
  ]);
});
