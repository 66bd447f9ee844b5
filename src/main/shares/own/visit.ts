import type { TLSSocket } from 'node:tls';
import type { ShareOp } from '../protocol.ts';

/** One request of a device that has proved who it is. */
export interface Visit {
  socket: TLSSocket;
  /** The connection is closed, and nobody waits for the answer. */
  gone: AbortSignal;
  deviceId: string;
  /** The certificate that it showed. */
  fp: string;
  name: string;
  op: ShareOp;
  /** The share that it asks for; its real path once that was found, and the path inside that was looked up. */
  share?: string;
  root?: string;
  path?: string;
  /** What was sent of a file, from its first byte on. */
  bytes?: number;
}
