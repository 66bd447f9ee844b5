import assert from 'node:assert/strict';
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Talvero } from '../src/shared/bridge/index.ts';
import { eventually } from './kit/eventually.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { dataOf } from './kit/program.ts';

declare const talvero: Talvero;

test('damaged files are set aside and named once, with their place', { skip: withoutBrowser }, async t => {
  const desk = await openDesk(t, { language: 'en_US' });
  const { page, home } = desk;
  const banner = page.locator('#storageBanner');
  assert.equal(await banner.isVisible(), false);
  await desk.quit();
  const data = dataOf(home);
  for (const name of ['data.json', 'identity.json', 'share.json'])
    writeFileSync(join(data, name), '{"peers":{"an');
  await desk.start();
  await banner.getByText('started with an empty list').waitFor();
  for (const name of readdirSync(data).filter(name => name.includes('damaged')))
    await banner.getByText(join(data, name)).waitFor();
  await desk.kill();
  await desk.start();
  await banner.getByText('see you as a new device').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click(); // the name is lost, too
  await banner.getByRole('button').click();
  await banner.waitFor({ state: 'hidden' });
  await page.reload();
  await page.locator('#chatList').waitFor();
  await desk.quit();
  await desk.start();
  await page.locator('#chatList').waitFor();
  assert.equal(await banner.isVisible(), false);
});

test('what was being written outlives a reload, a power cut and the browser’s own storage', {
  skip: withoutBrowser,
}, async t => {
  const desk = await openDesk(t, { name: 'An' });
  const { page } = desk;
  const written = page.locator('#msgInput');
  const open = async () => {
    await page.click('#railChat');
    await page.click('[data-chat="announce"]');
  };
  const shows = (text: string) => eventually(async () => assert.equal(await written.inputValue(), text));
  await open();
  await written.fill('Tối nay');
  await page.reload();
  await open();
  await shows('Tối nay');
  await written.pressSequentially(' cắt nước');
  await eventually(async () =>
    assert.match(JSON.stringify(await page.evaluate(() => talvero.getRemembered())), /cắt nước/),
  );
  await desk.kill();
  await page.evaluate(() => localStorage.clear()); // as where another program has taken the page's port
  await desk.start();
  await open();
  await shows('Tối nay cắt nước');
});

test('what a version before has left in the browser is taken over once', {
  skip: withoutBrowser,
}, async t => {
  const desk = await openDesk(t, { name: 'An' });
  const { page } = desk;
  const written = page.locator('#msgInput');
  const startAnew = async () => {
    await desk.kill();
    for (const name of readdirSync(dataOf(desk.home)))
      if (name.startsWith('data.json')) rmSync(join(dataOf(desk.home), name));
  };
  await startAnew();
  await page.evaluate(() => localStorage.setItem('talvero-drafts', '[["announce","Tối nay"]]'));
  for (const left of ['Tối nay', '']) {
    await desk.start();
    await page.click('#railChat');
    await page.click('[data-chat="announce"]');
    await eventually(async () => assert.equal(await written.inputValue(), left));
    await startAnew(); // as after a damaged disk, or for another user of the computer
  }
});
