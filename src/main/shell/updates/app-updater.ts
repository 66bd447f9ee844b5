import type { ToPage } from '../../../shared/bridge/index.ts';
import type { UpdateState } from '../../../shared/bridge/shell.ts';
import type { Platform } from '../../platform/types.ts';
import { cmpVer } from './updater.ts';

/** Downloads a new version only when the user asks, and installs it only when the user restarts. */
export function createAppUpdater(deps: {
  platform: Pick<Platform, 'selfUpdate' | 'version'>;
  toPage: Pick<ToPage, 'onUpdateProgress'>;
}) {
  const { selfUpdate: service, version: current } = deps.platform;
  let state: UpdateState = { status: service ? 'idle' : 'unsupported' };
  /** Windows asks for a password, maybe behind the window, and the user presses again. */
  let installing: Promise<boolean> | undefined;
  function become(next: UpdateState): UpdateState {
    state = next;
    deps.toPage.onUpdateProgress(state);
    return state;
  }

  return {
    state: () => state,
    async download(): Promise<UpdateState> {
      if (!service) return become(state);
      if (state.status === 'checking' || state.status === 'downloading' || state.status === 'ready')
        return state;
      try {
        become({ status: 'checking' });
        const version = await service.check();
        if (!version || cmpVer(version, current) <= 0) return become({ status: 'idle' });
        become({ status: 'downloading', version, percent: 0 });
        await service.download(percent =>
          become({ status: 'downloading', version, percent: Math.round(percent) }),
        );
        return become({ status: 'ready', version });
      } catch (error) {
        return become({ status: 'error', error: (error as Error).message });
      }
    },
    /** False when nothing is installed, and the program goes on as it is. */
    async install(): Promise<boolean> {
      if (!service || state.status !== 'ready') return false;
      installing ??= service.install().finally(() => {
        installing = undefined;
      });
      return installing;
    },
  };
}
export type AppUpdater = ReturnType<typeof createAppUpdater>;
