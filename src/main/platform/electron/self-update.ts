import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import updater from 'electron-updater';
import type { SelfUpdate } from '../types.ts';

/** Downloads and installs only when the user asks. */
export function createSelfUpdate(quit: () => void): SelfUpdate {
  const { autoUpdater } = updater;
  autoUpdater.autoDownload = false;
  autoUpdater.autoInstallOnAppQuit = false;
  let installer = '';
  return {
    check: async () => (await autoUpdater.checkForUpdates())?.updateInfo.version ?? null,
    async download(progress) {
      const report = ({ percent }: { percent: number }) => progress(percent);
      autoUpdater.on('download-progress', report);
      try {
        [installer = ''] = await autoUpdater.downloadUpdate();
      } finally {
        autoUpdater.off('download-progress', report);
      }
    },
    /** The updater's own way quits at once, also when Windows then asks for a password that the user doesn't have. */
    async install() {
      const elevate = spawn(
        join(process.resourcesPath, 'elevate.exe'),
        [installer, '--updated', '--force-run'],
        { detached: true, stdio: 'ignore' },
      );
      // It ends as soon as Windows has let the installer start, or not.
      const [code] = await once(elevate, 'exit');
      if (code === 0) quit();
      return code === 0;
    },
  };
}
