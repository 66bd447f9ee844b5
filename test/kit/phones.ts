import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { chat, openDesks } from './desks.ts';
import { eventually } from './eventually.ts';

declare const talvero: import('../../src/shared/bridge/index.ts').Talvero;
declare const CallUI: typeof import('../../src/page/calls/calls.ts').CallUI;

/** On the page, as `watched`: what it has opened and sent, and a bridge that can be held up. */
export interface Watched {
  /** Of microphones, cameras and screens. */
  tracks: MediaStreamTrack[];
  signals: string[];
  /**
   * A call gives a lost connection, an unanswered ringing and a silent computer only so many seconds. A busy machine
   * may take longer for what a test does meanwhile, so that time doesn't run out unless the test wants it to.
   */
  isPatient: boolean;
  /** The row of the last call that has ended. */
  ended?: string;
  before?: Promise<void>;
  after?: Promise<void>;
  release: () => void;
}
declare const watched: Watched;

function watchCalls() {
  // Whole pictures and a clear sound would keep the machine busy.
  const SMALL = { width: 160, height: 90, frameRate: 5 };
  const PLAIN = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  Object.assign(globalThis, { watched: { tracks: [], signals: [], isPatient: true } });
  for (const name of ['getUserMedia', 'getDisplayMedia'] as const) {
    const open = navigator.mediaDevices[name].bind(navigator.mediaDevices);
    navigator.mediaDevices[name] = async ({ audio, video } = {}) => {
      const stream = await open({
        audio: audio && { ...(audio as object), ...PLAIN },
        video: video && { ...(video as object), ...SMALL },
      });
      watched.tracks.push(...stream.getTracks());
      return stream;
    };
  }
  const { setTimeout } = globalThis;
  const patiently = (run: () => void, ms?: number) =>
    setTimeout(run, watched.isPatient && ms! >= 5000 ? 600_000 : ms);
  Object.assign(globalThis, { setTimeout: patiently });
  const { onPeerOffline } = CallUI;
  CallUI.onPeerOffline = deviceId => watched.isPatient || onPeerOffline(deviceId);

  const send = talvero.sendCallSignal;
  talvero.sendCallSignal = async (peerId, signal) => {
    if (signal.type !== 'CALL_ICE') watched.signals.push(signal.type + (signal.renego ? ' again' : ''));
    await watched.before;
    const isSent = await send(peerId, signal);
    await watched.after;
    return isSent;
  };
}
/** To be done again on a page that was loaded anew. */
export const watch = (page: Page) => page.evaluate(watchCalls);

/** Signals wait before they leave, or the report that they have left waits. */
export const hold = (page: Page, when: 'before' | 'after') =>
  page.evaluate(when => {
    watched[when] = new Promise(done => {
      watched.release = () => {
        delete watched[when];
        done();
      };
    });
  }, when);
export const release = (page: Page) => page.evaluate(() => watched.release());
/** The next signal doesn't arrive, and nobody notices. */
export const loseNext = (page: Page) =>
  page.evaluate(() => {
    const send = talvero.sendCallSignal;
    talvero.sendCallSignal = async () => {
      talvero.sendCallSignal = send;
      return true;
    };
  });
export const signals = (page: Page) => page.evaluate(() => watched.signals.splice(0));

/** Waits until the call on this page looks so. To look at each frame would keep the page drawing. */
export const until = (page: Page, wanted: Partial<ReturnType<typeof CallUI._debug>>) =>
  page.waitForFunction(
    wanted => {
      const now = CallUI._debug();
      return now && Object.entries(wanted!).every(([name, value]) => now[name as keyof typeof now] === value);
    },
    wanted,
    { polling: 50 },
  );
/** Both sides have ended the call, given everything back, and say this of it. */
export async function ended(pages: Page[], ...logs: string[]) {
  for (const [i, page] of pages.entries()) {
    await page.waitForFunction(() => !CallUI.active());
    await page.waitForFunction(log => {
      const { id, textContent } = [...document.querySelectorAll('#messages .msg-row.service')].at(-1) ?? {};
      if (id === watched.ended || !textContent!.includes(log!)) return false;
      watched.ended = id;
      return true;
    }, logs[i]);
    await page.waitForFunction(() => watched.tracks.every(track => track.readyState === 'ended'));
    await page.evaluate(() => void watched.tracks.splice(0));
    for (const id of ['call', 'callStage', 'localPreview'])
      await page.locator(`#${id}`).waitFor({ state: 'hidden' });
  }
}

/** After a break of the network. Until then either side may still take the other for gone, which ends a call. */
export async function heardAgain(pages: Page[]) {
  const since = Date.now();
  for (const page of pages)
    await eventually(async () => {
      const peers = await page.evaluate(() => talvero.getPeers());
      assert.ok(peers.every(peer => peer.online && peer.lastSeen > since));
    });
}

export const bePatient = (page: Page, isPatient: boolean) =>
  page.evaluate(isPatient => {
    watched.isPatient = isPatient;
  }, isPatient);

/** An and Bình, each before the other's chat. */
export async function openPhones(t: TestContext) {
  const desks = await openDesks(t, 'An', 'Bình');
  const both = desks.map(desk => desk.page);
  const [an, binh] = both as [Page, Page];
  await chat(an, 'Bình').click();
  await chat(binh, 'An').click();
  for (const page of both) await watch(page);
  return {
    an,
    binh,
    both,
    /** An's. */
    computer: desks[0]!.computer!,
    async talk() {
      await an.click('#callBtn');
      await binh.click('#callAccept');
      for (const page of both) await until(page, { state: 'active' });
    },
  };
}
