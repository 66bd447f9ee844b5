import type { TLSSocket } from 'node:tls';
import type { ShareLogEntry, ShareRequest } from '../../../shared/bridge/shares.ts';
import { type Fields, fields } from '../../../shared/fields.ts';
import { keptAt } from '../../../shared/maps.ts';
import { fpShort } from '../../../shared/people.ts';
import { MIB } from '../../../shared/units.ts';
import { sourceOf } from '../../lan/connection/addresses.ts';
import { fpOf } from '../../lan/connection/fingerprint.ts';
import { encode } from '../../lan/connection/frames.ts';
import { PROTO_V } from '../../lan/protocol.ts';
import type { ShareLog } from '../log.ts';
import { isCount, isDeviceId, isShareCode, isShareOp, type ShareCode, type ShareRes } from '../protocol.ts';
import { Refusal, refusalOf } from '../refusal.ts';
import { createAdmission } from './admission.ts';
import { createAnswers } from './answers.ts';
import { type AccessFacts, aclAllows, approvalState, type ShareConfig } from './config.ts';
import {
  createBuckets,
  createTransferSlots,
  DEFAULT_SHARE_LIMITS,
  remember,
  type ShareLimits,
  tick,
} from './limits.ts';
import type { Visit } from './visit.ts';
import { createWaitingList } from './waiting-list.ts';

const CROWDED_RETRY_MS = 1_000;
const NO_SLOT_RETRY_MS = 2_000;
/** For the few bytes of a refusal. */
const REFUSED_MS = 2_000;
/** Addresses whose ban was told; each is told once. */
const MAX_TOLD = 1_024;

interface ShareServerDeps {
  /** Read anew for every decision, so that a change counts at once. */
  config: () => Readonly<ShareConfig>;
  isForbidden: (real: string) => boolean;
  /** Where files of chats lie, by real paths. They are shared only with such a folder itself, or one in it. */
  chatFiles: () => Promise<string[]>;
  /** The certificates that the chat channel remembers; nothing is ever learnt here. */
  getFingerprint: (deviceId: string) => string | undefined;
  isShutOut: (deviceId: string) => boolean;
  warnKeyChanged: (deviceId: string) => void;
  access: AccessFacts;
  /** Empty for one without a name. */
  peerName: (deviceId: string) => string;
  onApprovalRequest: (request: ShareRequest) => void;
  onActivity: (entry: ShareLogEntry) => void;
  log: Pick<ShareLog, 'add'>;
  limits?: Partial<ShareLimits>;
}

/** Lets colleagues look at the shared folders: who they are, whether they may, and how much at a time. */
export function createShareServer(deps: ShareServerDeps) {
  const limits = { ...DEFAULT_SHARE_LIMITS, ...deps.limits };
  const visits = new Map<string, Set<Visit>>();
  const buckets = createBuckets(limits);
  const slots = createTransferSlots({ each: limits.getPerDevice, total: limits.getTotal });
  const waiting = createWaitingList(limits, deps.onApprovalRequest);
  const answers = createAnswers({ ...deps, limits, mayStay });
  /** Until when devices stay disconnected, allowed or not; the empty id stands for those that aren't named. */
  const sentOut = new Map<string, number>();
  const banned = new Set<string>();
  const admission = createAdmission(limits, ip => {
    if (banned.has(ip)) return;
    if (banned.size >= MAX_TOLD) banned.clear();
    banned.add(ip);
    console.warn('[share] chặn tạm 1 IP do sai xác thực liên tục');
    note({ deviceId: null, ip, op: 'AUTH', result: 'banned' });
  });

  function note(entry: Omit<ShareLogEntry, 'ts' | 'dir'>): void {
    const served: ShareLogEntry = { ts: Date.now(), dir: 'served', ...entry };
    deps.log.add(served);
    if (entry.deviceId !== null) deps.onActivity(served);
  }
  const noteVisit = ({ deviceId, name, op, share, path, bytes }: Visit, result: string) =>
    note({ deviceId, name, op, result, share, path, bytes });

  const isProven = (deviceId: string, fp: string) =>
    deps.getFingerprint(deviceId) === fp && !deps.isShutOut(deviceId);

  function permissionOf({ deviceId, fp }: Pick<Visit, 'deviceId' | 'fp'>): 'ok' | 'denied' | 'pending' {
    const config = deps.config();
    if ((sentOut.get(deviceId) ?? sentOut.get('') ?? 0) > tick()) return 'denied';
    if (!config.enabled || !aclAllows(config, deviceId, deps.access)) return 'denied';
    const decision = approvalState(config, deviceId, fp);
    if (decision === 'deny') return 'denied';
    return config.approve && decision !== 'allow' ? 'pending' : 'ok';
  }

  function mayStay(visit: Visit): boolean {
    const { deviceId, fp, share } = visit;
    const isPublished = !share || deps.config().shares.some(({ id, enabled }) => id === share && enabled);
    return isPublished && isProven(deviceId, fp) && permissionOf(visit) === 'ok';
  }

  /** The device that asks, if its certificate is the one that the chat remembers for it. */
  function deviceOf(socket: TLSSocket, { from }: Fields): Pick<Visit, 'deviceId' | 'fp'> | undefined {
    const fp = fpOf(socket);
    if (!fp || !isDeviceId(from)) return;
    if (isProven(from, fp)) return { deviceId: from, fp };
    // A warning cuts a colleague off. In a crowd guesses aren't counted, so they mustn't raise any.
    const known = deps.getFingerprint(from);
    if (known && known !== fp && !admission.isExtra(socket)) deps.warnKeyChanged(from);
  }

  function begin(request: Omit<Visit, 'gone'>): Visit {
    const { socket, deviceId } = request;
    const end = new AbortController();
    const visit = { ...request, gone: end.signal };
    const ofDevice = keptAt(visits, deviceId, () => new Set()).add(visit);
    socket.once('close', () => {
      end.abort();
      ofDevice.delete(visit);
      if (!ofDevice.size && visits.get(deviceId) === ofDevice) visits.delete(deviceId);
    });
    return visit;
  }

  /** Lets a request in, or throws why not. */
  function enter(socket: TLSSocket, request: Fields): Visit {
    const { op, v } = request;
    const device = deviceOf(socket, request);
    const isExtra = admission.isExtra(socket);
    // In a crowd only colleagues get through: a few silent connections must not keep them out.
    if (device || isExtra) admission.release(socket);
    if (!device) {
      if (isExtra) throw new Refusal('busy', CROWDED_RETRY_MS);
      note({ deviceId: null, ip: sourceOf(socket), op: isShareOp(op) ? op : '?', result: 'denied' });
      admission.failed(socket);
      throw new Refusal('denied');
    }
    if (!isShareOp(op) || v !== PROTO_V) throw new Refusal('badReq');
    const visit = begin({ ...device, socket, op, name: deps.peerName(device.deviceId) });
    checkPermission(visit);
    return visit;
  }

  async function serve(visit: Visit, request: Fields): Promise<void> {
    const { socket, op } = visit;
    const leave = op === 'GET' && !isShort(request) ? slots.take(visit.deviceId) : () => {};
    if (!leave) throw new Refusal('busy', NO_SLOT_RETRY_MS);
    try {
      const answer = await answers[op](visit, request);
      if (answer && socket.destroyed) return;
      noteVisit(visit, 'ok');
      if (answer) reply(socket, { ok: true, ...answer });
      endWithin(socket, limits.idleMs);
    } catch (error) {
      if (visit.bytes !== undefined) {
        socket.destroy(); // the other side sees that bytes are missing
        return noteVisit(visit, 'aborted');
      }
      const refusal = refusalOf(error);
      const code = codeOf(refusal);
      if (visit.root && code !== 'busy' && code !== 'badReq') noteVisit(visit, code);
      throw refusal;
    } finally {
      leave();
    }
  }

  function checkPermission(visit: Visit): void {
    const { socket, deviceId, name, fp, op } = visit;
    const permission = permissionOf(visit);
    // A computer can make up any number of devices, so those that may not look are counted by their address.
    const bucket =
      permission === 'ok' ? `${deviceId} ${op === 'GET' ? 'downloads' : 'looks'}` : sourceOf(socket);
    const wait = buckets.take(bucket);
    if (wait) throw new Refusal('busy', wait);
    if (permission === 'ok') {
      waiting.remove(deviceId);
      return;
    }
    if (permission === 'pending') waiting.add({ deviceId, name, fpShort: fpShort(fp) }, sourceOf(socket));
    noteVisit(visit, permission);
    throw new Refusal(permission);
  }

  function close(deviceId: string | undefined, isDue: (visit: Visit) => boolean): number {
    const looked = deviceId === undefined ? [...visits.values()] : [visits.get(deviceId) ?? []];
    const due = looked.flatMap(ofDevice => [...ofDevice]).filter(isDue);
    for (const { socket } of due) socket.destroy();
    return due.length;
  }

  return {
    admit: admission.admit,
    headerMs: (socket: TLSSocket) => (admission.isExtra(socket) ? limits.overflowHeaderMs : limits.headerMs),
    preAuthDone: (socket: TLSSocket): void => admission.release(socket),
    handle(socket: TLSSocket, request: Fields): boolean {
      socket.resume(); // only a socket that reads notices the other end's close
      try {
        const visit = enter(socket, request);
        serve(visit, request).catch(error => refuse(socket, error));
        return true;
      } catch (error) {
        refuse(socket, error);
        return false;
      }
    },

    /** Ends the connections that aren't allowed any more, of one device or of all. Answers how many. */
    revoke: (deviceId?: string) => close(deviceId, visit => !mayStay(visit)),
    /** Ends all of them. Who is still allowed may come back in a minute. */
    disconnect(deviceId?: string): number {
      if (deviceId === undefined) sentOut.clear();
      remember(sentOut, deviceId ?? '', tick() + limits.sentOutMs);
      return close(deviceId, () => true);
    },
    /** Whatever the user wanted of the device before doesn't count any more. */
    decided(deviceId: string): void {
      remember(sentOut, deviceId, 0);
      waiting.forget(deviceId);
    },
    stop: () => void close(undefined, () => true),

    /** Devices on which the user hasn't decided yet. */
    getPending: () =>
      waiting
        .list()
        .filter(
          ({ deviceId }) => approvalState(deps.config(), deviceId, deps.getFingerprint(deviceId)) === 'none',
        ),
    stats: () => {
      const active = [...visits.values()].reduce((sum, ofDevice) => sum + ofDevice.size, 0);
      return { ...admission.counts(), gets: slots.total, active };
    },
  };
}
export type ShareServer = ReturnType<typeof createShareServer>;

/** A short text is sent at once, and doesn't wait for others' large files. */
function isShort({ offset, expect }: Fields): boolean {
  const { size } = fields(expect);
  return isCount(size) && isCount(offset) && size - offset <= MIB;
}

function reply(socket: TLSSocket, answer: ShareRes): void {
  if (!socket.destroyed) socket.end(encode(answer));
}

function refuse(socket: TLSSocket, error: unknown): void {
  const refusal = refusalOf(error);
  reply(socket, { ok: false, code: codeOf(refusal), retryMs: refusal.retryMs });
  endWithin(socket, REFUSED_MS);
}

/** Whatever the other side does, its connection ends soon after the answer. */
function endWithin(socket: TLSSocket, ms: number): void {
  if (socket.closed) return;
  const timer = setTimeout(() => socket.destroy(), ms);
  socket.once('close', () => clearTimeout(timer));
}

/** The other side learns no other reason than those of the protocol. */
const codeOf = ({ code }: Refusal): ShareCode => (isShareCode(code) ? code : 'denied');
