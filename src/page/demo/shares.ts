/** What the demo's own computer shares: nobody sees it, but all of it can be tried. */
import type { Push } from '../../shared/bridge/entry.ts';
import type { ShareConfigView, ShareRequest, share } from '../../shared/bridge/shares.ts';
import type { Answers } from './answers.ts';
import { MISSING_FOLDER, sampleConfig, sampleLog, VISITOR } from './shares-sample.ts';

const MOST_FOLDERS = 10;
const LONGEST_LABEL = 200;
const VISIT_MS = 2500;
const LOG_PAGE = 200;
const MOST_LOGGED = 1000;

export const newId = () =>
  Math.floor(Math.random() * 2 ** 32)
    .toString(16)
    .padStart(8, '0');
export const refused = <Code extends string>(error: Code, retryMs?: number) => ({
  ok: false as const,
  error,
  ...(retryMs && { retryMs }),
});

export function shareAnswers({ onRequest }: Push<typeof share>): Answers<typeof share> {
  const opened = Date.now();
  const config = sampleConfig(opened);
  let log = sampleLog(opened);
  let pending: (ShareRequest & { ts: number })[] = [];
  let hasVisited = false;

  function change(part: Partial<ShareConfigView>) {
    Object.assign(config, part, { revision: config.revision + 1 });
    return { ok: true as const, config };
  }
  function visit() {
    pending.push({ ...VISITOR, ts: Date.now() });
    onRequest(VISITOR);
  }

  return {
    get: () => config,
    setEnabled(enabled) {
      if (enabled && !hasVisited && !pending.length) {
        hasVisited = true;
        setTimeout(visit, VISIT_MS);
      }
      return change({ enabled });
    },
    addFolder({ kind, label }) {
      const n = config.shares.length + 1;
      if (n > MOST_FOLDERS) return refused('limit');
      const isTemplates = kind === 'templates';
      const added = {
        id: `s_${newId()}`,
        label: label || (isTemplates ? 'Mẫu văn bản' : `Thư mục chia sẻ ${n}`),
        path: `D:\\Chia se\\Thu muc ${n}`,
        enabled: true,
        kind: isTemplates ? ('templates' as const) : ('folder' as const),
      };
      return { ...change({ shares: [...config.shares, added] }), share: added };
    },
    removeFolder: id => change({ shares: config.shares.filter(folder => folder.id !== id) }),
    setFolder(id, { enabled, label }) {
      const folder = config.shares.find(folder => folder.id === id);
      if (!folder) return refused('notFound');
      if (enabled !== undefined) folder.enabled = enabled;
      if (label !== undefined) folder.label = label.slice(0, LONGEST_LABEL);
      return change({});
    },
    setAcl(acl) {
      if (!['known', 'devices', 'groups'].includes(acl.mode)) return refused('invalid');
      return change({ acl });
    },
    setApprove: approve => change({ approve }),
    decide(deviceId, decision) {
      const request = pending.find(request => request.deviceId === deviceId);
      pending = pending.filter(other => other !== request);
      const known = config.approvals.find(approval => approval.deviceId === deviceId);
      if (decision === 'reset') {
        if (!known) return refused('notFound');
        return change({ approvals: config.approvals.filter(approval => approval !== known) });
      }
      const decided = {
        deviceId,
        state: decision === 'allow' ? ('allow' as const) : ('deny' as const),
        ts: Date.now(),
        name: known?.name ?? request?.name ?? `Máy ${deviceId}`,
        fpShort: known?.fpShort ?? request?.fpShort ?? '',
        stale: false,
      };
      return change({
        approvals: known
          ? config.approvals.map(approval => (approval === known ? decided : approval))
          : [...config.approvals, decided],
      });
    },
    setLimits({ mbps }) {
      if (!(mbps >= 0.1 && mbps <= 1000)) return refused('invalid');
      return change({ limits: { mbps } });
    },
    readLog({ before = Infinity, limit = LOG_PAGE, op: wanted } = {}) {
      return log
        .filter(({ ts, op }) => ts < before && (!wanted || op === wanted))
        .slice(0, Math.min(MOST_LOGGED, Math.max(1, limit)));
    },
    clearLog() {
      log = [];
      return true;
    },
    stats() {
      const files = config.shares.map(({ id }, i) => [
        id,
        id === MISSING_FOLDER ? null : { count: 128 + 40 * i, truncated: false },
      ]);
      const midnight = new Date().setHours(0, 0, 0, 0);
      const today = log.filter(
        ({ ts, dir, deviceId, result }) => ts >= midnight && dir === 'served' && deviceId && result === 'ok',
      );
      return {
        files: Object.fromEntries(files),
        today: {
          devices: new Set(today.map(({ deviceId }) => deviceId)).size,
          downloads: today.filter(({ op }) => op === 'GET').length,
        },
        active: 0,
        gets: 0,
      };
    },
    getPending: () => pending,
    revoke: () => ({ ok: true, closed: 0 }),
  };
}
