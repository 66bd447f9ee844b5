import { writeFileSync } from 'node:fs';
import type { TestContext } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import type { Locator, Page } from 'playwright-core';
import { peerNamed } from './back-end.ts';
import { type Computer, openNetwork } from './network.ts';
import { openDesk } from './page.ts';

declare const talvero: import('../../src/shared/bridge/index.ts').Talvero;

/** Colleagues at their own desks, who all see each other. */
export async function openDesks(t: TestContext, ...names: string[]) {
  const network = await openNetwork(t);
  const computers: Computer[] = [];
  for (const _ of names) computers.push(await network.addComputer());
  const desks = await Promise.all(names.map((name, i) => openDesk(t, { name, computer: computers[i] })));
  for (const [i, { page }] of desks.entries())
    for (const name of names.toSpliced(i, 1)) await chat(page, name).waitFor();
  return desks;
}

/** `peerNamed` of this page's back end. */
export const colleague = (page: Page, name: string) =>
  peerNamed({ talvero: { getPeers: () => page.evaluate(() => talvero.getPeers()) } }, name);

export const chat = (page: Page, name: string): Locator =>
  page.locator('#chatList .chat-item', { hasText: name });
/** The message with this text of its own; a quote of it doesn't count. */
export const row = (page: Page, text: string): Locator =>
  page.locator('#messages .msg-row', { has: page.locator('.msg-text, .slip', { hasText: text }) });
export const button = (at: Page | Locator, name: string) => at.getByRole('button', { name, exact: true });

export async function write(page: Page, text: string) {
  await page.fill('#msgInput', text);
  await page.press('#msgInput', 'Enter');
}

export async function choose(page: Page, message: Locator, entry: string) {
  await message.waitFor();
  const bubble = message.locator('.bubble'); // the space beside it has no menu
  await ((await bubble.count()) ? bubble : message).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

export async function openHeaderMenu(page: Page, entry: string) {
  await page.click('#chatMenuBtn');
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

/** Picks files in the dialog that this opens. The browser shows none when a busy machine takes seconds to ask for it. */
export async function pick(page: Page, open: Locator, files: string | string[]): Promise<void> {
  for (let tries = 0; tries < 5; tries++) {
    const opened = page.waitForEvent('filechooser', { timeout: 15_000 }).catch(() => null);
    await open.click();
    const chooser = await opened;
    if (chooser) return chooser.setFiles(files);
  }
  throw new Error('No file dialog comes');
}

export function picture(path: string, color: string) {
  const canvas = createCanvas(64, 48);
  const context = canvas.getContext('2d');
  context.fillStyle = color;
  context.fillRect(0, 0, 64, 48);
  writeFileSync(path, canvas.toBuffer('image/png'));
  return path;
}
