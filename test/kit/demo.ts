import { join } from 'node:path';
import { after, type TestContext } from 'node:test';
import { build } from 'esbuild';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { readAsset } from '../../src/main/platform/assets.ts';
import type { ToPage } from '../../src/shared/bridge/index.ts';
import { keptAt } from '../../src/shared/maps.ts';
import { checkReports, launchBrowser, openPage, testBrowser } from './browser.ts';

/**
 * The page without a back end, in a browser. The given page modules are there too, with all they export as the global
 * `ui`; what they show lies in the same window. Whatever the page reports as an error fails the test.
 */
export async function openDemo(
  t: TestContext,
  modules: string[] = [],
  options: BrowserContextOptions = {},
): Promise<Page> {
  const page = await newPage(t, options);
  await start(page);
  if (modules.length) {
    const body = await bundled(modules.map(file => `export * from './src/page/${file}';`).join(''));
    await page.route('**/ui.js', route => route.fulfill({ contentType: 'text/javascript', body }));
    await page.addScriptTag({ url: '/ui.js' });
  }
  return page;
}

/**
 * The page with a back end that does what the test says, in English: `prepare` runs on the page before its own scripts
 * and may change what `talvero` answers, `tell` sends an event.
 */
export async function openScripted(t: TestContext, ...prepare: (() => void)[]) {
  return loadScripted(await newPage(t), ...prepare);
}

/**
 * For `prepare`: whatever the page lets wait for half a second or longer goes on only when the test calls its
 * `letTimePass()`. A busy machine may need as long for a click.
 */
export function beUnhurried(): void {
  const { setTimeout } = globalThis;
  const waiting: (() => void)[] = [];
  Object.assign(globalThis, {
    setTimeout: (run: () => void, ms = 0) => (ms < 500 ? setTimeout(run, ms) : -waiting.push(run)),
    letTimePass: () => {
      for (const run of waiting.splice(0)) run();
    },
  });
}

let lent: ReturnType<typeof openPage> | undefined;
/**
 * The same page for all tests that only show something of their own in it, since loading one takes longer than most of
 * them. Whatever a test puts there, the next one takes away.
 */
export async function borrowPage(t: TestContext): Promise<Page> {
  lent ??= load().then(async opened => {
    await loadScripted(opened.page);
    return opened;
  });
  const opened = await lent;
  opened.warnings.length = 0;
  await opened.page.setViewportSize(VIEWPORT);
  t.after(() => checkReports(t, opened));
  return opened.page;
}

/** From now on the page's timers wait for `page.clock`, however long everything else takes. */
export async function stopClock(page: Page): Promise<void> {
  const now = Date.now();
  await page.clock.install({ time: now });
  await page.clock.pauseAt(now + 60_000); // it goes until this arrives, and can't be put back
}

async function loadScripted(page: Page, ...prepare: (() => void)[]) {
  const bridge = await bundled("import './test/kit/scripted-bridge.ts'");
  for (const script of [bridge, ...prepare.map(run => `(${run})();`)])
    await page.addInitScript({ content: `if (self === top) {${script}}` }); // and not in a document's frame
  await start(page);
  const tell = <S extends keyof ToPage>(
    stream: S,
    ...payload: ToPage[S] extends (...payload: infer P) => void ? P : never
  ) => page.evaluate(([stream, payload]) => (globalThis as any).tell(stream, payload), [stream, payload[0]]);
  return { page, tell };
}

/** The page draws itself a moment after it is loaded. */
async function start(page: Page): Promise<void> {
  await page.goto(ADDRESS);
  await page.locator('#chatList').waitFor({ state: 'attached' });
}

/** Browsers take it for as safe as the address of the real program: else there is no clipboard, and no random id. */
const ADDRESS = 'http://talvero.localhost/';

const VIEWPORT = { width: 1280, height: 800 };

/** One for all tests of a file; each has a context of its own in it. */
let browser: Promise<Browser> | undefined;
after(async () => (await browser)?.close());

async function newPage(t: TestContext, options?: BrowserContextOptions): Promise<Page> {
  const opened = await load(options);
  t.after(async () => {
    await opened.page.context().close();
    checkReports(t, opened);
  });
  return opened.page;
}

async function load(options?: BrowserContextOptions) {
  browser ??= launchBrowser(testBrowser!);
  const opened = await openPage(await browser, { viewport: VIEWPORT, ...options });
  const root = join(process.env.TALVERO_BUILD!, 'page');
  await opened.page.route('**', async route => {
    const { status, headers, body } = await readAsset(root, new URL(route.request().url()).pathname);
    await route.fulfill({ status, headers, body: body as Buffer });
  });
  return opened;
}

const bundles = new Map<string, Promise<string>>();
const bundled = (contents: string) => keptAt(bundles, contents, () => bundle(contents));
async function bundle(contents: string): Promise<string> {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: '.' },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'ui',
    loader: { '.svg': 'text', '.css': 'empty' },
  });
  return outputFiles[0]!.text;
}
