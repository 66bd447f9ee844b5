import { open } from 'node:fs/promises';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline } from 'node:stream';
import { connect, createServer, type Server, type TLSSocket } from 'node:tls';
import { FILE_PORT, SHARE_REQ_MAX } from '../../shared/protocol.ts';
import { fpOf } from './fingerprint.ts';

const HANDSHAKE_TIMEOUT_MS = 10_000;
const HEADER_TIMEOUT_MS = 5_000;
const CONNECT_TIMEOUT_MS = 6_000;
const IDLE_TIMEOUT_MS = 30_000;
const PROGRESS_EVERY_MS = 200;

/** The share server's half of this channel: it answers every request that carries an `op`. */
export interface OpHook {
  /** False closes the raw connection before its TLS handshake. */
  admit(connection: Socket): boolean;
  /** How long this connection may take to send its whole request. */
  headerMs(connection: TLSSocket): number;
  /** From here on the hook answers and closes the connection. */
  handle(connection: TLSSocket, request: Record<string, unknown>): void;
  /** The connection turned out to ask for a plain file. */
  preAuthDone(connection: TLSSocket): void;
}

export interface Download {
  ip: string;
  port: number;
  fileId: string;
  savePath: string;
  totalSize: number;
  /** Bytes of `savePath` to keep; what stands behind them is cut off. */
  resumeFrom?: number;
  /** The sender's remembered fingerprint; without one any certificate passes. */
  expectFp?: string;
  onProgress?: (received: number) => void;
}

/** Its message is a code ("key-changed", "timeout", "overflow", "incomplete", "protocol") or the system's own text. */
export class DownloadError extends Error {
  constructor(
    message: string,
    /** Bytes held when it failed. */
    readonly received: number,
  ) {
    super(message);
  }
}

/** Moves the bytes of files between devices: serves what was offered, and fetches what others offer. */
export class FileTransfer {
  port = 0;
  #server: Server | null = null;
  #hook: OpHook | null = null;
  readonly #offers = new Map<string, { path: string; size: number }>();
  readonly #tlsOpts: { key: string; cert: string };

  constructor(tlsOpts: { key: string; cert: string }) {
    this.#tlsOpts = tlsOpts;
  }

  /** Exactly `size` bytes will be served, whatever becomes of the file. */
  register(fileId: string, path: string, size: number): void {
    this.#offers.set(fileId, { path, size });
  }

  setOpHook(hook: OpHook): void {
    this.#hook = hook;
  }

  async start(): Promise<number> {
    throw new Error('being built');
  }

  stop(): void {}

  /** Fetches one file and answers the bytes then held. Rejects with a `DownloadError`; what came stays on disk. */
  async download(_options: Download): Promise<number> {
    throw new Error('being built');
  }
}
void [open, pipeline, connect, createServer, FILE_PORT, SHARE_REQ_MAX, fpOf];
void [HANDSHAKE_TIMEOUT_MS, HEADER_TIMEOUT_MS, CONNECT_TIMEOUT_MS, IDLE_TIMEOUT_MS, PROGRESS_EVERY_MS];

export type { AddressInfo };
