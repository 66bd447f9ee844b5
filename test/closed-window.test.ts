import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { chat, openDesks, picture, row, write } from './kit/desks.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('what came while the window was closed waits in it, with its pictures', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const [an, binh] = await openDesks(t, 'An', 'Bình');
  const address = binh!.page.url();
  await binh!.page.goto('about:blank');
  await chat(an!.page, 'Bình').click();
  await write(an!.page, 'Mai họp nhé');
  const photo = picture(join(an!.home, 'Sơ đồ.png'), 'red');
  await an!.page.evaluate(async path => {
    const { deviceId } = (await talvero.getPeers()).find(({ name }) => name === 'Bình')!;
    await talvero.sendFiles(deviceId, [path]);
  }, photo);
  while (!existsSync(join(binh!.home, 'Downloads/Talvero/An/Sơ đồ.png'))) await pause(20);

  await binh!.page.goto(address);
  await chat(binh!.page, 'An').getByText('2', { exact: true }).waitFor();
  await chat(binh!.page, 'An').click();
  await row(binh!.page, 'Mai họp nhé').waitFor();
  await chat(binh!.page, 'An').locator('.badge').waitFor({ state: 'detached' });
  await binh!.quit();
  await binh!.start();
  await chat(binh!.page, 'An').waitFor();
  assert.equal(await chat(binh!.page, 'An').locator('.badge').count(), 0);
});
