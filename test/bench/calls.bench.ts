/** How long it takes from "Answer" to the first sound, and what an hour of calls leaves behind. */
import type { TestContext } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { Page } from 'playwright-core';
import { openCallers, settled } from '../kit/callers.ts';
import { measureAsTest } from '../kit/measure.ts';
import { withoutNetwork } from '../kit/network.ts';
import { withoutBrowser } from '../kit/page.ts';
import { openPhones, until } from '../kit/phones.ts';

declare const CallUI: typeof import('../../src/page/calls/calls.ts').CallUI;
declare const connection: RTCPeerConnection | null;

setFlagsFromString('--expose-gc');
const collect: () => void = runInNewContext('gc');

/** Everybody calls everybody, and every call ends in another way. */
async function callForAnHour() {
  const office = openCallers('an', 'binh', 'chi');
  const people = [office.an, office.binh, office.chi];
  let open = 0;
  let before = 0;
  for (let i = 0; i < 3600; i++) {
    const caller = people[i % 3]!;
    const callee = people[(i + 1) % 3]!;
    await caller.calls.startCall(callee.id);
    if (i % 4) await callee.calls.accept();
    await settled();
    if (i % 4 > 1) office.connect();
    for (let way = 0; way < 20; way++) caller.connections[0]!.find(String(way));
    await office.clock.pass(900);
    [caller, callee][i % 2]!.calls.hangup();
    await settled();
    await office.clock.pass(100);
    open += office.leftovers().length;
    for (const person of people)
      for (const list of [person.connections, person.microphones, person.logs, person.received])
        list.length = 0;
    if (i === 600) before = heap();
  }
  const growth = (heap() - before) / 2 ** 10;
  console.log(
    `An hour of 3600 calls: ${open} timers, microphones or connections left open, heap ${growth.toFixed(0)} KB larger than after ten minutes`,
  );
}
function heap(): number {
  collect();
  return process.memoryUsage().heapUsed;
}

/** On the page: when the first sound of the other side was played, on the clock of the machine. */
const firstSound = (page: Page) =>
  page.evaluate(async () => {
    for (;;) {
      const stats = (await connection?.getStats()) ?? new Map();
      for (const { type, jitterBufferEmittedCount } of stats.values())
        if (type === 'inbound-rtp' && jitterBufferEmittedCount > 0)
          return performance.timeOrigin + performance.now();
      await new Promise(next => setTimeout(next, 5));
    }
  });

async function answer(t: TestContext) {
  const { an, binh, both } = await openPhones(t);
  for (const page of both)
    await page.evaluate(() => {
      const Connection = RTCPeerConnection;
      globalThis.RTCPeerConnection = class extends Connection {
        constructor() {
          super();
          Object.assign(globalThis, { connection: this });
        }
      };
    });
  const times: number[] = [];
  for (let i = 0; i < 9; i++) {
    for (const page of both) await page.evaluate(() => Object.assign(globalThis, { connection: null }));
    await an.click('#callBtn');
    await binh.locator('#callAccept:enabled').waitFor();
    const heard = both.map(firstSound);
    const pressed = await binh.evaluate(() => {
      document.getElementById('callAccept')!.click();
      return performance.timeOrigin + performance.now();
    });
    times.push(Math.max(...(await Promise.all(heard))) - pressed);
    await until(an, { state: 'active' });
    await an.click('#callHangup');
    await binh.waitForFunction(() => !CallUI.active());
  }
  times.sort((a, b) => a - b);
  console.log(
    `From "Answer" until both hear each other: median ${times[4]!.toFixed(0)} ms, slowest ${times[8]!.toFixed(0)} ms   goal <= 500 ms`,
  );
}

await callForAnHour();
await measureAsTest('first sound', withoutBrowser || withoutNetwork, answer);
