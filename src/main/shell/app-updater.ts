import type { UpdateState } from '../../shared/bridge/shell.ts';
import type { SelfUpdate } from '../platform/types.ts';
import { cmpVer } from './updater.ts';

/** Downloads a new version only when the user asks, and installs it only when the user restarts. */
export function createAppUpdater(deps: {
  /** None in an unpackaged build. */
  service: SelfUpdate | null;
  version: string;
  publish: (state: UpdateState) => void;
}) {
  const { service } = deps;
  let state: UpdateState = { status: service ? 'idle' : 'unsupported' };
  function become(next: UpdateState): UpdateState {
    state = next;
    deps.publish(state);
    return state;
  }

  return {
    supported: !!service,
    state: () => state,
    async download(): Promise<UpdateState> {
      if (!service) return become(state);
      if (state.status === 'checking' || state.status === 'downloading' || state.status === 'ready')
        return state;
      try {
        become({ status: 'checking' });
        const version = await service.check();
        if (!version || cmpVer(version, deps.version) <= 0) return become({ status: 'idle' });
        become({ status: 'downloading', version, percent: 0 });
        await service.download(percent =>
          become({ status: 'downloading', version, percent: Math.round(percent) }),
        );
        return become({ status: 'ready', version });
      } catch (error) {
        return become({ status: 'error', error: (error as Error).message });
      }
    },
    install() {
      if (state.status === 'ready') service?.install();
    },
  };
}
export type AppUpdater = ReturnType<typeof createAppUpdater>;
