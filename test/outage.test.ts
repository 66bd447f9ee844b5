import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { colleague } from './kit/desks.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('everything arrives in the end, once and in order', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const network = await openNetwork(t);
  const computers = [await network.addComputer(), await network.addComputer()] as const;
  const an = await openDesk(t, { name: 'An', computer: computers[0] });
  const binh = await openDesk(t, { name: 'Bình', computer: computers[1] });
  const { deviceId: binhId } = await colleague(an.page, 'Bình');
  const { deviceId: anId } = await colleague(binh.page, 'An');

  const written = new Map<Page, string[]>([
    [an.page, []],
    [binh.page, []],
  ]);
  const write = (page: Page, text: string) => {
    written.get(page)!.push(text);
    const to = page === an.page ? binhId : anId;
    return page.evaluate(([chatId, content]) => talvero.send(chatId!, content!), [to, text]);
  };
  const received = async (page: Page) => {
    const from = page === an.page ? binhId : anId;
    const { items } = await page.evaluate(id => talvero.getMessages(id), from);
    return items.filter(message => !message.out).map(message => message.text);
  };
  const arrived = async (page: Page, text: string) => {
    while (!(await received(page)).includes(text)) await pause(50);
  };

  await write(an.page, 'một');
  await write(binh.page, 'hai');
  await Promise.all([arrived(binh.page, 'một'), arrived(an.page, 'hai')]);

  computers[1].changeAddress('10.77.0.99');
  await write(an.page, 'ba');
  await write(binh.page, 'bốn');
  await Promise.all([arrived(binh.page, 'ba'), arrived(an.page, 'bốn')]);

  await binh.kill();
  await binh.page.goto('about:blank');
  await write(an.page, 'năm');
  await write(an.page, 'sáu');
  await binh.start();
  await arrived(binh.page, 'sáu');

  computers[0].pullCable();
  await write(binh.page, 'bảy');
  await colleague(binh.page, 'An', false);
  await write(binh.page, 'tám');
  computers[0].plugCable();
  await arrived(an.page, 'tám');

  assert.deepEqual(await received(binh.page), written.get(an.page));
  assert.deepEqual(await received(an.page), written.get(binh.page));
});
