import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { findBrowser } from '../src/main/platform/browser/chrome.ts';
import { chat } from './kit/desks.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { environment, openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;
declare const CallUI: typeof import('../src/page/calls/calls.ts').CallUI;

/** On the page: what it has opened and sent, and a bridge that can be held up. */
declare const watched: {
  /** Of microphones, cameras and screens. */
  tracks: MediaStreamTrack[];
  signals: string[];
  before?: Promise<void>;
  after?: Promise<void>;
  release: () => void;
};
function watchCalls() {
  Object.assign(globalThis, { watched: { tracks: [], signals: [] } });
  for (const name of ['getUserMedia', 'getDisplayMedia'] as const) {
    const open = navigator.mediaDevices[name].bind(navigator.mediaDevices);
    navigator.mediaDevices[name] = async options => {
      const stream = await open(options);
      watched.tracks.push(...stream.getTracks());
      return stream;
    };
  }
  const send = talvero.sendCallSignal;
  talvero.sendCallSignal = async (peerId, signal) => {
    if (signal.type !== 'CALL_ICE') watched.signals.push(signal.type + (signal.renego ? ' again' : ''));
    await watched.before;
    const isSent = await send(peerId, signal);
    await watched.after;
    return isSent;
  };
}
/** Signals wait before they leave, or the report that they have left waits. */
const hold = (page: Page, when: 'before' | 'after') =>
  page.evaluate(when => {
    watched[when] = new Promise(done => {
      watched.release = () => {
        delete watched[when];
        done();
      };
    });
  }, when);
const release = (page: Page) => page.evaluate(() => watched.release());
const signals = (page: Page) => page.evaluate(() => watched.signals.splice(0));

/** Waits until the call on this page looks so. */
const until = (page: Page, wanted: Partial<ReturnType<typeof CallUI._debug>>) =>
  page.waitForFunction(wanted => {
    const now = CallUI._debug();
    return now && Object.entries(wanted!).every(([name, value]) => now[name as keyof typeof now] === value);
  }, wanted);
/** Both sides have ended the call, given everything back, and say this of it. */
async function ended(pages: Page[], ...logs: string[]) {
  for (const [i, page] of pages.entries()) {
    await page.waitForFunction(() => !CallUI.active());
    await page.locator('#messages .service-line').last().filter({ hasText: logs[i] }).waitFor();
    assert.equal(
      await page.evaluate(() => watched.tracks.splice(0).filter(track => track.readyState === 'live').length),
      0,
    );
    for (const id of ['call', 'callStage', 'localPreview'])
      assert.ok(await page.locator(`#${id}`).isHidden());
  }
}

test('two colleagues call each other', { skip: withoutBrowser || withoutNetwork }, async t => {
  const network = await openNetwork(t);
  const computers = [await network.addComputer(), await network.addComputer()] as const;
  const desks = await Promise.all(
    ['An', 'Bình'].map((name, i) => openDesk(t, { name, computer: computers[i] })),
  );
  const [an, binh] = desks.map(desk => desk.page) as [Page, Page];
  const both = [an, binh];
  await chat(an, 'Bình').click();
  await chat(binh, 'An').click();
  for (const page of both) await page.evaluate(watchCalls);

  async function talk() {
    await an.click('#callBtn');
    await binh.click('#callAccept');
    for (const page of both) await until(page, { state: 'active' });
  }

  await t.test('and talk', async () => {
    await an.click('#callBtn');
    await an.getByText('Đang gọi…').waitFor();
    await an.click('#callMute');
    await binh.click('#callAccept');
    for (const page of both) await page.locator('#callPeer', { hasText: /0:0[1-9]/ }).waitFor();
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), false);
    await an.click('#callMute');
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), true);
    await binh.click('#callHangup');
    await ended(both, 'Cuộc gọi đi · 0:0', 'Cuộc gọi đến · 0:0');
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
    await ended(both, ' · 0:0', ' · 0:0');
    assert.equal(await binh.locator('#messages .service-line').count(), 4);
  });

  await t.test('see each other and a screen', async () => {
    await talk();
    await Promise.all(both.map(signals));
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true, stageShown: true, previewShown: false });
    await until(an, { remoteVideoLive: false, stageShown: true, previewShown: true, maxBitrate: 4e6 });
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: false, stageShown: false });
    await an.click('#callScreen');
    await until(binh, { remoteVideoLive: true });
    await until(an, { videoMode: 'screen', maxBitrate: 8e6 });
    // As the system's own button does it.
    await an.evaluate(() => watched.tracks.at(-1)!.dispatchEvent(new Event('ended')));
    await until(binh, { remoteVideoLive: false });
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true });
    assert.deepEqual(await signals(an), ['CALL_OFFER again'], 'only the first picture needs a new offer');
    await binh.click('#callCamera');
    await until(an, { remoteVideoLive: true });

    const stage = (await an.locator('#callStage').boundingBox())!;
    await an.hover('#localPreview');
    await an.mouse.down();
    await an.mouse.move(5, 5);
    await an.mouse.up();
    const { x, y } = (await an.locator('#localPreview').boundingBox())!;
    assert.deepEqual([x - stage.x, y - stage.y], [6, 6], 'the own picture stays on the stage');

    await an.evaluate(() => {
      const source = (id: string, name: string) => ({
        id,
        name,
        isScreen: id.startsWith('screen'),
        thumb: '',
      });
      talvero.getScreenSources = async () => [
        source('window:1', '<i>Thư</i>'),
        source('screen:1', 'Màn hình 1'),
      ];
    });
    await an.click('#callScreen');
    const picker = an.getByRole('dialog', { name: 'Chọn nội dung để chia sẻ' });
    await picker
      .getByRole('region', { name: 'CỬA SỔ' })
      .getByRole('button', { name: '<i>Thư</i>' })
      .waitFor();
    await binh.click('#callHangup');
    await picker.waitFor({ state: 'detached' });
    await ended(both, 'Cuộc gọi đi · 0:', 'Cuộc gọi đến · 0:');
  });

  await t.test('see each other, when both begin at the same moment', async () => {
    await talk();
    for (const page of both) await hold(page, 'before');
    for (const page of both) await page.click('#callCamera');
    for (const page of both) await page.waitForFunction(() => watched.signals.at(-1) === 'CALL_OFFER again');
    await Promise.all(both.map(release));
    for (const page of both) await until(page, { remoteVideoLive: true, signalingState: 'stable' });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi · 0:', 'Cuộc gọi đến · 0:');
  });

  await t.test('see each other, however late a back end reports', async () => {
    for (const [one, other] of [both, both.toReversed()] as [Page, Page][]) {
      await talk();
      await hold(one, 'after');
      await one.click('#callCamera');
      await until(other, { remoteVideoLive: true });
      await other.click('#callCamera');
      await until(one, { remoteVideoLive: true });
      await release(one);
      await an.click('#callHangup');
      await ended(both, 'Cuộc gọi đi · 0:', 'Cuộc gọi đến · 0:');
    }
  });

  await t.test('see each other, although an offer was lost', async () => {
    await talk();
    await an.evaluate(() => {
      const send = talvero.sendCallSignal;
      talvero.sendCallSignal = async () => {
        talvero.sendCallSignal = send;
        return false;
      };
    });
    await an.click('#callCamera');
    await binh.click('#callCamera');
    for (const page of both) await until(page, { remoteVideoLive: true });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi · 0:', 'Cuộc gọi đến · 0:');
  });

  await t.test('over a network that comes back', async () => {
    await talk();
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true });
    computers[0].pullCable();
    await until(binh, { remoteVideoLive: false });
    computers[0].plugCable();
    await until(binh, { remoteVideoLive: true, state: 'active' });
    await until(an, { state: 'active' });

    computers[0].pullCable();
    await ended(both, 'Cuộc gọi đi · 0:', 'Cuộc gọi đến · 0:');
    computers[0].plugCable();
    await binh.locator('#callBtn').waitFor();
    await an.locator('#callBtn').waitFor();
    await talk();
  });
});

/** Runs beside the closed window's browser, the only place from where it can be reached. */
const answerThere = (portFile: string) => `
  import { existsSync, readFileSync } from 'node:fs';
  import { setTimeout as pause } from 'node:timers/promises';
  import { chromium } from 'playwright-core';
  while (!existsSync('${portFile}')) await pause(20);
  const [port] = readFileSync('${portFile}', 'utf8').split('\\n');
  const browser = await chromium.connectOverCDP('http://127.0.0.1:' + port);
  await browser.contexts()[0].pages()[0].click('#callAccept');
  process.exit();`;

test('a call opens the window that its colleague had closed', {
  skip: withoutBrowser || withoutNetwork,
}, async t => {
  const network = await openNetwork(t);
  const { page } = await openDesk(t, { name: 'An', computer: await network.addComputer() });
  const computer = await network.addComputer();
  const home = mkdtempSync(join(tmpdir(), 'desk-'));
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
    backEnd.kill();
    await once(backEnd, 'exit');
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  await page.locator('#chatList .chat-item:has(.online)').click();
  await page.click('#callBtn');
  await until(page, { state: 'active' });
  await page.click('#callHangup');
});
