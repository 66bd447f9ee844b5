import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { openBackEnd, peerNamed } from './kit/back-end.ts';
import { chat, picture, row } from './kit/desks.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

test('what came while the window was closed waits in it, with its pictures', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const network = await openNetwork(t);
  const computers = [await network.addComputer(), await network.addComputer()] as const;
  const [an, binh] = await Promise.all([
    openBackEnd(t, 'An', computers[0]),
    openDesk(t, { name: 'Bình', computer: computers[1] }),
  ]);
  const { deviceId } = await peerNamed(an, 'Bình');
  await chat(binh.page, 'An').waitFor();
  const address = binh.page.url();
  await binh.page.goto('about:blank');
  await an.talvero.send(deviceId, 'Mai họp nhé');
  await an.talvero.sendFiles(deviceId, [picture(join(an.home, 'Sơ đồ.png'), 'red')]);
  while (!existsSync(join(binh.home, 'Downloads/Talvero/An/Sơ đồ.png'))) await pause(20);

  await binh.page.goto(address);
  await chat(binh.page, 'An').getByText('2', { exact: true }).waitFor();
  await chat(binh.page, 'An').click();
  await row(binh.page, 'Mai họp nhé').waitFor();
  await chat(binh.page, 'An').locator('.badge').waitFor({ state: 'detached' });
  await binh.quit();
  await binh.start();
  await chat(binh.page, 'An').waitFor();
  assert.equal(await chat(binh.page, 'An').locator('.badge').count(), 0);
});
