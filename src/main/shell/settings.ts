import type { Handlers } from '../../shared/bridge/entry.ts';
import type { settings, ThemeChoice } from '../../shared/bridge/shell.ts';
import { isLocale } from '../../shared/texts.ts';
import { nearestZoom } from '../../shared/zoom.ts';
import type { DownloadFolder } from '../messages/download-folder.ts';
import type { Platform } from '../platform/types.ts';
import type { Flags } from './flags.ts';
import type { I18n } from './localizer.ts';
import type { LoginItem } from './login.ts';
import { changeNotifySettings, notifySettings } from './notices/notify-settings.ts';
import { type MainWindow, zoomPercent } from './window/main-window.ts';
import type { QuickCapture } from './window/quick-capture.ts';
import type { TrayIcon } from './window/tray.ts';

export const themeChoice = (flags: Flags): ThemeChoice => {
  const theme = flags.getFlag('ui.theme');
  return theme === 'light' || theme === 'dark' ? theme : 'system';
};

/** What the settings screen reads and changes. A refused change stores nothing. */
export function settingsOperations(deps: {
  flags: Flags;
  i18n: I18n;
  platform: Pick<Platform, 'theme'>;
  window: Pick<MainWindow, 'setZoom' | 'applyThemeOverlay'>;
  tray: Pick<TrayIcon, 'applyTrayTexts'>;
  login: Pick<LoginItem, 'set'>;
  quickCapture: Pick<QuickCapture, 'set'>;
  downloads: Pick<DownloadFolder, 'current'>;
  factoryReset: () => void;
}): Handlers<typeof settings> {
  const { flags, i18n, window } = deps;
  const { theme } = deps.platform;
  return {
    getNotifySettings: () => notifySettings(flags),
    setNotifySettings: patch => changeNotifySettings(flags, patch),
    getUiSettings: () => ({
      zoom: zoomPercent(flags),
      theme: themeChoice(flags),
      night: theme.dark,
      downloadDir: deps.downloads.current(),
    }),
    setTheme(choice) {
      if (choice !== 'light' && choice !== 'dark' && choice !== 'system') return null;
      flags.setFlag('ui.theme', choice);
      theme.setSource(choice);
      return { theme: choice, night: theme.dark };
    },
    setZoom(percent) {
      if (typeof percent !== 'number' || Number.isNaN(percent)) return zoomPercent(flags);
      const zoom = nearestZoom(percent);
      flags.setFlag('ui.zoom', String(zoom));
      window.setZoom(zoom);
      return zoom;
    },
    setLocale(locale) {
      if (isLocale(locale)) {
        i18n.setLocale(locale);
        flags.setFlag('locale', locale);
        deps.tray.applyTrayTexts();
      }
      return i18n.locale;
    },
    setAutostart: on => deps.login.set(!!on),
    setQuickCapture: on => deps.quickCapture.set(!!on),
    setTitleBarTheme: night => window.applyThemeOverlay(!!night),
    factoryReset: deps.factoryReset,
  };
}
