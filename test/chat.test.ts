import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import type { Locator, Page } from 'playwright-core';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

const skip = withoutBrowser || withoutNetwork;

/** Colleagues at their own desks, who all see each other. */
async function openOffice(t: TestContext, ...names: string[]) {
  const network = await openNetwork(t);
  const computers = [];
  for (const _ of names) computers.push(await network.addComputer());
  const desks = await Promise.all(names.map((name, i) => openDesk(t, { name, computer: computers[i] })));
  for (const [i, { page }] of desks.entries())
    for (const name of names.toSpliced(i, 1)) await chat(page, name).waitFor();
  return desks;
}

const chat = (page: Page, name: string): Locator => page.locator('#chatList .chat-item', { hasText: name });
/** The message with this text of its own; a quote of it doesn't count. */
const row = (page: Page, text: string): Locator =>
  page.locator('#messages .msg-row', { has: page.locator('.msg-text', { hasText: text }) });

async function write(page: Page, text: string) {
  await page.fill('#msgInput', text);
  await page.press('#msgInput', 'Enter');
}

async function choose(page: Page, message: Locator, entry: string) {
  await message.click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

test('two colleagues write, correct and answer each other', { skip }, async t => {
  const [an, binh] = (await openOffice(t, 'An', 'Bình')).map(desk => desk.page) as [Page, Page];
  await chat(an, 'Bình').click();
  await chat(binh, 'An').click();

  await write(an, 'Họp lúc 3 giờ <b>nhé</b>');
  await choose(binh, row(binh, 'Họp lúc 3 giờ <b>nhé</b>'), 'Trả lời');
  await write(binh, 'Dạ được anh');
  await row(an, 'Dạ được anh').locator('.msg-quote', { hasText: 'Họp lúc 3 giờ' }).waitFor();

  // What was being written stays, when an older message is corrected in between.
  await an.fill('#msgInput', 'Nhớ mang');
  await choose(an, row(an, 'Họp lúc 3 giờ'), 'Sửa');
  await write(an, 'Họp lúc 4 giờ');
  assert.equal(await an.inputValue('#msgInput'), 'Nhớ mang');
  await row(binh, 'Họp lúc 4 giờ').getByText('đã sửa').waitFor();

  await choose(an, row(an, 'Dạ được anh'), 'Thả cảm xúc');
  await an.click('[data-emoji="👍"]');
  await row(binh, 'Dạ được anh').getByRole('button', { name: '👍 1' }).waitFor();
  await row(an, 'Dạ được anh').getByRole('button', { name: '👍 1' }).click();
  await row(binh, 'Dạ được anh').getByRole('button', { name: '👍 1' }).waitFor({ state: 'detached' });

  await choose(binh, row(binh, 'Dạ được anh'), 'Thu hồi');
  await row(an, 'Tin nhắn đã được thu hồi').waitFor();
});
