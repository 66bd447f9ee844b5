import type { Handlers } from '../../../shared/bridge/entry.ts';
import {
  MAX_LABEL,
  type ShareConfigView,
  type ShareStats,
  type share,
} from '../../../shared/bridge/shares.ts';
import { fields } from '../../../shared/fields.ts';
import { fpShort } from '../../../shared/people.ts';
import { realFolder } from '../../disk/far-folder.ts';
import type { Names } from '../../messages/names.ts';
import type { Platform } from '../../platform/types.ts';
import type { Store } from '../../store/store.ts';
import type { ShareLog } from '../log.ts';
import { isDeviceId, isShareId, isShareOp } from '../protocol.ts';
import { readAccess, readMbps } from './config.ts';
import type { ShareConfigStore } from './config-store.ts';
import { countFiles } from './count-files.ts';
import type { ShareServer } from './server.ts';

const COUNT_HOLDS_MS = 60_000;

/** What the user decides on the folders that colleagues may look at. A refused change stores nothing. */
export function shareOperations(deps: {
  config: ShareConfigStore;
  server: Pick<ShareServer, 'getPending' | 'decided' | 'disconnect' | 'stats'>;
  log: Pick<ShareLog, 'read' | 'clear'>;
  store: Pick<Store, 'getFingerprint' | 'getPeer' | 'getGroup'>;
  names: Pick<Names, 'peerName'>;
  chatFiles: () => Promise<string[]>;
  platform: Pick<Platform, 'pickFolder'>;
}): Handlers<typeof share> {
  const { config, server, log, store } = deps;

  function view(): ShareConfigView {
    const { enabled, approve, revision, limits, acl, shares, approvals } = config.get();
    return {
      enabled,
      approve,
      revision,
      limits,
      acl,
      shares,
      approvals: [...approvals].map(([deviceId, { state, ts, fp }]) => ({
        deviceId,
        state,
        ts,
        name: deps.names.peerName(deviceId),
        fpShort: fpShort(store.getFingerprint(deviceId)),
        stale: state === 'allow' && fp !== store.getFingerprint(deviceId),
      })),
    };
  }
  const changed = () => ({ ok: true as const, config: view() });
  const refused = (error: string) => ({ ok: false as const, error });
  function set(changes: Parameters<ShareConfigStore['set']>[0]) {
    config.set(changes);
    return changed();
  }
  const changedOr = (isDone: boolean, error: string) => (isDone ? changed() : refused(error));

  const isKnown = (deviceId: string) => !!(store.getFingerprint(deviceId) ?? store.getPeer(deviceId));

  const counts = new Map<string, { revision: number; until: number; files: ShareStats['files'][string] }>();
  async function count(id: string, path: string): Promise<ShareStats['files'][string]> {
    const { revision } = config.get();
    const known = counts.get(id);
    if (known?.revision === revision && known.until > performance.now()) return known.files;
    const real = await realFolder(path);
    if (real === null) return null;
    const files = await countFiles(real, await deps.chatFiles());
    if (!files) return null;
    counts.set(id, { revision, until: performance.now() + COUNT_HOLDS_MS, files });
    return files;
  }

  return {
    get: view,

    setEnabled: on => (typeof on === 'boolean' ? set({ enabled: on }) : refused('invalid')),

    async addFolder(options) {
      const { kind, label } = fields(options);
      const picked = await deps.platform.pickFolder();
      if (picked === null) return refused('cancelled');
      const isShort = typeof label === 'string' && label.length <= MAX_LABEL;
      const added = await config.addFolder(picked, { kind, label: isShort ? label : undefined });
      return added.ok ? { ...changed(), share: added.share } : added;
    },

    removeFolder: id => (isShareId(id) ? changedOr(config.removeFolder(id), 'notFound') : refused('invalid')),

    setFolder(id, patch) {
      const { enabled, label } = fields(patch);
      const isSound = label === undefined || (typeof label === 'string' && label.length <= MAX_LABEL);
      if (!isShareId(id) || !isSound || typeof patch !== 'object') return refused('invalid');
      config.setFolder(id, { enabled, label });
      return changed();
    },

    setAcl(access) {
      const acl = readAccess(access);
      if (!acl) return refused('invalid');
      const devices = acl.devices.filter(isKnown);
      const groups = acl.groups.filter(id => store.getGroup(id));
      return set({ acl: { mode: acl.mode, devices, groups } });
    },

    setApprove: on => (typeof on === 'boolean' ? set({ approve: on }) : refused('invalid')),

    decide(deviceId, decision, code) {
      if (!isDeviceId(deviceId)) return refused('invalid');
      if (decision !== 'allow' && decision !== 'deny' && decision !== 'reset') return refused('invalid');
      const fp = store.getFingerprint(deviceId);
      if (decision === 'allow' && fp && code !== fpShort(fp)) return refused('keyChanged');
      const isDone = config.decide(deviceId, decision, fp);
      if (isDone) server.decided(deviceId);
      return changedOr(isDone, decision === 'allow' ? 'untrusted' : 'notFound');
    },

    setLimits(limits) {
      const mbps = readMbps(limits);
      return mbps === null ? refused('invalid') : set({ limits: { mbps } });
    },

    readLog(options) {
      const { before, limit, op } = fields(options);
      return log.read({
        before: Number.isFinite(before) && (before as number) > 0 ? (before as number) : undefined,
        limit: Number.isInteger(limit) ? (limit as number) : undefined,
        op: isShareOp(op) ? op : undefined,
      });
    },
    async clearLog() {
      await log.clear();
      return true;
    },

    async stats() {
      const files: ShareStats['files'] = {};
      for (const { id, path } of config.get().shares) files[id] = await count(id, path);
      const { active, gets } = server.stats();
      return { files, today: await today(log), active, gets };
    },

    getPending: server.getPending,

    /** The user wants them gone now, allowed or not. */
    revoke(deviceId) {
      if (deviceId === undefined || deviceId === null) return { ok: true, closed: server.disconnect() };
      return isDeviceId(deviceId) ? { ok: true, closed: server.disconnect(deviceId) } : refused('invalid');
    },
  };
}

/** Who was served since midnight, as far as the newest entries tell. */
async function today(log: Pick<ShareLog, 'read'>): Promise<ShareStats['today']> {
  const midnight = new Date().setHours(0, 0, 0, 0);
  const served = (await log.read({ limit: Infinity })).filter(
    ({ ts, dir, deviceId, result }) => ts >= midnight && dir === 'served' && deviceId && result === 'ok',
  );
  return {
    devices: new Set(served.map(({ deviceId }) => deviceId)).size,
    downloads: served.filter(({ op }) => op === 'GET').length,
  };
}
