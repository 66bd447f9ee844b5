/**
 * The documents screen with 50,000 documents, in a browser: how soon the list is there, and the longest task of the page's
 * main thread in what is done with it. Tasks are told by the processor's time, which another program's work doesn't change.
 */
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { FmFile, FmMeta } from '../../src/shared/bridge/library.ts';
import { openScripted } from '../kit/demo.ts';
import { measureAsTest } from '../kit/measure.ts';
import { withoutBrowser } from '../kit/page.ts';

declare const talvero: any;
declare const library: {
  files: FmFile[];
  /** When the page got its last list. */
  answered: number;
  /** How often the page has asked for marks to be changed. */
  calls: number;
  change: (listener: object) => void;
  file: (at: number, edited?: number) => FmFile;
};

/** Runs in the page, and stands in for the back end. */
function fillLibrary() {
  const subjects = [
    'Báo cáo tuần',
    'Hợp đồng thuê kho',
    'Bảng lương tháng',
    'Đơn xin nghỉ phép',
    'Kế hoạch quý',
  ];
  const kinds = [
    ['docx', 'doc'],
    ['xlsx', 'sheet'],
    ['pdf', 'pdf'],
    ['pptx', 'slide'],
    ['txt', 'text'],
  ] as const;
  const file = (at: number, edited = 0) => {
    const [ext, cat] = kinds[at % 5]!;
    const name = `${subjects[(at >> 3) % 5]} ${at}.${ext}`;
    const dir = `C:\\Users\\an\\Documents\\Phòng ${at % 20}\\Hồ sơ ${at % 1000}`;
    const time = edited || 1.7e12 + ((at * 7919) % 50_021) * 1e6;
    return {
      id: `f${at}`,
      path: `${dir}\\${name}`,
      name,
      ext,
      cat,
      dir,
      size: (at * 31) % 9e6,
      mtimeMs: time,
      rootId: 'r',
    };
  };
  const meta: FmMeta = { stars: [], tags: {}, collections: [] };
  const own = { files: [] as FmFile[], answered: 0, calls: 0, file, change: (_: object) => {} };
  Object.assign(globalThis, { library: own });
  Object.assign(talvero.fm, {
    getRoots: async () => [],
    getRecent: async () => [],
    touchRecent: async () => ({ ok: true, recent: [] }),
    getCached: async () => null,
    getMeta: async () => meta,
    findDuplicates: async () => ({ groups: [], reclaimable: 0 }),
    onProgress() {},
    onChanged: (listener: (change: object) => void) => {
      own.change = listener;
    },
    scan: async () => {
      own.answered = performance.now();
      return { files: own.files, scannedAt: 1, truncated: false };
    },
    setStar: async (paths: string[], on: boolean) => {
      own.calls++;
      return { ok: true, meta: { ...meta, stars: on ? paths.map(path => path.toLowerCase()) : [] } };
    },
  });
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  tdur?: number;
  args: { name?: string };
}

/** The longest task of the page's main thread meanwhile, in milliseconds of the processor. */
async function longestTask(page: Page, work: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['toplevel'] });
  await work();
  await page.waitForTimeout(500);
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`;
  const mains = new Set(traceEvents.filter(event => event.args.name === 'CrRendererMain').map(threadOf));
  const tasks = traceEvents.filter(event => event.tdur && mains.has(threadOf(event)));
  if (!tasks.length) throw new Error('the browser told nothing of its tasks');
  return Math.max(...tasks.map(event => event.tdur! / 1000));
}

/** Answers all that the page's main thread has done until now, in milliseconds of the processor. */
async function meter(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
}

const choose = (page: Page, button: string, text: string) => async () => {
  await page.click(button);
  await page.locator('.menu-item').filter({ hasText: text }).first().click();
};

async function measure(t: TestContext, count: number) {
  const { page } = await openScripted(t, fillLibrary);
  const figures = new Map<string, number>();
  const work = await meter(page);
  const task = async (what: string, work: () => Promise<unknown>) =>
    figures.set(what, Math.max(figures.get(what) ?? 0, await longestTask(page, work)));

  await page.evaluate(count => {
    library.files = Array.from({ length: count }, (_, at) => library.file(at));
  }, count);
  await task('entering the screen', async () => {
    const before = await work();
    const shown = page.evaluate(async () => {
      while (!document.querySelector('.file-row')) await new Promise(requestAnimationFrame);
      return performance.now() - library.answered;
    });
    await page.click('#railFiles');
    figures.set('the list is drawn after its arrival', await shown);
    figures.set('the page’s work for that', (await work()) - before);
  });

  for (const query of ['bao cao tuan 49', 'hợp đồng', 'phong 7 pdf'])
    await task('typing in the search', async () => {
      await page.locator('#filesSearch').pressSequentially(query, { delay: 40 });
      await page.fill('#filesSearch', '');
    });
  for (const key of ['Name', 'Size', 'Folder', 'Modified'])
    await task('changing the order', choose(page, '#filesSortButton', key));
  for (const key of ['By folder', 'By type', 'By month', 'No grouping'])
    await task('changing the groups', choose(page, '#filesViewButton', key));
  for (const chip of ['pdf', 'recent', 'all'])
    await task('changing the filter', () => page.click(`[data-chip="${chip}"]`));
  await task('scrolling', async () => {
    await page.hover('#filesList');
    for (let i = 0; i < 60; i++) {
      await page.mouse.wheel(0, i % 10 ? 600 : 60_000);
      await page.waitForTimeout(16);
    }
  });
  await task('300 changed documents', () =>
    page.evaluate(() => {
      const upserted = Array.from({ length: 300 }, (_, i) => library.file(i * 3, Date.now() - i));
      library.change({ upserted, removed: [], reason: 'watch' });
    }),
  );

  // The first 5,000 documents of the list, or all.
  await page.locator('#filesList').evaluate(list => {
    list.scrollTop = 0;
  });
  await page
    .locator('.file-row')
    .first()
    .click({ modifiers: ['Control'] });
  await page.locator('#filesList').evaluate(list => {
    list.scrollTop = 4970 * 44;
  });
  await page.waitForTimeout(100);
  await page
    .locator('.file-row')
    .last()
    .click({ modifiers: ['Shift'] });
  await task('stars on 5,000 documents at once', async () => {
    await page.keyboard.press('Shift+F10');
    await page.locator('.menu-item').first().click();
  });
  figures.set('  calls of the bridge for them', await page.evaluate(() => library.calls));
  return figures;
}

await measureAsTest('documents screen', withoutBrowser, async t => {
  const few = await measure(t, 500);
  const many = await measure(t, 50_000);
  for (const [what, value] of many) {
    const isDrawing = what.startsWith('the ');
    const goal = isDrawing ? '<= 300 ms' : what.startsWith(' ') ? '1' : 'no task above 50 ms';
    console.log(
      `${what.padEnd(40)}${value.toFixed(what.startsWith(' ') ? 0 : 1).padStart(8)}   with 500 documents ${few.get(what)!.toFixed(1).padStart(6)}   goal ${goal}`,
    );
  }
});
