import { randomBytes } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { SharedFolder } from '../../../shared/bridge/shares.ts';
import { codeOf } from '../../disk/errors.ts';
import { askFar, realFolder } from '../../disk/far-folder.ts';
import { createKeptFile } from '../../disk/kept-file.ts';
import type { SaveWatch } from '../../disk/saved-file.ts';
import { forbiddenRoot, isInside, norm } from '../../library/paths.ts';
import { cleanLabel } from '../names.ts';
import { isDeviceId, MAX_SHARES } from '../protocol.ts';
import {
  defaultShareConfig,
  MAX_APPROVALS,
  readKind,
  type ShareConfig,
  sanitizeShareConfig,
} from './config.ts';

const READ_AGAIN_MS = 5_000;

type Added =
  { ok: true; share: SharedFolder } | { ok: false; error: 'invalid' | 'denied' | 'exists' | 'limit' };

/** Keeps `share.json`. Every change is in force at once, on open connections too. */
export function createShareConfig(deps: {
  dataDir: string;
  home: string;
  /** Neither these folders nor any inside or above them may be shared. */
  extraForbidden?: string[];
  watch?: SaveWatch;
  onChange?: (config: ShareConfig) => void;
}) {
  const config = defaultShareConfig();
  const content = () => ({ ...config, approvals: Object.fromEntries(config.approvals) });
  const file = createKeptFile(join(deps.dataDir, 'share.json'), content, deps.watch);
  let isRead = false;
  /** To be called before each change, since its save replaces what the file holds. Throws while that can't be read. */
  function load(): void {
    if (isRead) return;
    Object.assign(config, sanitizeShareConfig(file.read()));
    isRead = true;
  }
  /** Until the file can be read nobody is let in. */
  function loadSoon(): void {
    try {
      load();
    } catch (error) {
      console.error('[share] không đọc được cấu hình:', codeOf(error));
      setTimeout(loadSoon, READ_AGAIN_MS).unref();
    }
  }
  loadSoon();

  function commit(): void {
    config.revision++;
    file.save();
    deps.onChange?.(config);
  }

  const home = realSync(deps.home);
  const guarded = [deps.dataDir, ...(deps.extraForbidden ?? [])].map(realSync);
  /** System folders, whole drives, the user's whole home, and whatever holds this program or its private key. */
  const isForbidden = (real: string): boolean =>
    !isAbsolute(real) ||
    forbiddenRoot(real) ||
    isInside(real, home) ||
    guarded.some(folder => isInside(folder, real) || isInside(real, folder));

  return {
    /** As it is now, to be read anew for each use and never changed. */
    get: (): Readonly<ShareConfig> => config,
    isForbidden,

    set(changes: Partial<Pick<ShareConfig, 'enabled' | 'acl' | 'approve' | 'limits'>>): void {
      load();
      if (isDeepStrictEqual({ ...config, ...changes }, config)) return;
      Object.assign(config, changes);
      commit();
    },

    /** Takes what the user has picked in the system's own dialog, never a path of the page. */
    async addFolder(picked: string, options: { kind?: unknown; label?: unknown } = {}): Promise<Added> {
      load();
      const real = await pickedFolder(picked);
      if (!real) return { ok: false, error: 'invalid' };
      if (isForbidden(real)) return { ok: false, error: 'denied' };
      const { shares } = config;
      if (shares.some(share => norm(share.path) === norm(real))) return { ok: false, error: 'exists' };
      if (shares.length >= MAX_SHARES) return { ok: false, error: 'limit' };
      const share: SharedFolder = {
        id: freeId(shares),
        label: cleanLabel(options.label, basename(real)),
        path: real,
        enabled: true,
        kind: readKind(options.kind),
      };
      shares.push(share);
      commit();
      return { ok: true, share: { ...share } };
    },

    removeFolder(id: string): boolean {
      load();
      const index = config.shares.findIndex(share => share.id === id);
      if (index < 0) return false;
      config.shares.splice(index, 1);
      commit();
      return true;
    },

    /** A blank label brings back the folder's own name. */
    setFolder(id: string, patch: { enabled?: unknown; label?: unknown }): boolean {
      load();
      const share = config.shares.find(each => each.id === id);
      if (!share) return false;
      const enabled = typeof patch.enabled === 'boolean' ? patch.enabled : share.enabled;
      const label =
        typeof patch.label === 'string' ? cleanLabel(patch.label, basename(share.path)) : share.label;
      if (enabled === share.enabled && label === share.label) return false;
      Object.assign(share, { enabled, label });
      commit();
      return true;
    },

    /** Takes the device's certificate as it is remembered now; without one nobody can be let in. */
    decide(deviceId: string, decision: unknown, fp = ''): boolean {
      load();
      const { approvals } = config;
      if (!isDeviceId(deviceId)) return false;
      if (decision === 'reset') {
        if (!approvals.delete(deviceId)) return false;
      } else if (decision === 'deny' || (decision === 'allow' && fp)) {
        approvals.set(deviceId, { state: decision, ts: Date.now(), fp });
        if (approvals.size > MAX_APPROVALS) approvals.delete(approvals.keys().next().value!);
      } else return false;
      commit();
      return true;
    },
  };
}
export type ShareConfigStore = ReturnType<typeof createShareConfig>;

function freeId(shares: SharedFolder[]): string {
  const id = `s_${randomBytes(4).toString('hex')}`;
  return shares.some(share => share.id === id) ? freeId(shares) : id;
}

/** Null for one that is gone since it was picked, or on a drive that doesn't answer. */
async function pickedFolder(picked: string): Promise<string | null> {
  const real = await realFolder(picked);
  if (!real) return null;
  const stats = await askFar(real, () => stat(real)).catch(() => null);
  return stats?.isDirectory() ? real : null;
}

/** A path that leads nowhere yet stays as it is. */
function realSync(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}
