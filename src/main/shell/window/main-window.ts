import type { ToPage } from '../../../shared/bridge/index.ts';
import type { AppWindow, Handlers, Platform, WindowColors, WindowOptions } from '../../platform/types.ts';
import type { Flags } from '../flags.ts';

const SIZE = { width: 1120, height: 740, minWidth: 800, minHeight: 520 };
/** The header colours and the window background of the page's two looks. */
const DAY: WindowColors = { overlay: '#ffffff', symbols: '#111827', background: '#eaf0ed' };
const NIGHT: WindowColors = { overlay: '#101b1f', symbols: '#f3f6f5', background: '#0a1215' };

export const zoomPercent = (flags: Flags) => Number(flags.getFlag('ui.zoom')) || 100;

/** The one window. It exists before it is opened, so that everything made earlier can refer to it. */
export function createMainWindow(platform: Pick<Platform, 'prepareWindow' | 'openWindow' | 'theme'>) {
  let win: AppWindow | undefined;
  /** Somebody started the program again while it was still starting for the tray alone. */
  let isWanted = false;
  /** The program itself has brought it to the front, perhaps before an empty chair. */
  let isUnused = false;
  const applyThemeOverlay = (night: boolean) => win?.setColors(night ? NIGHT : DAY);

  function setUnused(unused: boolean) {
    isUnused = unused;
    win?.send('onWindowUnused', unused);
  }
  /** Shows and focuses; settles when the page can hear events. */
  async function show() {
    isWanted = true;
    try {
      await win?.show();
    } catch (error) {
      console.error('[window]', (error as Error).message);
    }
  }

  return {
    prepare: () => platform.prepareWindow(SIZE),
    open(
      options: Omit<WindowOptions, keyof typeof SIZE | 'colors'>,
      handlers: Handlers,
      { flags, toPage }: { flags: Flags; toPage: Pick<ToPage, 'onThemeNight'> },
    ) {
      const { theme } = platform;
      const hidden = options.hidden && !isWanted;
      const listening = () => {
        if (isUnused) setUnused(true); // the page is new
        options.listening?.();
      };
      win = platform.openWindow({ ...options, ...SIZE, hidden, colors: DAY, listening }, handlers);
      win.setZoom(zoomPercent(flags) / 100);
      applyThemeOverlay(theme.dark);
      theme.onChange(night => {
        applyThemeOverlay(night);
        toPage.onThemeNight(night);
      });
    },
    /** Visible and focused, by its user. */
    attended: () => !isUnused && (win?.attended ?? false),
    hears: () => win?.hears ?? false,
    /** For its user, who has asked for it. */
    raise() {
      setUnused(false);
      return show();
    },
    /** For what the user can't know of yet. Until somebody uses the window, nothing in it counts as seen. */
    raiseUnasked() {
      setUnused(true); // before the page gets the focus
      return show();
    },
    use() {
      isUnused = false;
    },
    flash: () => win?.flash(),
    setZoom: (percent: number) => win?.setZoom(percent / 100),
    applyThemeOverlay,
    /** An event without a window is dropped; the page asks for what it missed. */
    send: (stream: string, payload?: unknown) => win?.send(stream, payload),
  };
}
export type MainWindow = ReturnType<typeof createMainWindow>;
