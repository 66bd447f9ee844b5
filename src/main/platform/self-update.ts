import updater from 'electron-updater';
import type { SelfUpdate } from './types.ts';

/** Downloads and installs only when the user asks. */
export function createSelfUpdate(beforeInstall: () => void): SelfUpdate {
  const { autoUpdater } = updater;
  autoUpdater.autoDownload = false;
  autoUpdater.autoInstallOnAppQuit = false;
  return {
    check: async () => (await autoUpdater.checkForUpdates())?.updateInfo.version ?? null,
    async download(progress) {
      const report = ({ percent }: { percent: number }) => progress(percent);
      autoUpdater.on('download-progress', report);
      try {
        await autoUpdater.downloadUpdate();
      } finally {
        autoUpdater.off('download-progress', report);
      }
    },
    install() {
      beforeInstall(); // so that closing the window ends it
      autoUpdater.quitAndInstall(false, true);
    },
  };
}
