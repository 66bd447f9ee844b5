import type { Handlers } from '../../../shared/bridge/entry.ts';
import type { ToPage } from '../../../shared/bridge/index.ts';
import type { UpdateInfo, updates } from '../../../shared/bridge/shell.ts';
import type { Platform } from '../../platform/types.ts';
import { openWeb } from '../open-web.ts';
import type { AppUpdater } from './app-updater.ts';
import type { Updater } from './updater.ts';

/** Tells the page of a new version each time it looks, until the user updates or skips it. */
export async function runUpdateCheck(
  updater: Pick<Updater, 'check'>,
  toPage: Pick<ToPage, 'onUpdateAvailable'>,
  force: boolean,
): Promise<UpdateInfo | null> {
  const offer = await updater.check(force);
  if (offer) toPage.onUpdateAvailable(offer);
  return offer;
}

/** For a page that was loaded anew: the offer and the download are told only as they change. */
export function retellUpdate(deps: {
  updater: Pick<Updater, 'isEnabled' | 'evaluate'>;
  appUpdater: Pick<AppUpdater, 'state'>;
  toPage: Pick<ToPage, 'onUpdateAvailable' | 'onUpdateProgress'>;
}) {
  const offer = deps.updater.isEnabled() && deps.updater.evaluate();
  if (!offer) return;
  deps.toPage.onUpdateProgress(deps.appUpdater.state());
  deps.toPage.onUpdateAvailable(offer);
}

export function updateOperations(deps: {
  updater: Updater;
  appUpdater: AppUpdater;
  platform: Pick<Platform, 'openExternal'>;
  toPage: Pick<ToPage, 'onUpdateAvailable'>;
}): Handlers<typeof updates> {
  const { updater, appUpdater } = deps;
  const open = openWeb(deps.platform);
  return {
    checkUpdate: () => runUpdateCheck(updater, deps.toPage, true),
    openUpdate: open,
    async downloadUpdate(url) {
      const state = await appUpdater.download();
      // The banner of a mandatory update can't be closed, so an update service that has nothing new is no help.
      const missing = state.status === 'idle' && updater.evaluate()?.mandatory;
      if (state.status === 'unsupported' || state.status === 'error' || missing) open(url);
      return state;
    },
    installUpdate: appUpdater.install,
    getUpdateState: appUpdater.state,
    skipUpdate: version => updater.skip(String(version)),
    getUpdateEnabled: () => updater.isEnabled(),
    setUpdateEnabled(on) {
      updater.setEnabled(!!on);
      return updater.isEnabled();
    },
  };
}
