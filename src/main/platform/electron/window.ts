import { join } from 'node:path';
import { Readable } from 'node:stream';
import {
  BrowserWindow,
  type ContextMenuParams,
  type IpcMainEvent,
  ipcMain,
  Menu,
  type MenuItemConstructorOptions,
  powerMonitor,
  protocol,
  screen,
  session,
} from 'electron';
import { answerCall } from '../answer.ts';
import { type Answer, readAsset, readMedia } from '../assets.ts';
import { isForProgram } from '../frame-keys.ts';
import { createListening } from '../listening.ts';
import type { AppWindow, EditTexts, Handlers, WindowColors, WindowOptions } from '../types.ts';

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

/** Windows takes the picture that fits the screen's scale from a file that holds several, and stretches a single one. */
export const iconFile = (icon: string): string =>
  process.platform === 'win32' ? icon.replace(/png$/, 'ico') : icon;

const overlay = ({ overlay: color, symbols: symbolColor }: WindowColors) => ({
  color,
  symbolColor,
  height: TITLE_BAR_HEIGHT,
});

/** Closing it only hides it, or puts it aside during a call, unless the program quits. */
export function openElectronWindow(
  application: string,
  options: WindowOptions,
  handlers: Handlers,
  quitting: { hasBegun: () => boolean; mayBegin: () => boolean; begin: () => void },
): { window: BrowserWindow; appWindow: AppWindow } {
  serve(options);
  const window = new BrowserWindow({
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
    },
  });
  window.on('close', event => {
    if (quitting.hasBegun()) return;
    event.preventDefault();
    // It goes on where everybody sees that there is one; in a hidden window it would end.
    if (options.isInCall?.()) return window.minimize();
    window.hide();
    appWindow.send('onWindowClosed');
  });
  window.on('focus', () => window.flashFrame(false));
  // Windows names the program that it waits for, and lets the user go back to it or shut down all the same.
  window.on('query-session-end', event => quitting.mayBegin() || event.preventDefault());
  window.on('session-end', quitting.begin); // it shuts down without the usual notice
  window.webContents.on('context-menu', (_event, place) => {
    const items = textMenu(options.editTexts(), place);
    if (items.length) Menu.buildFromTemplate(items).popup({ window });
  });
  window.webContents.on('before-input-event', (event, input) => {
    const { type, key, code, control: ctrlKey, meta: metaKey, alt: altKey, shift: shiftKey } = input;
    const pressed = { key, code, ctrlKey, metaKey, altKey, shiftKey };
    if (!window.webContents.focusedFrame?.parent || !isForProgram(pressed)) return;
    event.preventDefault();
    window.webContents.send('key', { type: type.toLowerCase(), ...pressed });
  });
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', event => {
    if (event.url !== PAGE) event.preventDefault(); // only a reload stays
  });
  // Unsaved edits keep the page from being loaded again, but not the program from ending.
  window.webContents.on('will-prevent-unload', event => quitting.hasBegun() && event.preventDefault());
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    console.error('[window] the page ended and is loaded again:', reason);
    if (!quitting.hasBegun() && !window.isDestroyed()) window.reload();
  });
  const appWindow = connect(window, handlers, options);
  void window.loadURL(PAGE);
  return { window, appWindow };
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
