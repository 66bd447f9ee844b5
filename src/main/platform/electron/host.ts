import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import {
  app,
  BrowserWindow,
  type ContextMenuParams,
  desktopCapturer,
  dialog,
  globalShortcut,
  type IpcMainEvent,
  ipcMain,
  Menu,
  type MenuItemConstructorOptions,
  nativeImage,
  nativeTheme,
  net,
  type OpenDialogOptions,
  powerMonitor,
  protocol,
  Tray as SystemTray,
  safeStorage,
  screen,
  session,
  shell,
} from 'electron';
import { answerCall } from '../answer.ts';
import { type Answer, readAsset, readMedia } from '../assets.ts';
import { createListening } from '../listening.ts';
import { lockFolder } from '../lock.ts';
import {
  type AppWindow,
  DATES_FOLLOW_PAGE,
  type EditTexts,
  type Handlers,
  HIDDEN,
  type Platform,
  type WindowColors,
  type WindowOptions,
} from '../types.ts';
import { createElectronNotices } from './notices.ts';
import { createSelfUpdate } from './self-update.ts';

const PAGE = 'app://page/';
const TITLE_BAR_HEIGHT = 36;
const PERMISSIONS = [
  'media',
  'display-capture',
  'clipboard-read',
  'clipboard-sanitized-write',
  'fullscreen',
  // Calls go straight to the colleagues' computers.
  'local-network',
  'local-network-access',
];
/** No page can reach this port, so nothing is fetched. */
const NOWHERE = 'http://127.0.0.1:1/';

/** Unquoted, "C:\\Program Files" would start a program called "Program". */
const program = `"${process.execPath}"`;

/** Windows takes the picture that fits the screen's scale from a file that holds several, and stretches a single one. */
const iconFile = (icon: string): string =>
  process.platform === 'win32' ? icon.replace(/png$/, 'ico') : icon;

const overlay = ({ overlay: color, symbols: symbolColor }: WindowColors) => ({
  color,
  symbolColor,
  height: TITLE_BAR_HEIGHT,
});

/** The desktop of installed builds. It must exist before the application is ready. */
export function electronPlatform({
  profile,
  application,
}: {
  profile: string;
  application: string;
}): Platform {
  // Both hosts keep the data in the same place.
  const userData = join(app.getPath('appData'), 'Talvero', ...(profile ? ['profiles', profile] : []));
  mkdirSync(userData, { recursive: true, mode: 0o700 }); // a folder that isn't there yet is refused
  app.setPath('userData', userData);
  app.setAppUserModelId('app.talvero'); // without it Windows shows no notices
  // Windows alone has it, and looks by it for whom a notice of an earlier run belongs to. It must never change.
  app.setToastActivatorCLSID?.('446317FE-466D-46B5-90D5-24139A6AEE71');
  Menu.setApplicationMenu(null); // the keys of the usual one load the page anew and end a call
  protocol.registerSchemesAsPrivileged([
    { scheme: 'app', privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true } },
  ]);

  let window: BrowserWindow | undefined;
  let quitting = false;
  let stop: (() => void) | undefined;
  let mayQuit = () => true;
  let raise = () => {};
  const notify = createElectronNotices(() => raise());

  /** The folder of the last choice. By itself the system's dialog begins in the downloads each time. */
  const lastFolders = new Map<'files' | 'folders', string>();
  async function pick(kind: 'files' | 'folders', options: OpenDialogOptions): Promise<string[]> {
    if (!window) return [];
    const defaultPath = lastFolders.get(kind);
    const { filePaths } = await dialog.showOpenDialog(window, { ...options, defaultPath });
    if (filePaths[0]) lastFolders.set(kind, dirname(filePaths[0]));
    return filePaths;
  }

  function beforeQuit() {
    quitting = true;
    stop?.();
    stop = undefined;
  }
  app.on('before-quit', event => {
    if (quitting || mayQuit()) beforeQuit();
    else event.preventDefault();
  });
  app.on('window-all-closed', () => quitting && app.quit());

  return {
    ready: app.whenReady(),
    version: app.getVersion(),
    get locale() {
      return app.getLocale(); // known once the application is ready
    },
    lacks: process.platform === 'linux' ? ['login'] : [],
    folders: {
      userData: app.getPath('userData'),
      home: app.getPath('home'),
      documents: userFolder('documents', 'Documents'),
      desktop: userFolder('desktop', 'Desktop'),
      downloads: userFolder('downloads', 'Downloads'),
      resources: app.isPackaged ? process.resourcesPath : join(application, 'assets'),
      exe: dirname(app.getPath('exe')),
    },
    async lock(again) {
      raise = again;
      // Windows lets the first instance come to the front only when the desktop's own lock tells it.
      app.on('second-instance', again);
      if (!app.requestSingleInstanceLock()) return false;
      // The browser host may be at work on the same data; it knows this lock alone.
      return !!(await lockFolder(app.getPath('userData'), again));
    },
    onQuit(given) {
      stop = given;
    },
    quit: () => app.quit(),
    askBeforeQuit(given) {
      mayQuit = given;
    },
    fail(message) {
      dialog.showErrorBox('Talvero', message);
      app.exit(1);
    },
    relaunch() {
      app.relaunch({ args: process.argv.slice(1).filter(arg => arg !== HIDDEN) });
      app.exit(0);
    },

    async prepareWindow() {}, // it opens in a moment
    openWindow(options, handlers) {
      serve(options);
      const opened = new BrowserWindow({
        width: options.width,
        height: options.height,
        minWidth: options.minWidth,
        minHeight: options.minHeight,
        title: options.title,
        icon: iconFile(options.icon),
        show: !options.hidden,
        backgroundColor: options.colors.background,
        titleBarStyle: 'hidden',
        titleBarOverlay: overlay(options.colors),
        webPreferences: {
          preload: join(application, 'bridge/preload.cjs'),
          contextIsolation: true,
          sandbox: true,
          nodeIntegration: false,
          backgroundThrottling: false, // a hidden window still gets its calls in time
          enableBlinkFeatures: DATES_FOLLOW_PAGE,
        },
      });
      window = opened;
      opened.on('close', event => {
        if (quitting) return;
        event.preventDefault();
        opened.hide();
        appWindow.send('onWindowClosed');
      });
      opened.on('closed', () => {
        window = undefined;
      });
      opened.on('focus', () => opened.flashFrame(false));
      // Windows names the program that it waits for, and lets the user go back to it or shut down all the same.
      opened.on('query-session-end', event => mayQuit() || event.preventDefault());
      opened.on('session-end', beforeQuit); // it shuts down without the usual notice
      opened.webContents.on('context-menu', (_event, place) => {
        const items = textMenu(options.editTexts(), place);
        if (items.length) Menu.buildFromTemplate(items).popup({ window: opened });
      });
      opened.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
      opened.webContents.on('will-navigate', event => {
        if (event.url !== PAGE) event.preventDefault(); // only a reload stays
      });
      // Unsaved edits keep the page from being loaded again, but not the program from ending.
      opened.webContents.on('will-prevent-unload', event => quitting && event.preventDefault());
      opened.webContents.on('render-process-gone', (_event, { reason }) => {
        console.error('[window] the page ended and is loaded again:', reason);
        if (!quitting && !opened.isDestroyed()) opened.reload();
      });
      const appWindow = connect(opened, handlers, options);
      void opened.loadURL(PAGE);
      return appWindow;
    },
    createTray(icon, open) {
      const tray = new SystemTray(
        process.platform === 'win32'
          ? iconFile(icon)
          : nativeImage.createFromPath(icon).resize({ width: 16, height: 16 }),
      );
      tray.on('double-click', open);
      return {
        setTexts(tooltip, items) {
          tray.setToolTip(tooltip);
          tray.setContextMenu(Menu.buildFromTemplate(items.map(item => item ?? { type: 'separator' })));
        },
      };
    },
    notify,
    theme: {
      get dark() {
        return nativeTheme.shouldUseDarkColors;
      },
      setSource(source) {
        nativeTheme.themeSource = source;
      },
      onChange: changed => void nativeTheme.on('updated', () => changed(nativeTheme.shouldUseDarkColors)),
    },

    pickFiles: ({ multiple, filter }) =>
      pick('files', {
        properties: multiple ? ['openFile', 'multiSelections'] : ['openFile'],
        filters: filter ? [filter] : [],
      }),
    pickFolder: async () =>
      (await pick('folders', { properties: ['openDirectory', 'createDirectory'] }))[0] ?? null,
    async captureSources() {
      const thumbnailSize = { width: 320, height: 180 };
      const sources = await desktopCapturer.getSources({ types: ['screen', 'window'], thumbnailSize });
      return sources.map(({ id, name, thumbnail }) => ({
        id,
        name,
        thumb: thumbnail.isEmpty() ? '' : thumbnail.toDataURL(),
      }));
    },

    registerShortcut: (keys, pressed) => globalShortcut.register(keys, pressed),
    unregisterShortcut: keys => globalShortcut.unregister(keys),
    loginItem(args) {
      const { openAtLogin, executableWillLaunchAtLogin } = app.getLoginItemSettings({ path: program, args });
      return openAtLogin && executableWillLaunchAtLogin; // the user may have switched it off in Windows itself
    },
    setLoginItem: (args, on) => app.setLoginItemSettings({ openAtLogin: on, path: program, args }),

    trash: path => shell.trashItem(path),
    openPath: path => shell.openPath(path),
    reveal: path => shell.showItemInFolder(path),
    openExternal: url =>
      void shell.openExternal(url).catch(error => console.error('[window]', error.message)),

    async protect(text) {
      if (!(await safeStorage.isAsyncEncryptionAvailable())) return null;
      return (await safeStorage.encryptStringAsync(text)).toString('base64');
    },
    async unprotect(base64) {
      try {
        return (await safeStorage.decryptStringAsync(Buffer.from(base64, 'base64'))).result;
      } catch {
        return null; // protected by another account
      }
    },
    async fetch(input, init) {
      try {
        return await net.fetch(input instanceof URL ? input.href : input, init);
      } catch (error) {
        // Elsewhere a redirect that isn't followed is an answer like any other.
        if (init?.redirect !== 'manual' || !/redirect/i.test((error as Error).message)) throw error;
        return new Response(null, { status: 302 });
      }
    },
    selfUpdate: app.isPackaged
      ? createSelfUpdate(() => {
          beforeQuit(); // so that closing the window ends it
          app.quit();
        })
      : null,
  };
}

/** A folder that lies on a server has no path while that is out of reach. */
function userFolder(name: 'documents' | 'desktop' | 'downloads', usual: string): string {
  try {
    return app.getPath(name);
  } catch {
    return join(app.getPath('home'), usual);
  }
}

/** For fields and chosen text. Whatever has a menu of its own on the page doesn't ask for this one. */
function textMenu(
  texts: EditTexts,
  { isEditable, selectionText, editFlags }: ContextMenuParams,
): MenuItemConstructorOptions[] {
  const copy = { role: 'copy', label: texts.copy, enabled: editFlags.canCopy } as const;
  if (!isEditable) return selectionText.trim() ? [copy] : [];
  return [
    { role: 'cut', label: texts.cut, enabled: editFlags.canCut },
    copy,
    { role: 'paste', label: texts.paste, enabled: editFlags.canPaste },
    { type: 'separator' },
    { role: 'selectAll', label: texts.selectAll, enabled: editFlags.canSelectAll },
  ];
}

/** The monitor that a hidden window was on may be gone. */
function isOnScreen(window: BrowserWindow): boolean {
  const own = window.getBounds();
  const { bounds } = screen.getDisplayMatching(own);
  return (
    own.x < bounds.x + bounds.width &&
    own.y < bounds.y + bounds.height &&
    bounds.x < own.x + own.width &&
    bounds.y < own.y + own.height
  );
}

/** The page's own address: its files, and the user's media by message. */
function serve({ root, media }: WindowOptions) {
  protocol.handle('app', async request => {
    const path = new URL(request.url).pathname;
    const { status, headers, body }: Answer = path.startsWith('/media/')
      ? await readMedia(media, path.slice('/media/'.length), request.headers.get('range'))
      : await readAsset(root, path);
    const content = body instanceof Readable ? Readable.toWeb(body) : new Uint8Array(Buffer.from(body));
    return new Response(content as ReadableStream, { status, headers });
  });
  const { defaultSession } = session;
  defaultSession.setPermissionRequestHandler((_contents, permission, grant) =>
    grant(PERMISSIONS.includes(permission)),
  );
  // Its dictionaries would come from the Internet, and it may be looking for one already.
  defaultSession.setSpellCheckerEnabled(false);
  defaultSession.setSpellCheckerDictionaryDownloadURL(NOWHERE);
}

/** Answers and events take the same way, so they arrive in their order. */
function connect(window: BrowserWindow, handlers: Handlers, options: WindowOptions): AppWindow {
  const contents = window.webContents;
  const post = (message: object) => {
    if (!contents.isDestroyed()) contents.send('answer', message);
  };
  // A document shown in a frame gets no answer.
  const isPage = ({ senderFrame }: IpcMainEvent) => senderFrame?.parent === null;

  const listening = createListening(options.listening);
  contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) listening.ends(); // a reload, not a document shown in a frame
  });

  // The zoom belongs to a loaded page, so each load takes it anew.
  let zoom = 1;
  contents.on('dom-ready', () => contents.setZoomFactor(zoom));

  let isLocked = false;
  const isVisible = () => !isLocked && !window.isDestroyed() && window.isVisible() && !window.isMinimized();
  // Since it isn't throttled, the page counts as visible whatever becomes of its window.
  const tellShown = () => post({ stream: 'onWindowShown', payload: isVisible() });
  // One that fills the screen comes back from the taskbar by entering it anew.
  for (const event of ['show', 'hide', 'minimize', 'restore', 'enter-full-screen'])
    window.on(event as 'show', tellShown);
  const lock = (locked: boolean) => () => {
    isLocked = locked;
    tellShown();
  };
  powerMonitor.on('lock-screen', lock(true)).on('unlock-screen', lock(false));

  const all: Handlers = {
    ...handlers,
    'host.listening'() {
      tellShown();
      listening.begins();
    },
  };
  ipcMain.on('call', async (event, message) => {
    const answer = isPage(event) && (await answerCall(all, message, post));
    if (answer) post(answer);
  });
  ipcMain.on('locale-data', event => {
    event.returnValue = isPage(event) ? options.localeData() : null;
  });

  return {
    get attended() {
      return isVisible() && window.isFocused();
    },
    get visible() {
      return isVisible();
    },
    get hears() {
      return listening.hears;
    },
    async show() {
      // Windows lets no program take the front while the user works in another: the window would open behind it. This
      // way it lies on top, and the keys still go to the other program.
      window.setAlwaysOnTop(true);
      if (window.isMinimized()) window.restore(); // shown before that, a maximised one may come back small
      window.show();
      window.setAlwaysOnTop(false);
      if (!isOnScreen(window)) window.center();
      window.focus();
      await listening.wait();
    },
    flash: () => window.flashFrame(true),
    setZoom(factor) {
      zoom = factor;
      contents.setZoomFactor(factor);
    },
    setColors(colors) {
      window.setBackgroundColor(colors.background);
      window.setTitleBarOverlay(overlay(colors));
    },
    send: (stream, payload) => post({ stream, payload }),
  };
}
