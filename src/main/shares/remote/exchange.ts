import { once } from 'node:events';
import { isIP } from 'node:net';
import { addAbortSignal } from 'node:stream';
import type { TLSSocket } from 'node:tls';
import { type Fields, fields, parsedJson } from '../../../shared/fields.ts';
import type { PeerInfo } from '../../../shared/people.ts';
import { fpOf } from '../../lan/connection/fingerprint.ts';
import { encode } from '../../lan/connection/frames.ts';
import { createCaller } from '../../lan/connection/secure.ts';
import { CAP_SHARE, PROTO_V, SHARE_REQ_MAX } from '../../lan/protocol.ts';
import { isCount, isShareCode, SHARE_RES_MAX, type ShareCode, type ShareReq } from '../protocol.ts';
import { Refusal, refusalOf } from '../refusal.ts';

/** How long to leave a colleague's computer alone, whatever it asks for. */
const MAX_PAUSE_MS = 60_000;
const MAX_RETRY_MS = 600_000;
const MAX_PAUSES = 2_000;

export interface ExchangeDeps {
  /** This device's key and certificate, by which the other side knows who asks. */
  tls: { key: string; cert: string };
  selfId: () => string;
  getPeer: (deviceId: string) => PeerInfo | undefined;
  /** What the chat channel remembers; nothing is ever learnt here. */
  getFingerprint: (deviceId: string) => string | undefined;
  isShutOut?: (deviceId: string) => boolean;
  /** Whether the certificate is another colleague's, who has the device's address now. */
  isAnother?: (deviceId: string, fingerprint: string) => boolean;
  /** The device showed another certificate than the remembered one. */
  onKeyMismatch?: (deviceId: string) => void;
}
interface ExchangeLimits {
  /** Until the handshake is done. */
  connectMs: number;
  /** From then on for the whole answer. The other side may have to read a large file for it before the first byte. */
  headerMs: number;
  /** Without a byte of a file's content. */
  idleMs: number;
  deniedCooldownMs: number;
}

export type Question = ShareReq extends infer R ? (R extends unknown ? Omit<R, 'v' | 'from'> : never) : never;

/** Asks colleagues' computers: one question on one connection. Whatever goes wrong is thrown as `Refusal`. */
export function createExchange(deps: ExchangeDeps, limits: ExchangeLimits) {
  const callAt = createCaller(deps.tls);
  const pauses = createPauses();

  /** Where to ask a colleague; only those who were met in the chat can be asked. */
  function target(peerId: string): { host: string; port: number; fingerprint: string } {
    const { online, ip: host = '', caps = 0, filePort: port = 0 } = deps.getPeer(peerId) ?? {};
    if (!online || !isIP(host)) throw new Refusal('offline');
    if (!(caps & CAP_SHARE) || !Number.isInteger(port) || port < 1 || port > 65_535)
      throw new Refusal('unsupported');
    const fingerprint = deps.getFingerprint(peerId);
    if (!fingerprint) throw new Refusal('untrusted');
    if (deps.isShutOut?.(peerId)) throw new Refusal('keyChanged');
    return { host, port, fingerprint };
  }

  /** Answers a connection on which the device has proved who it is. Not a byte is written before. */
  async function call(peerId: string, signal?: AbortSignal): Promise<TLSSocket> {
    const { fingerprint, ...address } = target(peerId);
    signal?.throwIfAborted();
    const connection = callAt(address);
    connection.on('error', () => {}); // Whoever waits for the connection or reads from it gets the error.
    if (signal) addAbortSignal(signal, connection);
    connection.setTimeout(limits.connectMs, () => connection.destroy(new Refusal('timeout')));
    await once(connection, 'secureConnect');
    connection.setTimeout(0);
    const shown = fpOf(connection);
    if (shown === fingerprint) return connection;
    connection.destroy();
    if (deps.isAnother?.(peerId, shown)) throw new Refusal('offline');
    deps.onKeyMismatch?.(peerId);
    throw new Refusal('keyChanged');
  }

  /** The answer to `GET` comes while its connection is still open, from which the file is to be read. */
  async function ask(
    peerId: string,
    question: Question,
    signal?: AbortSignal,
  ): Promise<{ header: Fields; connection: TLSSocket }> {
    const kind = question.op === 'GET' ? 'get' : 'meta';
    pauses.check(peerId, kind);
    const request = encode({ v: PROTO_V, from: deps.selfId(), ...question });
    if (request.length - 4 > SHARE_REQ_MAX) throw new Refusal('invalid');
    let connection: TLSSocket | undefined;
    let deadline: NodeJS.Timeout | undefined;
    try {
      connection = await call(peerId, signal);
      deadline = setTimeout(() => connection!.destroy(new Refusal('timeout')), limits.headerMs);
      connection.write(request);
      const header = await readHeader(connection);
      if (question.op === 'GET') connection.setTimeout(limits.idleMs);
      else for await (const _ of connection) throw new Refusal('protocol');
      return { header, connection };
    } catch (error) {
      connection?.destroy();
      const refusal = networkFault(error, signal);
      const { code, retryMs = 1_000 } = refusal;
      if (code === 'denied') pauses.add(peerId, 'all', code, limits.deniedCooldownMs);
      if (code === 'busy') pauses.add(peerId, kind, code, retryMs);
      throw refusal;
    } finally {
      clearTimeout(deadline);
    }
  }

  return { target, ask };
}
export type Exchange = ReturnType<typeof createExchange>;

/** What an error of a connection means; the one that ended it on purpose comes first. */
export function networkFault(error: unknown, signal?: AbortSignal): Refusal {
  if (signal?.aborted) return refusalOf(signal.reason);
  return error instanceof Refusal ? error : new Refusal('network');
}

/** Leaves what follows the answer on the connection. */
async function readHeader(connection: TLSSocket): Promise<Fields> {
  const chunks: Buffer[] = [];
  let size = 0;
  let end = 4;
  for await (const chunk of connection.iterator({ destroyOnReturn: false })) {
    chunks.push(chunk);
    size += chunk.length;
    if (size < end) continue; // joined only when complete: somebody may send a million single bytes
    const held = Buffer.concat(chunks);
    end = 4 + held.readUInt32BE();
    if (end - 4 > SHARE_RES_MAX) throw new Refusal('protocol');
    if (size < end) continue;
    if (size > end) connection.unshift(held.subarray(end));
    return parseHeader(held.toString('utf8', 4, end));
  }
  throw new Refusal('network');
}

function parseHeader(text: string): Fields {
  const header = fields(parsedJson(text));
  const { ok, code, retryMs } = header;
  if (ok === true) return header;
  if (ok !== false || !isShareCode(code)) throw new Refusal('protocol');
  throw new Refusal(code, isCount(retryMs) ? Math.min(retryMs, MAX_RETRY_MS) : undefined);
}

/** Who was told to wait answers at once until then, without asking again. */
function createPauses() {
  const pauses = new Map<string, { until: number; code: ShareCode }>();
  // Unlike the time of day this one is never set back.
  const now = () => performance.now();
  const keyOf = (peerId: string, kind: string) => `${peerId}|${kind}`;

  return {
    check(peerId: string, kind: 'get' | 'meta'): void {
      for (const key of [keyOf(peerId, 'all'), keyOf(peerId, kind)]) {
        const pause = pauses.get(key);
        if (!pause) continue;
        const left = pause.until - now();
        // Who waits as long as told may be back a moment early.
        if (left >= 1) throw new Refusal(pause.code, Math.ceil(left));
        pauses.delete(key);
      }
    },
    add(peerId: string, kind: 'get' | 'meta' | 'all', code: ShareCode, ms: number): void {
      if (ms <= 0) return;
      pauses.set(keyOf(peerId, kind), { until: now() + Math.min(ms, MAX_PAUSE_MS), code });
      if (pauses.size > MAX_PAUSES)
        for (const [key, { until }] of pauses) if (until <= now()) pauses.delete(key);
    },
  };
}
