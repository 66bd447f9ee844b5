import type { Platform, Tray } from '../platform/types.ts';
import type { Translate } from './localizer.ts';

/** The icon that keeps a closed window within reach. */
export function createTrayIcon(deps: {
  platform: Pick<Platform, 'createTray'>;
  icon: string;
  t: Translate;
  openWindow: () => void;
  quit: () => void;
}) {
  let tray: Tray | undefined;

  /** Also after every change of language. */
  function applyTrayTexts() {
    const { t, openWindow, quit } = deps;
    tray?.setTexts(t('tray.tooltip'), [
      { label: t('tray.open'), click: openWindow },
      null,
      { label: t('tray.quit'), click: quit },
    ]);
  }

  return {
    applyTrayTexts,
    /** Without a tray the program runs on; a second start brings its window back. */
    show() {
      try {
        tray = deps.platform.createTray(deps.icon, deps.openWindow);
        applyTrayTexts();
      } catch (error) {
        console.error('[tray]', (error as Error).message);
      }
    },
  };
}
export type TrayIcon = ReturnType<typeof createTrayIcon>;
