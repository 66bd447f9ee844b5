import type { DesktopPart } from '../../shared/bridge/shell.ts';

/** The program's switch that leaves the window closed. */
export const HIDDEN = '--hidden';

/** Everything the back end asks of the desktop. Each host implements it; only hosts import a shell. */
export interface Platform {
  readonly ready: Promise<void>;
  readonly version: string;
  /** The system's locale code, such as "vi-VN". */
  readonly locale: string;
  readonly lacks: readonly DesktopPart[];
  readonly folders: Record<
    'userData' | 'home' | 'documents' | 'desktop' | 'downloads' | 'resources' | 'exe',
    string
  >;
  /** Takes the lock of the plain instance; `again` runs whenever another one is started. */
  lock(again: () => void): Promise<boolean>;
  /** Runs once, before the process ends for any ordinary reason. */
  onQuit(stop: () => void): void;
  quit(): void;
  /** Asked whenever the user ends the program, and the system where that can wait; after a "no" it runs on. */
  askBeforeQuit(mayQuit: () => boolean): void;
  /** Tells the user why the program cannot start, then ends it with code 1. */
  fail(message: string): void;
  /** Ends at once with code 0, without `onQuit`, and starts again with its window. */
  relaunch(): void;

  /** The window will open: begins what takes long of it, while the rest of the program is still loaded. */
  prepareWindow(size: WindowSize): Promise<void>;
  /** Opens the window at once, the page follows; the handlers answer the page's calls by name. */
  openWindow(options: WindowOptions, handlers: Handlers): AppWindow;
  /** Throws where the desktop has no tray. */
  createTray(icon: string, open: () => void): Tray;
  notify(notice: Notice): void;
  readonly theme: Theme;

  pickFiles(options: {
    multiple?: boolean;
    filter?: { name: string; extensions: string[] };
  }): Promise<string[]>;
  pickFolder(): Promise<string | null>;
  /** Every screen and window; the page captures the chosen one by its id. */
  captureSources(): Promise<CaptureSource[]>;

  /** False when another program holds the keys, or the desktop has no global shortcuts. */
  registerShortcut(keys: string, pressed: () => void): boolean;
  unregisterShortcut(keys: string): void;
  /** The start-at-login entry made with exactly these arguments. */
  loginItem(args: string[]): boolean;
  setLoginItem(args: string[], on: boolean): void;

  /** Rejects when the file could not be moved; never deletes it. */
  trash(path: string): Promise<void>;
  /** Answers an empty text, or the system's error. */
  openPath(path: string): Promise<string>;
  reveal(path: string): void;
  openExternal(url: string): void;

  /** Base64 text bound to the user's account, or null where the system offers no protection. */
  protect(text: string): Promise<string | null>;
  unprotect(base64: string): Promise<string | null>;
  /** Trusts the certificate authorities of the operating system, and goes through its proxy. */
  readonly fetch: typeof globalThis.fetch;
  /** None in an unpackaged build. */
  readonly selfUpdate: SelfUpdate | null;
}

export type Handlers = Record<string, (...args: any[]) => unknown>;

export interface WindowSize {
  width: number;
  height: number;
}
export interface WindowOptions extends WindowSize {
  title: string;
  icon: string;
  minWidth: number;
  minHeight: number;
  colors: WindowColors;
  hidden: boolean;
  /** The page's folder; `index.html` in it is the page. */
  root: string;
  /** The one answer that the page waits for while it loads. */
  localeData: () => unknown;
  /** For the menu of text fields, where the host has none itself. */
  editTexts: () => EditTexts;
  /** A page hears events from now on: the first one, or one that was loaded anew. */
  listening?: () => void;
  /** Closing the window would end a call. */
  isInCall?: () => boolean;
  /** The user's own file behind a message; the page names the message, never a path. */
  media: (messageId: string, part: MediaPart) => MediaFile | null | Promise<MediaFile | null>;
}
export type EditTexts = Record<'cut' | 'copy' | 'paste' | 'selectAll', string>;
/** The file itself, a preview of a picture that is here, or the small one that came with its message. */
export type MediaPart = 'file' | 'preview' | 'thumb';
export const isMediaPart = (value: unknown): value is MediaPart =>
  value === 'file' || value === 'preview' || value === 'thumb';
export interface MediaFile {
  path: string;
  type: string;
}
export interface WindowColors {
  overlay: string;
  symbols: string;
  background: string;
}

export interface AppWindow {
  /** On the screen and focused: notices are not needed then. Without the focus it may lie behind others, which nobody tells. */
  readonly attended: boolean;
  /** There is a page, and it hears events. */
  readonly hears: boolean;
  /** Shows and focuses; settles when the page can hear events. */
  show(): Promise<void>;
  flash(): void;
  setZoom(factor: number): void;
  setColors(colors: WindowColors): void;
  /** Dropped when there is no page. */
  send(stream: string, payload?: unknown): void;
}

export interface Tray {
  setTexts(tooltip: string, items: ({ label: string; click: () => void } | null)[]): void;
}
export interface Notice {
  title: string;
  /** To be read when it is shown: what it tells of may have changed until then. */
  body: string;
  icon: string;
  silent: boolean;
  /** It takes the place of an earlier one about the same. */
  about?: string;
  /** Asked of one that could only be shown later. */
  isOutdated?: () => boolean;
  click?: () => void;
}
export interface Theme {
  readonly dark: boolean;
  setSource(source: 'light' | 'dark' | 'system'): void;
  onChange(changed: (dark: boolean) => void): void;
}
interface CaptureSource {
  id: string;
  name: string;
  thumb: string;
}
export interface SelfUpdate {
  /** The newest published version, or null. */
  check(): Promise<string | null>;
  download(progress: (percent: number) => void): Promise<void>;
  /** Quits, installs visibly and starts again. False when the system doesn't let the user; then nothing has changed. */
  install(): Promise<boolean>;
}
