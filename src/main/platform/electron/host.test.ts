import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { until } from '../../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { exceptOnWine } from '../../../../test/kit/wine.ts';
import { find, findSome, parseTree } from '../../../shared/office/xml-tree.ts';
import { lockFolder } from '../lock.ts';
import type { AppWindow, Platform } from '../types.ts';

/** The desktop's modules as far as the host uses them; `done` notes what it asked for. */
const done: string[] = [];
const note = (what: string) => void done.push(what);
const took = () => done.splice(0);

/** Where the window lies; the only monitor ends at 1,000 by 1,000. */
let place = { x: 0, y: 0, width: 100, height: 100 };
const screen = { getDisplayMatching: () => ({ bounds: { x: 0, y: 0, width: 1000, height: 1000 } }) };
let isInCall = false;
/** What the system's menus offered. */
const menus: string[][] = [];
const Menu = {
  /** The one whose keys work in every window. */
  ofApplication: 'usual' as unknown,
  setApplicationMenu(menu: unknown) {
    Menu.ofApplication = menu;
  },
  buildFromTemplate: (items: { label?: string; enabled?: boolean }[]) => ({
    popup: () => menus.push(items.map(({ label = '-', enabled = true }) => (enabled ? label : `(${label})`))),
  }),
};

class Contents extends EventEmitter {
  setWindowOpenHandler() {}
  isDestroyed = () => false;
  focusedFrame: { parent: object | null } = { parent: null };
  setZoomFactor = (factor: number) => note(`zoom ${factor}`);
  /** What the page knows of its window. */
  isShown: boolean | undefined;
  send = (_channel: string, message: { stream?: string; payload?: boolean }) => {
    if (message.stream === 'onWindowShown') this.isShown = message.payload;
    else note(message.stream === 'onWindowClosed' ? message.stream : `send ${JSON.stringify(message)}`);
  };
}
class Window extends EventEmitter {
  static last: Window;
  webContents = new Contents();
  constructor(readonly options: any) {
    super();
    Window.last = this;
  }
  async loadURL(url: string) {
    note(`load ${url}`);
  }
  isDestroyed = () => false;
  #isVisible = false;
  #isMinimized = true;
  isVisible = () => this.#isVisible;
  isFocused = () => false;
  isMinimized = () => this.#isMinimized;
  flashFrame = () => {};
  hide = () => this.#become('hide', false);
  show = () => this.#become('show', true);
  restore = () => this.#become('restore', this.#isVisible, false);
  minimize = () => this.#become('minimize', true, true);
  #become(what: string, isVisible: boolean, isMinimized = this.#isMinimized) {
    note(what);
    this.#isVisible = isVisible;
    this.#isMinimized = isMinimized;
    this.emit(what);
  }
  setAlwaysOnTop = (isOnTop: boolean) => note(isOnTop ? 'on top' : 'as others');
  center = () => note('center');
  getBounds = () => place;
  focus = () => note('focus');
  reload = () => note('reload');
  /** What the user's click on the close button leads to. */
  close() {
    let closes = true;
    this.emit('close', {
      preventDefault: () => {
        closes = false;
      },
    });
    // A page with unsaved edits wants to stay.
    if (closes) this.webContents.emit('will-prevent-unload', { preventDefault: () => note('closed') });
  }
}
const settings = temporaryFolder();
const paths: Record<string, string> = { appData: settings, exe: '/program/talvero' };
const app = Object.assign(new EventEmitter(), {
  isPackaged: true,
  getVersion: () => '1.0.0',
  getLocale: () => 'vi-VN',
  getPath(name: string) {
    if (name === 'documents') throw new Error("Failed to get 'documents' path"); // a server is out of reach
    return paths[name] ?? `/${name}`;
  },
  setPath: (name: string, path: string) => {
    assert.ok(existsSync(path), 'the desktop refuses a folder that is missing');
    paths[name] = path;
  },
  setAppUserModelId() {},
  requestSingleInstanceLock: () => true,
  /** Windows starts whatever this entry says, unless the user has switched it off there. */
  loginEntry: '',
  isEntryOff: false,
  setLoginItemSettings({ openAtLogin, path, args }: { openAtLogin: boolean; path: string; args: string[] }) {
    app.loginEntry = openAtLogin ? [path, ...args].join(' ') : '';
  },
  getLoginItemSettings: ({ path, args }: { path: string; args: string[] }) => ({
    openAtLogin: app.loginEntry === [path, ...args].join(' '),
    executableWillLaunchAtLogin: app.loginEntry.startsWith(path) && !app.isEntryOff,
  }),
  relaunch: ({ args = process.argv.slice(1) } = {}) => note(`relaunch ${args.slice(1).join(' ')}`),
  exit: () => {},
  whenReady: async () => {},
  quit() {
    let ends = true;
    const preventDefault = () => {
      ends = false;
    };
    app.emit('before-quit', { preventDefault });
    if (ends) Window.last.close();
  },
});
const ipcMain = new EventEmitter();
const powerMonitor = new EventEmitter();
let serve: (request: Request) => Promise<Response>;
const protocol = {
  registerSchemesAsPrivileged() {},
  handle: (_scheme: string, handler: typeof serve) => {
    serve = handler;
  },
};
const spelling = { isOn: true, from: 'the Internet' };
const defaultSession = {
  setPermissionRequestHandler() {},
  setSpellCheckerEnabled(isOn: boolean) {
    spelling.isOn = isOn;
  },
  setSpellCheckerDictionaryDownloadURL(url: string) {
    spelling.from = new URL(url).hostname;
  },
};
const unused = Object.fromEntries(
  ['desktopCapturer', 'globalShortcut', 'nativeImage'].map(name => [name, {}]),
);
/** Begins in the downloads unless it is told another folder. */
const dialog = {
  picks: [] as string[],
  async showOpenDialog(_window: unknown, { defaultPath = '/downloads' }: { defaultPath?: string }) {
    note(`dialog in ${defaultPath}`);
    const filePaths = dialog.picks.splice(0);
    return { filePaths, canceled: !filePaths.length };
  },
};
class Notification extends EventEmitter {
  static last: WeakRef<Notification>;
  /** What Windows hands back of a notice that is clicked in the notification centre. */
  static lastLaunch: string;
  static lastTexts: string[];
  /** Such a click is told here alone. */
  static activate: (details: { arguments: string }) => void;
  static handleActivation(listener: typeof Notification.activate) {
    Notification.activate = listener;
  }
  constructor({ toastXml }: { toastXml: string }) {
    super();
    Notification.last = new WeakRef(this);
    const toast = parseTree(toastXml);
    Notification.lastLaunch = find(toast, 'toast')!.a.get('launch')!;
    Notification.lastTexts = findSome(toast, 'text', 9).map(({ t }) => t);
  }
  show() {}
  #isOnScreen = true;
  /** Told once: from the notification centre it goes without a word. */
  leave(reason: string) {
    if (this.#isOnScreen) this.emit('close', { reason });
    this.#isOnScreen = false;
  }
  close() {
    note('closed');
    this.leave('applicationHidden');
  }
}
const net = {
  async fetch(url: string, { redirect = 'follow' } = {}) {
    if (redirect === 'manual') throw new Error('Redirect was cancelled');
    return new Response(url);
  },
};
const more = { Notification, nativeTheme: {}, net, dialog, Tray: {}, safeStorage: {}, shell: {} };
mock.module('electron', {
  namedExports: {
    ...unused,
    ...more,
    app,
    BrowserWindow: Window,
    ipcMain,
    Menu,
    powerMonitor,
    protocol,
    screen,
    session: { defaultSession },
  },
});
const installer = join(settings, 'installer.exe');
const autoUpdater = Object.assign(new EventEmitter(), { downloadUpdate: async () => [installer] });
/** Asks for an administrator's password, and answers whether it was given. */
const isGiven = join(settings, 'password-given');
const elevate = join(settings, 'elevate.exe');
writeFileSync(elevate, `#!/bin/sh\n[ "$1" = '${installer}' ] && [ -e '${isGiven}' ]\n`, { mode: 0o700 });
Object.assign(process, { resourcesPath: settings });
mock.module('electron-updater', { defaultExport: { autoUpdater } });

const root = temporaryFolder();
writeFileSync(join(root, 'clip.webm'), '0123456789');

async function open(): Promise<{ platform: Platform; window: AppWindow; shown: Window }> {
  for (const emitter of [app, ipcMain, powerMonitor]) emitter.removeAllListeners();
  const { electronPlatform } = await import('./host.ts');
  const platform = electronPlatform({ profile: 'an', application: '/app' });
  const window = platform.openWindow(
    {
      title: '',
      icon: '',
      width: 1,
      height: 1,
      minWidth: 1,
      minHeight: 1,
      hidden: true,
      root,
      colors: { overlay: '', symbols: '', background: '' },
      localeData: () => 'texts',
      editTexts: () => ({ cut: 'Cắt', copy: 'Sao chép', paste: 'Dán', selectAll: 'Chọn tất cả' }),
      listening: () => note('listening'),
      isInCall: () => isInCall,
      media: id => (id === 'm1' ? { path: join(root, 'clip.webm'), type: 'audio/webm' } : null),
    },
    {
      getMe() {
        window.send('onOpenToday');
        return 'An';
      },
    },
  );
  assert.deepEqual(took(), ['load app://page/']);
  return { platform, window, shown: Window.last };
}

test('closing hides the window, and only quitting ends it, in order and once', async () => {
  for (const [why, end] of [
    ['the user quits', (platform: Platform) => platform.quit()],
    ['Windows shuts down', (_: Platform, shown: Window) => shown.emit('session-end') && app.quit()],
  ] as const) {
    const { platform, shown } = await open();
    platform.onQuit(() => note('stop'));
    shown.close();
    assert.deepEqual(took(), ['hide', 'onWindowClosed']);
    end(platform, shown);
    assert.deepEqual(took(), ['stop', 'closed'], why);
  }
});

test('during a call closing only puts the window aside', async t => {
  const { platform, shown } = await open();
  t.after(() => {
    isInCall = false;
  });
  isInCall = true;
  shown.close();
  assert.deepEqual(took(), ['minimize']);
  platform.quit();
  assert.deepEqual(took(), ['closed']);
});

test('an update ends the program only when Windows lets it be installed', {
  skip: process.platform === 'win32' && 'the stand-in is a script',
}, async () => {
  const { platform } = await open();
  platform.onQuit(() => note('stop'));
  await platform.selfUpdate!.download(() => {});
  assert.equal(await platform.selfUpdate!.install(), false);
  assert.deepEqual(took(), []);
  writeFileSync(isGiven, '');
  assert.equal(await platform.selfUpdate!.install(), true);
  assert.deepEqual(took(), ['stop', 'closed']);
});

test('after a factory reset the window opens, however the program was started', async t => {
  const { platform } = await open();
  const { argv } = process;
  t.after(() => Object.assign(process, { argv }));
  process.argv = ['talvero', 'app', '--profile=an', '--hidden'];
  platform.relaunch();
  assert.deepEqual(took(), ['relaunch --profile=an']);
});

test('a dialog begins where the last choice was made, for files and for folders', async () => {
  const { platform } = await open();
  dialog.picks.push('/contracts/2027/a.pdf');
  assert.deepEqual(await platform.pickFiles({}), ['/contracts/2027/a.pdf']);
  await platform.pickFolder();
  assert.deepEqual(await platform.pickFiles({}), []);
  await platform.pickFiles({});
  assert.deepEqual(
    took(),
    ['/downloads', '/downloads', '/contracts/2027', '/contracts/2027'].map(at => `dialog in ${at}`),
  );
});

test('a redirect that is not followed is an answer, as it is in a browser', async () => {
  const { platform } = await open();
  assert.equal((await platform.fetch('https://jira.example/', { redirect: 'manual' })).status, 302);
  assert.equal(
    await (await platform.fetch(new URL('https://jira.example/'))).text(),
    'https://jira.example/',
  );
});

test('what is not saved keeps the program, and Windows from shutting down', async () => {
  const { platform, shown } = await open();
  let isSaved = false;
  platform.onQuit(() => note('stop'));
  platform.askBeforeQuit(() => isSaved);
  platform.quit();
  shown.emit('query-session-end', { preventDefault: () => note('wait') });
  shown.close();
  assert.deepEqual(took(), ['wait', 'hide', 'onWindowClosed']);
  isSaved = true;
  platform.quit();
  assert.deepEqual(took(), ['stop', 'closed']);
});

test('each profile has its own data, and a folder out of reach keeps nobody from starting', async () => {
  const { platform } = await open();
  assert.equal(platform.folders.userData, join(settings, 'Talvero/profiles/an'));
  assert.equal(platform.folders.documents, join('/home/Documents'));
});

test('no dictionary is fetched from the Internet', async () => {
  await open();
  assert.deepEqual(spelling, { isOn: false, from: '127.0.0.1' });
});

test('a window comes back to a monitor that is there', async () => {
  const { window, shown } = await open();
  for (const [x, done] of [
    [950, ['on top', 'restore', 'show', 'as others', 'focus']],
    [1900, ['on top', 'restore', 'show', 'as others', 'center', 'focus']],
  ] as const) {
    place = { ...place, x };
    shown.minimize();
    took();
    void window.show();
    assert.deepEqual(took(), done);
  }
});

test('a window without the focus may lie behind others, and is unattended', async () => {
  const { shown, window } = await open();
  void window.show();
  assert.equal(window.attended, false);
  shown.isFocused = () => true;
  assert.equal(window.attended, true);
  took();
});

test('the page hears whether its window is on the screen, which it would always take for shown', async () => {
  const { shown, window } = await open();
  const page = shown.webContents;
  ipcMain.emit('call', { senderFrame: { parent: null } }, { id: 1, name: 'host.listening', args: [] });
  assert.equal(page.isShown, false);
  for (const [change, isShown] of [
    [window.show, true],
    [shown.minimize, false],
    [window.show, true],
    [() => powerMonitor.emit('lock-screen'), false],
    [() => powerMonitor.emit('unlock-screen'), true],
    [() => shown.close(), false],
  ] as const) {
    void change();
    assert.equal(page.isShown, isShown);
  }
  await new Promise(setImmediate);
  took();
});

test('text has the menu that the system offers for it', async () => {
  const { shown } = await open();
  const editFlags = { canCut: false, canCopy: false, canPaste: true, canSelectAll: true };
  for (const place of [
    { isEditable: true, selectionText: '', editFlags },
    { isEditable: false, selectionText: 'Chào', editFlags: { ...editFlags, canCopy: true } },
    { isEditable: false, selectionText: '', editFlags },
  ])
    shown.webContents.emit('context-menu', {}, place);
  assert.deepEqual(menus, [['(Cắt)', '(Sao chép)', 'Dán', '-', 'Chọn tất cả'], ['Sao chép']]);
});

test('a displayed document leaves the commands to the program, and keeps what copies and scrolls', async () => {
  const { shown } = await open();
  const page = shown.webContents;
  const press = (key: string, control: boolean, type = 'keyDown') => {
    const input = { type, key, code: '', control, meta: false, alt: false, shift: false };
    page.emit('before-input-event', { preventDefault: () => note(`${type} ${key}`) }, input);
  };
  press('f', true);
  page.focusedFrame = { parent: {} };
  press('c', true);
  press('PageDown', false);
  const modifiers = { code: '', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  press('f', true, 'keyUp');
  assert.deepEqual(took(), ['keyUp f', `send ${JSON.stringify({ type: 'keyup', key: 'f', ...modifiers })}`]);
});

const skip = exceptOnWine('two servers may listen on one pipe');
test('the browser host is kept off the data, and tells when it is started', { skip }, async () => {
  const { platform } = await open();
  let isTold = false;
  assert(await platform.lock(() => (isTold = true)));
  assert.equal(await lockFolder(platform.folders.userData, () => {}), null);
  await until(() => isTold);
});

test('start at login finds the program wherever it lies', async () => {
  const { platform } = await open();
  platform.setLoginItem(['--hidden'], true);
  assert.equal(app.loginEntry, `"${process.execPath}" --hidden`);
  assert.equal(platform.loginItem(['--hidden']), true);
  app.isEntryOff = true;
  assert.equal(platform.loginItem(['--hidden']), false);
  platform.setLoginItem(['--hidden'], false);
  assert.equal(platform.loginItem(['--hidden']), false);
});

test('a notice can be clicked in the notification centre until it is dismissed', async () => {
  const { platform } = await open();
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  /** Whether the notice is still there after it was closed for this reason. */
  const outlives = async (reason: string) => {
    platform.notify({ title: 'An', body: '<Q&A>', icon: '', silent: false, click: () => note('click') });
    assert.deepEqual(Notification.lastTexts, ['An', '<Q&A>']);
    Notification.last.deref()!.leave(reason);
    await new Promise(setImmediate); // a reference holds until the end of its turn
    collect();
    return !!Notification.last.deref();
  };
  assert.equal(await outlives('userCanceled'), false);
  assert.equal(await outlives('timedOut'), true);
  const tell = (launch: string) => Notification.activate({ arguments: launch });
  tell(Notification.lastLaunch);
  Notification.last.deref()!.emit('click');
  tell(Notification.lastLaunch);
  assert.deepEqual(took(), ['click']);
  void platform.lock(() => note('raise'));
  tell('type=click&tag=of-an-earlier-run');
  assert.deepEqual(took(), ['raise']);
});

test('a notice of a chat replaces the one before it', async () => {
  const { platform } = await open();
  const tell = (about?: string) => {
    platform.notify({ title: 'An', body: 'Chào', icon: '', silent: false, about });
    Notification.last.deref()!.leave('timedOut');
    return took();
  };
  assert.deepEqual(['an', 'binh', undefined, undefined, 'an', 'an'].map(tell), [
    [],
    [],
    [],
    [],
    ['closed'],
    ['closed'],
  ]);
});

test('answers and events reach the page in their order, and a frame gets none', async () => {
  const { window } = await open();
  const page = { senderFrame: { parent: null } };
  const frame = { senderFrame: { parent: {} } };
  const ask = async (sender: object, name: string) => {
    ipcMain.emit('call', sender, { id: 1, name, args: [] });
    await new Promise(setImmediate);
    return took();
  };
  assert.deepEqual(await ask(page, 'getMe'), [
    'send {"stream":"onOpenToday"}',
    'send {"id":1,"result":"An"}',
  ]);
  assert.deepEqual(await ask(frame, 'getMe'), []);

  const texts: { returnValue?: unknown } = {};
  ipcMain.emit('locale-data', Object.assign(texts, frame));
  assert.equal(texts.returnValue, null);
  ipcMain.emit('locale-data', Object.assign(texts, page));
  assert.equal(texts.returnValue, 'texts');

  let listens = false;
  const shown = window.show().then(() => {
    listens = true;
  });
  await ask(page, 'getMe');
  assert.equal(listens, false);
  assert.ok((await ask(page, 'host.listening')).includes('listening'));
  await shown;
});

test('the page stays where it is, and comes back after a crash', async () => {
  const { shown, window } = await open();
  assert.equal(Menu.ofApplication, null); // Ctrl+R is a key of the usual one
  window.setZoom(1.2);
  took();
  shown.webContents.emit('dom-ready');
  assert.deepEqual(took(), ['zoom 1.2']);
  for (const [url, stays] of [
    ['app://page/', false],
    ['https://example.com/', true],
  ] as const) {
    let refused = false;
    shown.webContents.emit('will-navigate', {
      url,
      preventDefault: () => {
        refused = true;
      },
    });
    assert.equal(refused, stays, url);
  }
  mock.method(console, 'error', () => {});
  shown.webContents.emit('render-process-gone', {}, { reason: 'crashed' });
  assert.deepEqual(took(), ['reload']);
});

test('media are served by message, with ranges', async () => {
  await open();
  const ask = async (path: string) => {
    const response = await serve(new Request(`app://page${path}`, { headers: { range: 'bytes=2-4' } }));
    return [response.status, await response.text()];
  };
  assert.deepEqual(await ask('/media/file/m1'), [206, '234']);
  assert.deepEqual(await ask('/media/file/m2'), [404, '']);
  assert.deepEqual(await ask('/clip.webm'), [200, '0123456789']);
});
