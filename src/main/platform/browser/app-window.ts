import { setTimeout as pause } from 'node:timers/promises';
import { isForProgram } from '../frame-keys.ts';
import { Chrome } from './chrome.ts';

const PERMISSIONS = [
  'notifications',
  'audioCapture',
  'videoCapture',
  'displayCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
];
/** A browser that is still closing holds its profile, and a new one gives up at once. */
const ATTEMPTS = 20;
const ATTEMPT_PAUSE_MS = 250;

/** Runs beside each frame's document; the browser would have the keys that this hands over, and a menu of its own. */
const FRAME_SCRIPT = `if (self !== top) {
  const isForProgram = ${isForProgram};
  const handOver = event => {
    const { type, key, code, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (!isForProgram(event)) return;
    event.preventDefault();
    parent.postMessage({ type, key, code, ctrlKey, metaKey, altKey, shiftKey }, '*');
  };
  addEventListener('keydown', handOver, true);
  addEventListener('keyup', handOver, true);
  addEventListener('contextmenu', event => getSelection().toString() || event.preventDefault());
}`;

interface Place {
  origin: string;
  token: string;
}

/** The browser's window without tabs and address, and what only its debugger can do for the page. */
export function createAppWindow(browser: string, profile: string, size: { width: number; height: number }) {
  let chrome: Chrome | null = null;
  let session = '';
  let windowId = 0;
  let settingUp: Promise<Chrome> | undefined;

  async function command(method: string, params: object = {}) {
    if (!chrome) throw new Error('no window');
    return chrome.send(method, params, session);
  }
  async function evaluate(expression: string) {
    return (await command('Runtime.evaluate', { expression, userGesture: true })).result;
  }

  async function start(origin: string): Promise<[Chrome, targetId: string]> {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const args = [`--app=${origin}/`, `--window-size=${size.width},${size.height}`];
      const started = new Chrome(browser, profile, args);
      const targetId = await Promise.race([findPage(started, origin), started.exited]);
      if (targetId) return [started, targetId];
      await pause(ATTEMPT_PAUSE_MS);
    }
    throw new Error(`${browser} does not open a window`);
  }

  /** Gives the window what its page needs from the first script on. */
  async function setUp({ origin, token }: Place): Promise<Chrome> {
    await chrome?.end();
    const [started, targetId] = await start(origin);
    chrome = started;
    void started.exited.then(() => {
      if (chrome === started) chrome = null;
    });
    started.on('Target.attachedToTarget', ({ sessionId }) => {
      const send = (method: string, params?: object) =>
        started.send(method, params, sessionId).catch(() => {}); // the frame may have gone
      void send('Page.enable');
      void send('Page.addScriptToEvaluateOnNewDocument', {
        source: FRAME_SCRIPT,
        worldName: 'talvero',
        runImmediately: true,
      });
    });
    [{ sessionId: session }, { windowId }] = await Promise.all([
      started.send('Target.attachToTarget', { targetId, flatten: true }),
      started.send('Browser.getWindowForTarget', { targetId }),
    ]);
    started.on('Inspector.targetCrashed', () => {
      console.error('[window] the page crashed and is loaded again');
      void command('Page.reload').catch(() => {}); // the window may be closing
    });
    await Promise.all([
      started.send('Browser.grantPermissions', { origin, permissions: PERMISSIONS }),
      ...['Page', 'DOM', 'Inspector'].map(domain => command(`${domain}.enable`)),
      command('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
      // The token travels over the pipe alone: every user of the computer can read a command line.
      command('Page.addScriptToEvaluateOnNewDocument', {
        source: `if (self === top && origin === '${origin}') globalThis.talveroToken = '${token}'`,
      }),
    ]);
    return started;
  }

  return {
    /** Settles when the page can hear events, or its window was closed before that. */
    async open(place: Place, listening: () => Promise<void>) {
      settingUp = setUp(place);
      const { exited } = await settingUp;
      await Promise.race([listening(), exited]);
    },
    /** The browser asks for the page at once. It gets it only now, because without its token it would be the demo. */
    async mayLoad() {
      await settingUp?.catch(() => {}); // an ordinary browser shows it
    },
    /** False when the user has closed it. */
    async raise(): Promise<boolean> {
      try {
        const { bounds } = await chrome!.send('Browser.getWindowBounds', { windowId });
        if (bounds.windowState === 'minimized')
          await chrome!.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
        await command('Page.bringToFront');
        return true;
      } catch {
        return false;
      }
    },
    /** What follows counts as the user's own act; without one a page may open no dialog. */
    async lendClick() {
      await evaluate('0').catch(() => {}); // an ordinary browser shows the page
    },
    /** The path of a file that the page holds under this expression; empty when it has none. */
    async pathOf(expression: string): Promise<string> {
      try {
        const { objectId } = await evaluate(expression);
        return (await command('DOM.getFileInfo', { objectId })).path;
      } catch {
        return '';
      }
    },
    async end() {
      // The browser ends without a word to its page, which may hold what was written in the last second.
      await evaluate("dispatchEvent(new Event('pagehide'))").catch(() => {}); // an ordinary browser shows it
      await chrome?.end();
    },
  };
}
export type ChromeAppWindow = ReturnType<typeof createAppWindow>;

/** The browser opens its window a little after it has started. */
function findPage(chrome: Chrome, origin: string): Promise<string> {
  return new Promise(resolve => {
    const look = ({ targetInfo }: { targetInfo: { targetId: string; type: string; url: string } }) => {
      if (targetInfo.type === 'page' && targetInfo.url.startsWith(origin)) resolve(targetInfo.targetId);
    };
    chrome.on('Target.targetCreated', look);
    chrome.on('Target.targetInfoChanged', look);
    chrome.send('Target.setDiscoverTargets', { discover: true }).catch(() => {}); // `exited` tells
  });
}
