import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createListening } from '../listening.ts';
import type { AppWindow, Handlers, WindowOptions, WindowSize } from '../types.ts';
import { type ChromeAppWindow, createAppWindow } from './app-window.ts';
import { findBrowser } from './chrome.ts';
import { type Link, openLink } from './link.ts';
import { createUploads } from './uploads.ts';

export interface BrowserWindow extends AppWindow {
  readonly dark: boolean;
  /** A page is there, though perhaps in a minimized window. */
  readonly connected: boolean;
  /** Starts the browser, whose page waits for what `open` gives. Settles when it is on its way. */
  prepare(size: WindowSize): Promise<void>;
  open(options: WindowOptions, operations: Handlers): void;
  pickFiles(multiple: boolean, extensions: string[]): Promise<string[]>;
  /** The page asks for a path, where the desktop has no dialog for folders. */
  askPath(suggested: string): Promise<string | null>;
  close(): Promise<void>;
}

/**
 * The application's window: an installed browser that shows nothing but the page. Without a display or a browser the
 * address is printed, and any browser on this computer can open it.
 */
export function createBrowserWindow(host: {
  application: string;
  userData: string;
  onThemeChange: () => void;
  onNoticeClick: (id: number) => void;
  /** A page hears events from now on. */
  onPage: () => void;
}): BrowserWindow {
  const hasDisplay = process.platform !== 'linux' || !!process.env.DISPLAY || !!process.env.WAYLAND_DISPLAY;
  const browser = hasDisplay ? findBrowser() : null;
  const profile = join(host.userData, 'browser');
  const uploads = createUploads();
  const questions = new Map<number, (paths: string[]) => void>();
  let lastQuestion = 0;
  let state = { attended: false, dark: false };
  let zoom = 1;
  let shown: ChromeAppWindow | undefined;
  let link: Link | undefined;
  let serving: Promise<Link> | undefined;
  let opening: Promise<void> | null = null;

  let give = (_options: WindowOptions) => {};
  const given = new Promise<WindowOptions>(resolve => {
    give = resolve;
  });
  const listening = createListening(() => void given.then(options => options.listening?.()));

  /** What the page can ask of this host; `open` adds the operations of the application. */
  const handlers: Handlers = {
    'host.listening'() {
      listening.begins();
      host.onPage();
    },
    'host.state'(next: typeof state) {
      const wasDark = state.dark;
      state = { attended: next.attended === true, dark: next.dark === true };
      if (state.dark !== wasDark) host.onThemeChange();
    },
    'host.noticeClicked': host.onNoticeClick,
    'host.picked': answer,
    /** Empty texts where no debugger is there to tell. */
    'host.locate'(id: number, count: number) {
      const files = Array.from({ length: Number(count) }, (_, i) => `talveroFiles[${Number(id)}][${i}]`);
      return Promise.all(files.map(file => shown?.pathOf(file) ?? ''));
    },
  };

  /** Asks the page for paths; a page that closes has chosen none. */
  function ask(question: string, details: object): Promise<string[]> {
    if (!link?.connected) return Promise.resolve([]);
    const id = ++lastQuestion;
    link.send(question, { id, ...details });
    return new Promise(resolve => questions.set(id, resolve));
  }
  function answer(id: number, paths: string[]) {
    questions.get(id)?.(paths);
    questions.delete(id);
  }

  async function serve() {
    // Another port is another origin, where the browser has no compiled scripts, and what versions before kept in it isn't
    // found: the first one is asked for each time.
    const portFile = join(host.userData, 'browser-port');
    const port = existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) || 0 : 0;
    const served = await openLink({
      async window() {
        await shown?.mayLoad();
        return given;
      },
      handlers,
      script: readFileSync(join(host.application, 'bridge/socket.js')),
      upload: uploads.store,
      connected: () => served.send('host.zoom', zoom),
      disconnected() {
        state.attended = false;
        listening.ends();
        for (const id of questions.keys()) answer(id, []);
      },
      port,
    });
    try {
      if (!port) writeFileSync(portFile, String(served.port));
    } catch {
      // A full disk still shows the window, and the next one may have another port.
    }
    link = served;
    return served;
  }

  async function show() {
    serving ??= serve();
    const served = await serving;
    if (!shown) return printAddress(served);
    if (!opening && served.connected && (await shown.raise())) return listening.wait();
    opening ??= shown.open(served, listening.wait).finally(() => {
      opening = null;
    });
    try {
      await opening;
    } catch (error) {
      console.error('[window]', (error as Error).message);
      printAddress(served);
    }
  }

  const begin = () => show().catch(error => console.error('[window]', error));

  return {
    get attended() {
      return state.attended;
    },
    get hears() {
      return listening.hears;
    },
    get connected() {
      return !!link?.connected;
    },
    get dark() {
      return state.dark;
    },
    async prepare(size) {
      if (!browser) return; // an address is printed once everything is there
      shown = createAppWindow(browser, profile, size);
      void begin();
      await serving?.catch(() => {}); // `begin` tells
    },
    open(options, operations) {
      Object.assign(handlers, operations);
      give(options);
      if (browser) shown ??= createAppWindow(browser, profile, options);
      if (!options.hidden) void begin();
    },
    show,
    flash() {},
    setColors() {},
    setZoom(factor) {
      zoom = factor;
      link?.send('host.zoom', zoom);
    },
    send: (stream, payload) => link?.send(stream, payload),

    async pickFiles(multiple, extensions) {
      await shown?.lendClick();
      return ask('host.pickFiles', { multiple, accept: extensions.map(extension => `.${extension}`).join() });
    },
    askPath: async suggested => (await ask('host.askPath', { suggested }))[0] || null,
    async close() {
      uploads.remove();
      await shown?.end(); // its page has last words
      link?.close();
    },
  };
}

function printAddress({ origin, token }: Link) {
  console.log(`Open this address in a browser on this computer:\n  ${origin}/#token=${token}`);
}
