import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { checkReports, launchBrowser, openPage, testBrowser } from './browser.ts';
import { type Computer, openNetwork, withoutNetwork } from './network.ts';
import { createProgram, type ProgramOptions } from './program.ts';

export { withoutBrowser } from './browser.ts';

/** A colleague's desk: a real back end with its own data, and its page in a browser. */
export interface Desk {
  computer: Computer | null;
  page: Page;
  /** The home folder; settings, documents and downloads lie in it. */
  home: string;
  /** What the back end has printed so far. */
  log(): string;
  /** Quits in order. */
  quit(): Promise<void>;
  /** Ends the back end as a power cut does. */
  kill(): Promise<void>;
  /** Starts the back end again with the same data, and loads its page. */
  start(): Promise<void>;
}

/**
 * Sits a colleague down. Whatever the page reports as an error fails the test, and so does a back end that doesn't
 * end in order. Everything is stopped with the test.
 */
export async function openDesk(t: TestContext, options: ProgramOptions = {}): Promise<Desk> {
  // Other tests run at the same time; in one network all their back ends would find each other.
  const computer = options.computer ?? (withoutNetwork ? null : await (await openNetwork(t)).addComputer());
  const program = createProgram({ ...options, computer: computer ?? undefined });
  const { home, log, quit, kill } = program;
  const opening = open(); // the browser starts beside the back end

  async function open() {
    const browser = await launchBrowser(
      computer ? launcher(home, computer.command(testBrowser!)) : testBrowser!,
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream=fps=5',
    );
    return openPage(browser, { viewport: { width: 1120, height: 740 } }, () => !program.isRunning());
  }

  async function start() {
    const [{ page }, address] = await Promise.all([opening, program.start()]);
    await page.goto(address);
  }

  atEnd(t, async () => {
    const opened = await opening.catch(() => null); // the test has failed with it
    await opened?.page.context().browser()?.close();
    await quit();
    if (opened) checkReports(t, opened);
  });

  await start();
  const { page } = await opening;
  return {
    computer,
    page,
    home,
    log,
    quit,
    kill,
    async start() {
      // The old page would complain until the back end is there.
      await page.goto('about:blank');
      await start();
    },
  };
}

const endings = new WeakMap<TestContext, (() => Promise<void>)[]>();
/** Everything runs, whatever fails of it. After a hook that fails, later ones don't, and a run would wait for ever. */
function atEnd(t: TestContext, work: () => Promise<void>) {
  const known = endings.get(t);
  if (known) return void known.push(work);
  const all = [work];
  endings.set(t, all);
  t.after(async () => {
    const results = await Promise.allSettled(all.map(run => run()));
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  });
}

/** The browser runs on the desk's computer, but can only be started by the name of one program. */
function launcher(home: string, [program, args]: [string, string[]]): string {
  const file = join(home, 'browser.sh');
  writeFileSync(file, `#!/bin/sh\nexec ${[program, ...args].join(' ')} "$@"\n`);
  chmodSync(file, 0o700);
  return file;
}
