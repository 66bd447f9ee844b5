/**
 * The chat screen in a browser: opening a chat, new messages in a short and in a long history, typing meanwhile, and a
 * whole office coming online. Times are those of the page's main thread alone.
 */
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { openScripted } from '../kit/demo.ts';
import { measureAsTest, median } from '../kit/measure.ts';
import { withoutBrowser } from '../kit/page.ts';

declare const talvero: any;
declare const tell: (stream: string, payload: unknown) => void;
declare const arrive: (chatId: string, kind?: string) => void;
declare const nextFrame: () => Promise<void>;

const ROUNDS = 9;
const LOGS = ['logs1', 'logs2', 'logs3'];

/**
 * Runs in the page: groups whose histories hold 300 mixed messages, but the group "long" has 12,000. The last ten
 * of each in LOGS are pasted logs of 1 MB.
 */
function histories() {
  const kinds = 'text text text text file image voice task poll event text reaction'.split(' ');
  const start = Date.now() - 12_000 * 60_000;
  const write = (peerId: string, i: number, kind = kinds[i % kinds.length]!) => {
    const id = `${peerId}-${i}`;
    const file = {
      fileId: id,
      name: `Bao-cao-${i}.pdf`,
      size: 1000 * i,
      mime: '',
      fstate: 'done',
      received: 0,
    };
    const text = `Tin số ${i}: **họp** lúc 9 giờ, xem https://noi.bo/${i} nhé, đừng quên mang theo hồ sơ của phòng.`;
    const payloads: Record<string, object> = {
      text: { text },
      file: { file },
      image: { file },
      voice: { file },
      task: { task: { taskId: id, title: `Việc số ${i}`, assigneeName: 'Đạt', deadline: start } },
      poll: { poll: { pollId: id, question: `Đi đâu ${i}?`, options: ['Biển', 'Núi', 'Ở nhà'] } },
      event: { event: { eventId: id, title: `Họp ${i}`, at: start, place: 'Tầng 7' } },
      reaction: { reaction: { refId: `${peerId}-${i - 11}`, emoji: '👍', on: true } },
      'poll-vote': { pollVote: { pollId: `${peerId}-8`, choice: [i % 3] } },
    };
    const out = i % 3 === 0;
    const from = out ? undefined : String((i >> 1) % 8);
    return {
      id,
      peerId,
      out,
      from,
      ts: start + i * 60_000,
      kind,
      text: '',
      state: 'read',
      ...payloads[kind],
    };
  };
  talvero.getMessages = async (chatId: string, { before = '', limit = 300 } = {}) => {
    const length = chatId === 'long' ? 12_000 : 300;
    const all = Array.from({ length }, (_, i) => write(chatId, i));
    const end = all.findIndex(({ id }) => id === before);
    const found = end < 0 ? all : all.slice(0, end);
    if (chatId.startsWith('logs'))
      for (const message of all.slice(-10))
        Object.assign(message, { kind: 'text', text: '12:00:00 `GET` /kho/so-lieu 200 OK\n'.repeat(30_000) });
    return { items: found.slice(-limit), hasMore: found.length > limit };
  };
  let written = 12_000;
  Object.assign(globalThis, {
    arrive: (chatId: string, kind?: string) => tell('onMessageNew', write(chatId, written++, kind)),
    nextFrame: () => new Promise(done => requestAnimationFrame(() => setTimeout(done))),
  });
}

/** Measures milliseconds of the main thread: for script, style and layout, and with painting. */
async function meter(page: Page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    const ms = (name: string) => 1000 * metrics.find(metric => metric.name === name)!.value;
    const drawing = ms('ScriptDuration') + ms('LayoutDuration') + ms('RecalcStyleDuration');
    return { drawing, all: ms('TaskDuration') };
  };
  return async (work: () => Promise<unknown>) => {
    const before = await read();
    await work();
    const after = await read();
    return { drawing: after.drawing - before.drawing, all: after.all - before.all };
  };
}

const show = (what: string, ms: number, goal: string) =>
  console.log(`${what.padEnd(56)}${ms.toFixed(1).padStart(7)} ms   goal ${goal}`);

async function openChat(page: Page, chatId: string) {
  await page.click(`#chatList [data-chat="${chatId}"]`);
  await page.locator(`#messages [data-id^="${chatId}-"]`).first().waitFor();
  await page.evaluate(() => nextFrame());
}

/** What one message costs while the chat is open, painting included. */
async function costOf(page: Page, measure: Awaited<ReturnType<typeof meter>>, chatId: string, kind: string) {
  const COUNT = 10;
  await openChat(page, chatId);
  const { all } = await measure(() =>
    page.evaluate(
      async ([chatId, kind, count]) => {
        for (let i = 0; i < count; i++) {
          arrive(chatId, kind);
          await nextFrame();
        }
      },
      [chatId, kind, COUNT] as const,
    ),
  );
  return all / COUNT;
}

/** The longest frame that kept the main thread busy meanwhile. The browser reports those from 50 ms on, else 0. */
async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const frames: number[] = [];
    Object.assign(globalThis, { frames });
    new PerformanceObserver(list => {
      for (const { duration } of list.getEntries()) frames.push(duration);
    }).observe({ type: 'long-animation-frame' });
  });
  await work();
  return page.evaluate(() => Math.max(0, ...(globalThis as any).frames));
}

async function measureChats(t: TestContext) {
  const { page } = await openScripted(t, histories);
  const measure = await meter(page);
  const groups = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h', 'i'];
  await page.evaluate(
    groups => {
      for (const groupId of groups)
        tell('onGroupUpdated', { groupId, name: groupId, createdBy: '2', createdTs: 0, members: [] });
    },
    [...groups, ...LOGS, 'long'],
  );

  const openings: number[] = [];
  for (const chatId of groups) openings.push((await measure(() => openChat(page, chatId))).drawing);
  const usual = median(openings);
  show('Opening a chat of 300 messages', usual, '<= 60 ms');
  const logs: number[] = [];
  for (const chatId of LOGS) logs.push((await measure(() => openChat(page, chatId))).drawing);
  show(
    'The same with ten pasted logs of 1 MB at its end',
    median(logs),
    `twice that: ${(2 * usual).toFixed(1)} ms`,
  );

  const typing = await longestFrame(page, async () => {
    const messages = page.evaluate(async () => {
      for (let i = 0; i < 60; i++) {
        arrive('i');
        await new Promise(done => setTimeout(done, 50));
      }
    });
    await page
      .locator('#msgInput')
      .pressSequentially('Chào cả nhà, chiều nay họp nhé. '.repeat(2), { delay: 40 });
    await messages;
  });
  show('Typing while 20 messages a second arrive, longest frame', typing, '<= 50 ms (0: none was longer)');

  const AT_ONCE = 400;
  const alone = await costOf(page, measure, 'h', 'text');
  const { all } = await measure(() =>
    page.evaluate(async count => {
      for (let i = 0; i < count; i++) arrive('h', 'text');
      await nextFrame();
    }, AT_ONCE),
  );
  show(
    `Each of ${AT_ONCE} messages that come at once`,
    all / AT_ONCE,
    `<= one alone: ${alone.toFixed(1)} ms`,
  );

  await openChat(page, 'long');
  await page.evaluate(async () => {
    const timeline = document.getElementById('messages')!;
    while (!timeline.querySelector('[data-id="long-0"]')) {
      timeline.scrollTop = 0;
      await nextFrame();
    }
  });
  for (const kind of ['text', 'reaction', 'poll-vote']) {
    // In turn, so that whatever else the machine does meets both.
    const short: number[] = [];
    const long: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      short.push(await costOf(page, measure, 'h', kind));
      long.push(await costOf(page, measure, 'long', kind));
    }
    const baseline = `the same as below 300: ${median(short).toFixed(1)} ms`;
    show(`A new ${kind} below 12,000 messages`, median(long), baseline);
  }

  await openChat(page, 'a');
  const office = await longestFrame(page, () =>
    page.evaluate(async () => {
      for (let i = 0; i < 500; i++) {
        const deviceId = `colleague-${i}`;
        tell('onPeerUpdated', {
          deviceId,
          name: `Đồng nghiệp ${i}`,
          ip: '10.0.0.1',
          online: true,
          lastSeen: 1,
        });
        if (i % 10 === 9) await new Promise(done => setTimeout(done, 20));
      }
      await nextFrame();
    }),
  );
  show('500 colleagues come online in a second, longest frame', office, '<= 50 ms (0: none was longer)');
}

await measureAsTest('chat screen', withoutBrowser, measureChats);
