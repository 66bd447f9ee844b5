import type { Platform, Tray } from '../../platform/types.ts';
import type { Translate } from '../localizer.ts';
import type { MainWindow } from './main-window.ts';

/** The icon that keeps a closed window within reach. */
export function createTrayIcon(deps: {
  platform: Pick<Platform, 'createTray' | 'quit'>;
  window: Pick<MainWindow, 'raise'>;
  icon: string;
  t: Translate;
}) {
  const { platform, t } = deps;
  const openWindow = () => void deps.window.raise();
  let tray: Tray | undefined;

  /** Also after every change of language. */
  function applyTrayTexts() {
    tray?.setTexts(t('tray.tooltip'), [
      { label: t('tray.open'), click: openWindow },
      null,
      { label: t('tray.quit'), click: () => platform.quit() },
    ]);
  }

  return {
    applyTrayTexts,
    /** Without a tray the program runs on; a second start brings its window back. */
    show() {
      try {
        tray = platform.createTray(deps.icon, openWindow);
        applyTrayTexts();
      } catch (error) {
        console.error('[tray]', (error as Error).message);
      }
    },
  };
}
export type TrayIcon = ReturnType<typeof createTrayIcon>;
