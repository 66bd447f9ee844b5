/** What the user publishes and to whom: the record in `share.json`, and what it allows. */
import { basename, isAbsolute } from 'node:path';
import type { ShareAccess, SharedFolder } from '../../../shared/bridge/shares.ts';
import { fields, list } from '../../../shared/fields.ts';
import { cleanLabel } from '../names.ts';
import { DEVICE_ID_RE, isCount, isDeviceId, isShareId, MAX_SHARES } from '../protocol.ts';

const MAX_CHOSEN = 500;
export const MAX_APPROVALS = 2_000;
const GROUP_ID_RE = /^[A-Za-z0-9_:-]{1,80}$/;
const MBPS = { least: 0.1, most: 1_000, usual: 30 };

export interface ShareConfig {
  version: 1;
  enabled: boolean;
  /** Grows with every change. */
  revision: number;
  /** Each with the real path that its folder had when it was added. */
  shares: SharedFolder[];
  acl: ShareAccess;
  /** Whether a device that was never decided on has to wait for the user's consent. */
  approve: boolean;
  /** By device, in the order in which they were first decided on. */
  approvals: Map<string, Approval>;
  /** Megabytes a second, for all who download together. */
  limits: { mbps: number };
}
interface Approval {
  state: 'allow' | 'deny';
  ts: number;
  /** The certificate that the device had then; empty when it was never met. */
  fp: string;
}

export const defaultShareConfig = (): ShareConfig => sanitizeShareConfig({});

/** A sound record from whatever the file holds: what can't be right is left out, or takes the careful value. */
export function sanitizeShareConfig(json: unknown): ShareConfig {
  const { enabled, revision, shares, acl, approve, approvals, limits } = fields(json);
  return {
    version: 1,
    enabled: enabled === true,
    revision: isCount(revision) ? revision : 0,
    shares: readShares(shares),
    acl: readAccess(acl) ?? readAccess({ ...fields(acl), mode: 'known' })!,
    approve: approve !== false,
    approvals: readApprovals(approvals),
    limits: { mbps: readMbps(limits) ?? MBPS.usual },
  };
}

function readShares(value: unknown): SharedFolder[] {
  const shares = new Map<string, SharedFolder>();
  for (const item of list(value)) {
    const { id, path, label, enabled, kind } = fields(item);
    if (!isShareId(id) || shares.has(id)) continue;
    if (typeof path !== 'string' || !isAbsolute(path)) continue;
    shares.set(id, {
      id,
      path,
      label: cleanLabel(label, basename(path)),
      enabled: enabled !== false,
      kind: readKind(kind),
    });
  }
  return [...shares.values()].slice(0, MAX_SHARES);
}

function readApprovals(value: unknown): Map<string, Approval> {
  const approvals = new Map<string, Approval>();
  for (const [deviceId, approval] of Object.entries(fields(value)).slice(0, MAX_APPROVALS)) {
    const { state, ts, fp } = fields(approval);
    if (!isDeviceId(deviceId) || (state !== 'allow' && state !== 'deny')) continue;
    approvals.set(deviceId, {
      state,
      ts: Number.isFinite(ts) ? (ts as number) : 0,
      fp: typeof fp === 'string' ? fp : '',
    });
  }
  return approvals;
}

export const readKind = (kind: unknown): SharedFolder['kind'] =>
  kind === 'templates' ? 'templates' : 'folder';

/** Null for a mode that doesn't exist. */
export function readAccess(value: unknown): ShareAccess | null {
  const { mode, devices, groups } = fields(value);
  if (mode !== 'known' && mode !== 'devices' && mode !== 'groups') return null;
  return { mode, devices: readIds(devices, DEVICE_ID_RE), groups: readIds(groups, GROUP_ID_RE) };
}

/** Null unless it is a speed that can be set. */
export function readMbps(limits: unknown): number | null {
  const { mbps } = fields(limits);
  const speed = typeof mbps === 'string' || typeof mbps === 'number' ? Number(mbps) : Number.NaN;
  return speed >= MBPS.least && speed <= MBPS.most ? speed : null;
}

const readIds = (value: unknown, form: RegExp): string[] =>
  [...new Set(list(value).filter((id): id is string => typeof id === 'string' && form.test(id)))].slice(
    0,
    MAX_CHOSEN,
  );

export interface AccessFacts {
  /** Whether this computer remembers the device. */
  isKnownPeer: (deviceId: string) => boolean;
  /** Nothing for a group that the user isn't in. */
  groupMembers: (groupId: string) => string[] | null;
}

/** Whether a device that has proved who it is belongs to those whom the user has chosen. */
export function aclAllows({ acl }: ShareConfig, deviceId: string, facts: AccessFacts): boolean {
  if (acl.mode === 'known') return facts.isKnownPeer(deviceId);
  if (acl.mode === 'devices') return acl.devices.includes(deviceId);
  return acl.groups.some(groupId => facts.groupMembers(groupId)?.includes(deviceId));
}

/** What the user has decided on a device. Consent holds only for the certificate that it was given to. */
export function approvalState(
  { approvals }: ShareConfig,
  deviceId: string,
  fingerprint: string | undefined,
): Approval['state'] | 'none' {
  const { state, fp } = approvals.get(deviceId) ?? { state: 'none', fp: '' };
  return state === 'allow' && (!fp || fp !== fingerprint) ? 'none' : state;
}
