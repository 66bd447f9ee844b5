import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createListening } from '../listening.ts';
import type { AppWindow, Handlers, WindowOptions } from '../types.ts';
import { createAppWindow } from './app-window.ts';
import { findBrowser } from './chrome.ts';
import { type Link, openLink } from './link.ts';
import { createUploads } from './uploads.ts';

export interface BrowserWindow extends AppWindow {
  readonly dark: boolean;
  /** A page is there, though perhaps in a minimized window. */
  readonly connected: boolean;
  pickFiles(multiple: boolean, extensions: string[]): Promise<string[]>;
  /** The page asks for a path, where the desktop has no dialog for folders. */
  askPath(suggested: string): Promise<string | null>;
  close(): Promise<void>;
}

/**
 * The application's window: an installed browser that shows nothing but the page. Without a display or a browser the
 * address is printed, and any browser on this computer can open it.
 */
export function openBrowserWindow(
  options: WindowOptions,
  handlers: Handlers,
  host: {
    application: string;
    userData: string;
    onThemeChange: () => void;
    onNoticeClick: (id: number) => void;
    /** A page hears events from now on. */
    onPage: () => void;
  },
): BrowserWindow {
  const hasDisplay = process.platform !== 'linux' || !!process.env.DISPLAY || !!process.env.WAYLAND_DISPLAY;
  const browser = hasDisplay ? findBrowser() : null;
  const shown = browser ? createAppWindow(browser, join(host.userData, 'browser'), options) : null;
  const uploads = createUploads();
  const questions = new Map<number, (paths: string[]) => void>();
  let lastQuestion = 0;
  let state = { attended: false, visible: false, dark: false };
  let zoom = 1;
  const listening = createListening(options.listening);
  let link: Link | undefined;
  let opening: Promise<void> | null = null;

  /** What the page's half of this host asks, beside the operations of the application. */
  const own: Handlers = {
    'host.listening'() {
      listening.begins();
      host.onPage();
    },
    'host.state'(next: typeof state) {
      const wasDark = state.dark;
      state = {
        attended: next.attended === true,
        visible: next.visible === true,
        dark: next.dark === true,
      };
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
    // Another port would be another origin, and the page's local storage would be empty.
    const portFile = join(host.userData, 'browser-port');
    const served = await openLink({
      window: options,
      handlers: { ...handlers, ...own },
      script: readFileSync(join(host.application, 'bridge/socket.js')),
      icon: existsSync(options.icon) ? readFileSync(options.icon) : '',
      upload: uploads.store,
      connected: () => served.send('host.zoom', zoom),
      disconnected() {
        state.attended = false;
        state.visible = false;
        listening.ends();
        for (const id of questions.keys()) answer(id, []);
      },
      port: existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) || 0 : 0,
    });
    try {
      writeFileSync(portFile, String(served.port));
    } catch {
      // A full disk still shows the window. The next one may have to do without the page's local storage.
    }
    link = served;
    return served;
  }
  const serving = serve();

  async function show() {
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

  serving
    .then(async () => {
      if (!options.hidden) await show();
    })
    .catch(error => console.error('[window]', error));

  return {
    get attended() {
      return state.attended;
    },
    get visible() {
      return !!link?.connected && (state.visible || !shown); // a tab of an ordinary browser can't be brought up
    },
    get connected() {
      return !!link?.connected;
    },
    get dark() {
      return state.dark;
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
      link?.close();
      await shown?.end();
    },
  };
}

function printAddress({ origin, token }: Link) {
  console.log(`Open this address in a browser on this computer:\n  ${origin}/#token=${token}`);
}
