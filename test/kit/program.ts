import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { profileOf } from '../../src/main/platform/index.ts';
import type { Computer } from './network.ts';
import { temporaryFolder } from './temporary-folder.ts';

export interface ProgramOptions {
  /** The display name; without one it is that of the system's user. */
  name?: string;
  /** A computer of a test's network. */
  computer?: Computer;
  /** The system's language, such as "en_US". */
  language?: string;
  args?: string[];
  /** The back end runs on Windows: `npm run test:windows` sets it up. */
  onWindows?: boolean;
}

/** A colleague's real back end, with its own data in a home folder of its own. It doesn't run yet. */
export function createProgram({ name, computer, language = 'vi_VN', args = [], onWindows }: ProgramOptions) {
  const home = temporaryFolder();
  const command = computer?.command ?? ((program, ...rest): [string, string[]] => [program, rest]);
  let running: ChildProcess | undefined;
  let printed = '';

  if (name) {
    // Known from the first announcement on; a new name would wait for the next.
    const data = dataOf(home, profileOf(args), onWindows);
    mkdirSync(data, { recursive: true });
    writeFileSync(join(data, 'identity.json'), JSON.stringify({ deviceId: randomUUID(), name }));
  }

  async function end(signal: NodeJS.Signals): Promise<void> {
    const ending = running;
    running = undefined;
    if (!ending || ending.exitCode !== null || ending.signalCode !== null) return;
    ending.kill(signal);
    const [code] = await once(ending, 'exit');
    // On Windows every signal ends a program at once.
    if (signal === 'SIGTERM' && process.platform !== 'win32')
      assert.equal(code, 0, `the back end did not quit in order:\n${printed}`);
  }

  return {
    home,
    /** What it has printed so far. */
    log: () => printed,
    isRunning: () => !!running,
    /** Answers the printed address of its window. */
    start(): Promise<string> {
      const node = onWindows ? process.env.TALVERO_WINDOWS! : process.execPath;
      const [program, all] = command(node, join(process.env.TALVERO_BUILD!, 'main/index.js'), ...args);
      const started = spawn(program, all, {
        env: environment(home, language),
        stdio: ['ignore', 'pipe', 'pipe'],
      });
      running = started;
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
    },
    /** Quits in order. */
    quit: () => end('SIGTERM'),
    /** Ends as a power cut does. */
    kill: () => end('SIGKILL'),
  };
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
