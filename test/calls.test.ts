import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { findBrowser } from '../src/main/platform/browser/chrome.ts';
import { chat } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { bePatient, ended, hold, openPhones, release, until, type Watched } from './kit/phones.ts';
import { environment } from './kit/program.ts';
import { temporaryFolder } from './kit/temporary-folder.ts';

declare const watched: Watched;
declare const CallUI: typeof import('../src/page/calls/calls.ts').CallUI;

test('two colleagues call each other', { skip: withoutBrowser || withoutNetwork }, async t => {
  const { an, binh, both, talk } = await openPhones(t);

  await t.test('and talk', async () => {
    await an.click('#callBtn');
    await an.locator('#callPeer', { hasText: 'Đang gọi' }).waitFor();
    await an.click('#callMute');
    await binh.click('#callAccept');
    for (const page of both) await page.locator('#callPeer', { hasText: /\d:(?!00)\d\d/ }).waitFor();
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), false);
    await an.click('#callMute');
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), true);
    await binh.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('or not', async () => {
    await an.click('#callBtn');
    await binh.click('#callReject');
    await ended(both, 'Cuộc gọi bị từ chối', 'Bạn đã từ chối cuộc gọi');
    await chat(binh, 'Bảng tin').click();
    await an.click('#callBtn');
    await binh.locator('#incomingCall').waitFor();
    await an.click('#callHangup');
    await chat(binh, 'An').locator('.badge', { hasText: '1' }).waitFor();
    await chat(binh, 'An').click();
    await ended(both, 'Đã gọi – không trả lời', 'Cuộc gọi nhỡ');
  });

  await t.test('at the same moment', async () => {
    for (const page of both) await hold(page, 'before');
    for (const page of both) await page.click('#callBtn');
    for (const page of both) await page.waitForFunction(() => watched.signals.includes('CALL_OFFER'));
    await Promise.all(both.map(release));
    for (const page of both) await until(page, { state: 'active' });
    await an.click('#callHangup');
    await ended(both, ' ·', ' ·');
    await eventually(async () => assert.equal(await binh.locator('#messages .service-line').count(), 4));
  });

  await t.test('until one of them loads the page again', async () => {
    await talk();
    await an.reload();
    await ended([binh], 'Cuộc gọi đến ·');
    await chat(an, 'Bình').click();
    await an.locator('#messages .service-line').nth(4).filter({ hasText: 'Cuộc gọi đi ·' }).waitFor();
  });

  await t.test('until one of them opens a second page', async () => {
    await talk();
    await binh.evaluate(() => void open('/'));
    await binh.getByText('Talvero đang mở ở trang khác').waitFor();
    await binh.waitForFunction(() => watched.tracks.every(track => track.readyState === 'ended'));
    await an.waitForFunction(() => !CallUI.active());
  });
});

/** Runs beside the closed window's browser, the only place from where it can be reached. */
const answerThere = (portFile: string) => `
  import { existsSync, readFileSync } from 'node:fs';
  import { setTimeout as pause } from 'node:timers/promises';
  import { chromium } from 'playwright-core';
  const read = () => existsSync('${portFile}') && readFileSync('${portFile}', 'utf8');
  while (!read() || !read().includes('\\n')) await pause(20);
  const browser = await chromium.connectOverCDP('http://127.0.0.1:' + read().split('\\n')[0]);
  const [context] = browser.contexts();
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  await page.click('#callAccept', { timeout: 0 });
  process.exit();`;

test('a call opens the window that its colleague had closed', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const network = await openNetwork(t);
  const { page } = await openDesk(t, { name: 'An', computer: await network.addComputer() });
  const computer = await network.addComputer();
  const home = temporaryFolder();
  const flags =
    '--headless=new --remote-debugging-port=0 --use-fake-ui-for-media-stream --use-fake-device-for-media-stream';
  writeFileSync(join(home, 'chromium'), `#!/bin/sh\nexec '${findBrowser()}' ${flags} "$@"\n`, {
    mode: 0o700,
  });
  const env = { ...environment(home, 'vi_VN'), PATH: `${home}:${process.env.PATH}`, DISPLAY: ':none' };
  const run = (...args: string[]) =>
    spawn(...computer.command(process.execPath, ...args), { env, stdio: ['ignore', 'ignore', 'inherit'] });

  const backEnd = run(join(process.env.TALVERO_BUILD!, 'main/index.js'), '--hidden');
  const answering = run(
    '--input-type=module',
    '-e',
    answerThere(join(home, '.config/Talvero/browser/DevToolsActivePort')),
  );
  t.after(async () => {
    answering.kill();
    const ended = once(backEnd, 'exit');
    if (backEnd.kill()) await ended;
  });
  await page.locator('#chatList .chat-item:has(.online)').click();
  await bePatient(page);
  await page.click('#callBtn');
  await until(page, { state: 'active' });
  await page.click('#callHangup');
});
