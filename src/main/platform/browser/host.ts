import { spawn } from 'node:child_process';
import type { Server } from 'node:net';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isThere } from '../../disk/far-folder.ts';
import { outputOf } from '../../programs.ts';
import { lockFolder } from '../lock.ts';
import { HIDDEN, type Notice, type Platform } from '../types.ts';
import { createDesktopNotices } from './desktop-notices.ts';
import { findFolders } from './folders.ts';
import { hasLoginEntry, setLoginEntry } from './login-entry.ts';
import { protect, unprotect } from './secrets.ts';
import { createBrowserWindow } from './window.ts';

/** After the last goodbye is given to the network, it needs a moment to leave. */
const GOODBYE_MS = 200;
/** A browser that hangs doesn't keep the program. */
const LAST_MS = 3_000;

/** So soon a second Ctrl+C belongs to the first. */
const SECOND_PRESS_MS = 10_000;

/** So long a log-out or a shutdown is held up by unsaved edits; the system itself would wait for 90 s. */
const DECISION_MS = 20_000;
/** How often it is looked whether another process is still there. */
const LOOK_MS = 500;

/** Each is told when the window opens; nobody reads more. */
const MOST_HELD = 50;

/** Set by npm. Under `npm start` the program ends with the process that has started it, however that ends. */
const BY_NPM = 'npm_lifecycle_event';
/** Set by `npm start`: with this exit code the program is started again, in the same terminal. */
const AGAIN = 'TALVERO_AGAIN';

/** The desktop of development, tests and Linux: an installed browser shows the window. */
export function browserPlatform(options: {
  version: string;
  profile: string;
  application: string;
}): Platform {
  const folders = findFolders(options.profile, options.application);
  const notices = new Map<number, Notice>();
  /** Those that nobody has shown yet: there was no page, and no desktop that shows them. */
  const held: Notice[] = [];
  /** What comes before the first page, such as missed reminders, waits for it. */
  let isStarting = true;
  const themeListeners: ((dark: boolean) => void)[] = [];
  let lock: Server | null = null;
  let stop: (() => void) | undefined;
  let mayQuit = () => true;
  /** When the user was asked to decide about unsaved edits. */
  let askedAt = Number.NEGATIVE_INFINITY;
  let isLeaving = false;
  let ending = false;
  let themeSource: 'light' | 'dark' | 'system' = 'system';
  let lastNotice = 0;
  const notifyDesktop = createDesktopNotices(notifyWindow);

  const window = createBrowserWindow({
    application: options.application,
    userData: folders.userData,
    onThemeChange: tellTheme,
    onNoticeClick: clickNotice,
    onPage: showHeld,
  });

  function quit() {
    if (ending) return;
    ending = true;
    stop?.();
    lock?.close();
    setTimeout(() => process.exit(0), LAST_MS).unref();
    void Promise.all([window.close(), pause(GOODBYE_MS)]).then(() => process.exit(0));
  }
  /** Ctrl+C; pressed twice it ends the program whatever is lost. */
  function interrupt() {
    if (!window.connected || performance.now() - askedAt < SECOND_PRESS_MS || mayQuit()) return quit();
    askedAt = performance.now();
    console.log('There are unsaved edits: decide in the window, or press Ctrl+C again to lose them.');
  }
  /** Log-out, shutdown, a closed terminal: the program ends in any case, but unsaved edits get a moment. */
  function quitSoon() {
    if (isLeaving) return;
    if (!window.connected || mayQuit()) return quit();
    isLeaving = true;
    setTimeout(quit, DECISION_MS).unref();
    setInterval(() => window.connected || quit(), LOOK_MS).unref(); // whoever ends the session ends the browser, too
  }
  process.on('SIGINT', interrupt);
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, quitSoon);
  if (process.env[BY_NPM] === 'start') {
    const { ppid } = process;
    setInterval(() => process.ppid !== ppid && quitSoon(), LOOK_MS).unref();
  }

  const isDark = () => (themeSource === 'system' ? window.dark : themeSource === 'dark');
  let wasDark = false;
  function tellTheme() {
    const dark = isDark();
    if (dark === wasDark) return;
    wasDark = dark;
    for (const listener of themeListeners) listener(dark);
  }
  function showHeld() {
    isStarting = false;
    for (const notice of held.splice(0)) if (!notice.isOutdated?.()) notify(notice);
  }
  function notify(notice: Notice) {
    if (window.connected || isStarting || process.platform !== 'linux') notifyWindow(notice);
    else notifyDesktop(notice);
  }
  function notifyWindow(notice: Notice) {
    const { title, body, silent, about } = notice;
    if (window.connected) {
      notices.set(++lastNotice, notice);
      window.send('host.notice', { id: lastNotice, title, body, silent, about });
    } else if (!about) {
      held.push(notice); // a chat shows by itself what is new in it
      if (held.length > MOST_HELD) held.shift();
    }
  }
  function clickNotice(id: number) {
    notices.get(id)?.click?.();
    notices.delete(id);
  }

  return {
    ready: Promise.resolve(),
    version: options.version,
    get locale() {
      return Intl.DateTimeFormat().resolvedOptions().locale; // takes a while, and a chosen language needs none
    },
    lacks: process.platform === 'linux' ? ['tray', 'shortcuts'] : ['tray', 'shortcuts', 'login'],
    folders,
    async lock(again) {
      lock = await lockFolder(folders.userData, again);
      if (!lock)
        console.log('Talvero is already running: it shows its window, or its address where it was started.');
      return !!lock;
    },
    onQuit(given) {
      stop = given;
    },
    quit,
    askBeforeQuit(given) {
      mayQuit = given;
    },
    fail(message) {
      console.error(message);
      process.exit(1);
    },
    relaunch() {
      lock?.close();
      void window.close();
      if (process.env[AGAIN]) process.exit(Number(process.env[AGAIN]));
      const env = { ...process.env, [BY_NPM]: '' };
      const args = process.argv.slice(1).filter(arg => arg !== HIDDEN);
      spawn(process.execPath, args, { detached: true, stdio: 'inherit', env }).unref();
      process.exit(0);
    },

    prepareWindow: window.prepare,
    openWindow(windowOptions, handlers) {
      window.open(windowOptions, handlers);
      if (windowOptions.hidden) showHeld(); // nobody knows when a page will come
      return window;
    },
    createTray() {
      throw new Error('this desktop has no tray');
    },
    notify,
    theme: {
      get dark() {
        return isDark();
      },
      setSource(source) {
        themeSource = source;
        tellTheme();
      },
      onChange: listener => void themeListeners.push(listener),
    },

    pickFiles: async ({ multiple = false, filter }) => window.pickFiles(multiple, filter?.extensions ?? []),
    async pickFolder() {
      const picked =
        process.platform === 'linux' &&
        (await outputOf('zenity', ['--file-selection', '--directory'])).trim();
      return picked || (await window.askPath(folders.home));
    },
    // The browser's own choice follows.
    captureSources: async () => [{ id: 'screen:browser', name: '', thumb: '' }],

    registerShortcut: () => false,
    unregisterShortcut() {},
    loginItem: hasLoginEntry,
    setLoginItem: setLoginEntry,

    async trash(path) {
      if (!(await mayBeThere(path))) throw new Error('no such file');
      await (await import('trash')).default(path, { glob: false });
    },
    async openPath(path) {
      if (!(await mayBeThere(path))) return 'no such file';
      return open(path);
    },
    reveal: path => void open(dirname(path)),
    openExternal: url => void open(url),

    protect: async text => protect(text),
    unprotect: async base64 => unprotect(base64),
    fetch: globalThis.fetch,
    selfUpdate: null,
  };
}

/** Where a file server doesn't answer, the program that opens the file tells the user. */
const mayBeThere = (path: string): Promise<boolean> => isThere(path).catch(() => true);

async function open(target: string): Promise<string> {
  try {
    await (await import('open')).default(target);
    return '';
  } catch (error) {
    return String(error);
  }
}
