import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { chromium, type Page } from 'playwright-core';
import { profileOf } from '../../src/main/platform/index.ts';
import { testBrowser } from './browser.ts';
import { type Computer, openNetwork, withoutNetwork } from './network.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** Nothing takes so long, also while the machine is busy with something else. */
const PATIENCE_MS = 90_000;

export { withoutBrowser } from './browser.ts';

export interface DeskOptions {
  /** The display name; without one it is that of the system's user. */
  name?: string;
  /** A computer of a test's network; else the desk stands in a network of its own. */
  computer?: Computer;
  /** The system's language, such as "en_US". */
  language?: string;
  args?: string[];
  /** The back end runs on Windows: `npm run test:windows` sets it up. */
  onWindows?: boolean;
}

/** A colleague's desk: a real back end with its own data, and its page in a browser. */
export interface Desk {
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
export async function openDesk(t: TestContext, options: DeskOptions = {}): Promise<Desk> {
  // Other tests run at the same time; in one network all their back ends would find each other.
  const computer = options.computer ?? (withoutNetwork ? null : await (await openNetwork(t)).addComputer());
  const command = computer?.command ?? ((program, ...args) => [program, args]);
  const home = temporaryFolder();
  const errors: string[] = [];
  let backEnd: ChildProcess | undefined;
  let printed = '';
  const opening = openPage(); // the browser starts beside the back end

  async function openPage(): Promise<Page> {
    const browser = await chromium.launch({
      executablePath: computer ? launcher(home, computer.command(testBrowser!)) : testBrowser!,
      args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream', '--disable-quic'],
    });
    const page = await browser.newPage({ locale: 'vi', viewport: { width: 1120, height: 740 } });
    page.context().setDefaultTimeout(PATIENCE_MS);
    page.on('pageerror', error => errors.push(error.stack ?? error.message));
    page.on('console', message => {
      if (message.type() === 'error' && backEnd) errors.push(message.text()); // without a back end it complains rightly
    });
    return page;
  }

  /** Answers the printed address. */
  function startBackEnd(): Promise<string> {
    const [program, args] = command(
      options.onWindows ? process.env.TALVERO_WINDOWS! : process.execPath,
      join(process.env.TALVERO_BUILD!, 'main/index.js'),
      ...(options.args ?? []),
    );
    const env = environment(home, options.language ?? 'vi_VN');
    const started = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'] });
    backEnd = started;
    const since = printed.length;
    return new Promise((resolve, reject) => {
      const read = (data: Buffer) => {
        printed += data;
        const found = /http:\/\/\S+#token=\w+/.exec(printed.slice(since));
        if (found) resolve(found[0]);
      };
      started.stdout.on('data', read);
      started.stderr.on('data', read);
      started.once('exit', code => reject(new Error(`the back end ended with ${code}:\n${printed}`)));
    });
  }
  async function start() {
    const [page, address] = await Promise.all([opening, startBackEnd()]);
    await page.goto(address);
  }

  async function end(signal: NodeJS.Signals) {
    const ending = backEnd;
    backEnd = undefined;
    if (!ending || ending.exitCode !== null || ending.signalCode !== null) return;
    ending.kill(signal);
    const [code] = await once(ending, 'exit');
    // On Windows every signal ends a program at once.
    if (signal === 'SIGTERM' && process.platform !== 'win32')
      assert.equal(code, 0, `the back end did not quit in order:\n${printed}`);
  }

  atEnd(t, async () => {
    const page = await opening.catch(() => null); // the test has failed with it
    await page?.context().browser()?.close();
    await end('SIGTERM');
    assert.deepEqual(errors, [], 'the page reported errors');
  });

  if (options.name) {
    // Known from the first announcement on; a new name would wait for the next.
    const data = dataOf(home, profileOf(options.args ?? []), options.onWindows);
    mkdirSync(data, { recursive: true });
    writeFileSync(
      join(data, 'identity.json'),
      JSON.stringify({ deviceId: randomUUID(), name: options.name }),
    );
  }
  await start();
  const page = await opening;
  return {
    page,
    home,
    log: () => printed,
    quit: () => end('SIGTERM'),
    kill: () => end('SIGKILL'),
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

/** Where the back end of this home keeps its data. */
export const dataOf = (home: string, profile = '', onWindows = process.platform === 'win32') =>
  join(home, onWindows ? 'AppData/Roaming' : '.config', 'Talvero', profile && `profiles/${profile}`);

/** The test's own environment without its display and its settings. */
export function environment(home: string, language: string) {
  const { DISPLAY, WAYLAND_DISPLAY, XDG_CONFIG_HOME, XDG_DATA_HOME, ...env } = process.env;
  // Here nobody answers at once. A name would be looked up for seconds, and a process can't end before that has.
  const TALVERO_UPDATE_URL = 'http://127.0.0.1:9';
  const npm_lifecycle_event = 'start'; // then it ends with the test's process, however that ends
  const locale = `${language}.UTF-8`;
  // Windows has names of its own for where everything of the user lies.
  const folders = { HOME: home, USERPROFILE: home, APPDATA: join(home, 'AppData/Roaming') };
  return { ...env, ...folders, TALVERO_UPDATE_URL, npm_lifecycle_event, LANG: locale, LC_ALL: locale };
}

/** The browser runs on the desk's computer, but can only be started by the name of one program. */
function launcher(home: string, [program, args]: [string, string[]]): string {
  const file = join(home, 'browser.sh');
  writeFileSync(file, `#!/bin/sh\nexec ${[program, ...args].join(' ')} "$@"\n`);
  chmodSync(file, 0o700);
  return file;
}
