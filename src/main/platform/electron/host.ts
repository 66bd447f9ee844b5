import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  app,
  type BrowserWindow,
  desktopCapturer,
  dialog,
  globalShortcut,
  Menu,
  nativeImage,
  nativeTheme,
  net,
  type OpenDialogOptions,
  protocol,
  Tray as SystemTray,
  safeStorage,
  shell,
} from 'electron';
import { lockFolder } from '../lock.ts';
import { HIDDEN, type Platform } from '../types.ts';
import { createElectronNotices } from './notices.ts';
import { createSelfUpdate } from './self-update.ts';
import { iconFile, openElectronWindow } from './window.ts';

/** Unquoted, "C:\\Program Files" would start a program called "Program". */
const program = `"${process.execPath}"`;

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
  let isQuitting = false;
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
    isQuitting = true;
    stop?.();
    stop = undefined;
  }
  app.on('before-quit', event => {
    if (isQuitting || mayQuit()) beforeQuit();
    else event.preventDefault();
  });
  app.on('window-all-closed', () => isQuitting && app.quit());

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
      const quitting = { hasBegun: () => isQuitting, mayBegin: () => mayQuit(), begin: beforeQuit };
      const opened = openElectronWindow(application, options, handlers, quitting);
      window = opened.window.on('closed', () => {
        window = undefined;
      });
      return opened.appWindow;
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
