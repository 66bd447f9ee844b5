import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow, Handlers, WindowOptions } from '../types.ts';
import { Chrome, findBrowser } from './chrome.ts';
import { type Link, openLink } from './link.ts';
import { createUploads } from './uploads.ts';

const PERMISSIONS = [
  'notifications',
  'audioCapture',
  'videoCapture',
  'displayCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
];

export interface BrowserWindow extends AppWindow {
  readonly connected: boolean;
  readonly dark: boolean;
  pickFiles(multiple: boolean, extensions: string[]): Promise<string[]>;
  /** The page asks for a path, where the desktop has no dialog for folders. */
  askPath(suggested: string): Promise<string | null>;
  close(): void;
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
  },
): BrowserWindow {
  const hasDisplay = process.platform !== 'linux' || !!process.env.DISPLAY || !!process.env.WAYLAND_DISPLAY;
  const browser = hasDisplay ? findBrowser() : null;
  const uploads = createUploads();
  const picks = new Map<number, (paths: string[]) => void>();
  let lastPick = 0;
  let state = { attended: false, dark: false };
  let zoom = 1;
  let chrome: Chrome | null = null;
  let session = '';
  let windowId = 0;
  let opening: Promise<void> | null = null;

  let heard = () => {};
  let listening = new Promise<void>(resolve => {
    heard = resolve;
  });

  /** What the page's half of this host asks, beside the operations of the application. */
  const own: Handlers = {
    'host.listening': () => heard(),
    'host.state'(next: typeof state) {
      const wasDark = state.dark;
      state = { attended: next.attended === true, dark: next.dark === true };
      if (state.dark !== wasDark) host.onThemeChange();
    },
    'host.noticeClicked': host.onNoticeClick,
    'host.picked'(id: number, paths: string[]) {
      picks.get(id)?.(paths);
      picks.delete(id);
    },
    /** Empty where no debugger is there to tell. */
    'host.locate': (id: number, count: number) =>
      Promise.all(
        Array.from({ length: Number(count) }, (_, i) => locate(`talveroFiles[${Number(id)}][${i}]`)),
      ),
  };

  const command = async (method: string, params: object = {}) => {
    if (!chrome) throw new Error('no window');
    return chrome.send(method, params, session);
  };
  const evaluate = async (expression: string) =>
    (await command('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true })).result;

  async function locate(file: string): Promise<string> {
    try {
      const { objectId } = await evaluate(file);
      return (await command('DOM.getFileInfo', { objectId })).path;
    } catch {
      return ''; // an ordinary browser shows the page
    }
  }

  const serving = serve();
  async function serve(): Promise<Link> {
    // Another port would be another origin, and the page's local storage would be empty.
    const portFile = join(host.userData, 'browser-port');
    const link = await openLink({
      window: options,
      handlers: { ...handlers, ...own },
      script: readFileSync(join(host.application, 'bridge/socket.js')),
      icon: existsSync(options.icon) ? readFileSync(options.icon) : '',
      upload: uploads.store,
      connected: () => link.send('host.zoom', zoom),
      disconnected() {
        state.attended = false;
        listening = new Promise(resolve => {
          heard = resolve;
        });
      },
      port: existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) || 0 : 0,
    });
    writeFileSync(portFile, String(link.port));
    served = link;
    return link;
  }
  let served: Link | null = null;

  async function launch({ origin, token }: Link) {
    await chrome?.end(); // it still holds the profile
    const started = new Chrome(browser!, join(host.userData, 'browser'), [
      `--app=${origin}/blank`,
      `--window-size=${options.width},${options.height}`,
    ]);
    chrome = started;
    void started.exited.then(() => {
      if (chrome === started) chrome = null;
    });
    const targetId = await findPage(started, origin);
    session = (await started.send('Target.attachToTarget', { targetId, flatten: true })).sessionId;
    windowId = (await started.send('Browser.getWindowForTarget', { targetId })).windowId;
    started.on('Inspector.targetCrashed', () => {
      console.error('[window] the page crashed and is loaded again');
      void command('Page.reload').catch(() => {});
    });
    await started.send('Browser.grantPermissions', { origin, permissions: PERMISSIONS });
    for (const domain of ['Page', 'DOM', 'Inspector']) await command(`${domain}.enable`);
    // The token travels over the pipe alone: every user of the computer can read a command line.
    await command('Page.addScriptToEvaluateOnNewDocument', {
      source: `if (self === top && origin === '${origin}') globalThis.talveroToken = '${token}'`,
    });
    await command('Page.navigate', { url: `${origin}/` });
  }

  async function raise(): Promise<boolean> {
    try {
      await chrome!.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      await command('Page.bringToFront');
      return true;
    } catch {
      return false; // the user has closed it
    }
  }

  async function show() {
    const link = await serving;
    if (!browser)
      return console.log(
        `Open this address in a browser on this computer:\n  ${link.origin}/#token=${link.token}`,
      );
    if (!opening && chrome && (await raise())) return listening;
    opening ??= launch(link).finally(() => {
      opening = null;
    });
    await opening;
    await listening;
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
      return !!served?.connected;
    },
    get connected() {
      return !!served?.connected;
    },
    get dark() {
      return state.dark;
    },
    show,
    flash() {},
    setColors() {},
    setZoom(factor) {
      zoom = factor;
      served?.send('host.zoom', zoom);
    },
    send: (stream, payload) => served?.send(stream, payload),

    async pickFiles(multiple, extensions) {
      if (!served?.connected) return [];
      // Counts as the user's click, without which a page may open no dialog.
      if (chrome) await evaluate('0');
      return new Promise(resolve => {
        picks.set(++lastPick, resolve);
        served!.send('host.pickFiles', {
          id: lastPick,
          multiple,
          accept: extensions.map(e => `.${e}`).join(),
        });
      });
    },
    async askPath(suggested) {
      if (!served?.connected) return null;
      return new Promise(resolve => {
        picks.set(++lastPick, ([path]) => resolve(path || null));
        served!.send('host.askPath', { id: lastPick, suggested });
      });
    },
    close() {
      uploads.remove();
      served?.close();
      void chrome?.end();
    },
  };
}

/** The browser opens its window a little after it has started. */
async function findPage(chrome: Chrome, origin: string): Promise<string> {
  return new Promise((resolve, reject) => {
    chrome.on('Target.targetCreated', look);
    chrome.on('Target.targetInfoChanged', look);
    function look({ targetInfo }: { targetInfo: { targetId: string; type: string; url: string } }) {
      if (targetInfo.type !== 'page' || !targetInfo.url.startsWith(origin)) return;
      chrome.off('Target.targetCreated', look);
      chrome.off('Target.targetInfoChanged', look);
      resolve(targetInfo.targetId);
    }
    chrome.send('Target.setDiscoverTargets', { discover: true }).catch(reject);
  });
}
