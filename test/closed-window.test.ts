import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { findBrowser } from '../src/main/platform/browser/chrome.ts';
import type { CallSignal } from '../src/shared/bridge/messages.ts';
import { openBackEnd, openTwoBackEnds, peerNamed } from './kit/back-end.ts';
import { chat, picture, row } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { openNetwork, openTwoComputers, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { environment } from './kit/program.ts';
import { temporaryFolder } from './kit/temporary-folder.ts';

test('what came while the window was closed waits in it, with its pictures', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const computers = await openTwoComputers(t);
  const [an, binh] = await Promise.all([
    openBackEnd(t, 'An', computers[0]),
    openDesk(t, { name: 'Bình', computer: computers[1] }),
  ]);
  const { deviceId } = await peerNamed(an, 'Bình');
  await chat(binh.page, 'An').waitFor();
  const address = binh.page.url();
  await chat(binh.page, 'An').click();
  await binh.page.fill('#msgInput', 'Em gửi chị');
  const token = await binh.page.evaluate(() => sessionStorage.getItem('talvero-token'));
  await binh.page.goto('about:blank');
  // Another window has no session with the first one.
  const opened = binh.page.context().waitForEvent('page');
  const next = `${new URL(address).origin}/#token=${token}`;
  await binh.page.evaluate(next => void open(next, '', 'noopener'), next);
  const page = await opened;
  await chat(page, 'An').click();
  assert.equal(await page.inputValue('#msgInput'), 'Em gửi chị');
  await page.close();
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

test('a call opens the window that its colleague had closed', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const network = await openNetwork(t);
  const { talvero } = await openBackEnd(t, 'An', await network.addComputer());
  const home = temporaryFolder();
  const browser = `#!/bin/sh\nexec '${findBrowser()}' --headless=new "$@"\n`;
  writeFileSync(join(home, 'chromium'), browser, { mode: 0o700 });
  const computer = await network.addComputer();
  const program = join(process.env.TALVERO_BUILD!, 'main/index.js');
  const backEnd = spawn(...computer.command(process.execPath, program, '--hidden'), {
    env: { ...environment(home, 'vi_VN'), PATH: `${home}:${process.env.PATH}`, DISPLAY: ':none' },
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  t.after(async () => {
    const ended = once(backEnd, 'exit');
    if (backEnd.kill()) await ended;
  });
  const { deviceId } = await eventually(async () => {
    const peers = await talvero.getPeers();
    return peers.find(({ online }) => online) ?? assert.fail('nobody is there yet');
  });
  const answers: string[] = [];
  talvero.onCallSignal(({ type, callId }) => {
    if (type !== 'CALL_ICE') answers.push(`${callId}: ${type}`);
  });
  for (const callId of ['first', 'second'])
    await talvero.sendCallSignal(deviceId, { type: 'CALL_OFFER', callId, sdp: 'v=0' });
  // Only a page on which the first one rings has no time for the second.
  await eventually(() => assert.deepEqual(answers, ['second: CALL_BUSY']));
});

test('a call that no window shows rings in the next one, unless it was missed', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { deviceId } = await peerNamed(an, 'Bình');
  const signal = (type: CallSignal['type'], callId: string) =>
    an.talvero.sendCallSignal(deviceId, { type, callId, sdp: 'v=0' });
  const isAtBinh = (unread: number, kind: string) =>
    eventually(async () => {
      const [row] = await binh.talvero.getSummary();
      assert.deepEqual([row?.unread, row?.last?.kind], [unread, kind]);
    });
  await signal('CALL_OFFER', 'missed');
  await signal('CALL_END', 'missed');
  await isAtBinh(1, 'call-log');

  await signal('CALL_OFFER', 'ringing');
  await signal('CALL_ICE', 'ringing');
  await an.talvero.send(deviceId, 'Anh nghe máy nhé');
  await isAtBinh(2, 'text');
  const heard: string[] = [];
  binh.talvero.onCallSignal(({ type, callId }) => heard.push(`${callId}: ${type}`));
  await eventually(() => assert.deepEqual(heard, ['ringing: CALL_OFFER', 'ringing: CALL_ICE']));
});
