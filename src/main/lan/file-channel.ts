import type { Hash } from 'node:crypto';
import type { WriteStream } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { pipeline } from 'node:stream';
import type { Server, TLSSocket } from 'node:tls';
import { type Fields, fields, parsedJson } from '../../shared/fields.ts';
import { MIB } from '../../shared/units.ts';
import { isThere } from '../disk/far-folder.ts';
import { listen } from '../listen.ts';
import { fpOf } from './connection/fingerprint.ts';
import { encode } from './connection/frames.ts';
import { createGate } from './connection/gate.ts';
import { createCaller, createSecureServer } from './connection/secure.ts';
import { FILE_PORT, SHARE_REQ_MAX } from './protocol.ts';

const HEADER_TIMEOUT_MS = 5_000;
const CONNECT_TIMEOUT_MS = 6_000;
const IDLE_TIMEOUT_MS = 30_000;
const PROGRESS_EVERY_MS = 200;
/** Bytes read or written at once: larger blocks leave the event loop more time for TLS. */
const BLOCK = MIB;
/** A whole group with older versions fetches an album at once: each of many transfers holds less, and gets its turn soon. */
const MANY = 10;
const SMALL_BLOCK = MIB / 16;

/** The share server's half of this channel: it answers every request that carries an `op`. */
export interface OpHook {
  /** False closes the raw connection before its TLS handshake. */
  admit(connection: Socket): boolean;
  /** How long this connection may take to send its whole request. */
  headerMs(connection: TLSSocket): number;
  /** From here on the hook answers and closes the connection. True for one that is wanted when others give way. */
  handle(connection: TLSSocket, request: Fields): boolean;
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
  /** Takes in every byte that arrives, so that the file needn't be read again to check it. */
  hash?: Hash;
  /** Answers false when nobody wants the file any more. */
  onProgress?: (received: number) => unknown;
}

/** "network" and "disk" are failures of the system, which stand behind them as the cause. */
type Fault =
  'key-changed' | 'timeout' | 'overflow' | 'incomplete' | 'protocol' | 'unwanted' | 'network' | 'disk';

export class DownloadError extends Error {
  constructor(
    readonly fault: Fault,
    /** Bytes held when it failed. */
    readonly received: number,
    cause?: Error,
    /** The fingerprint that came in place of the expected one. */
    readonly shown = '',
  ) {
    super(cause?.message ?? fault, { cause });
  }
}

/** Moves the bytes of files between devices: serves what was offered, and fetches what others offer. */
export class FileTransfer {
  port = 0;
  #server: Server | null = null;
  #hook: OpHook | null = null;
  #mayFetch = (_fileId: string, _fingerprint: string): boolean => true;
  readonly #gate = createGate();
  /** Whoever is just being served, with the file's id. */
  readonly #served = new Map<TLSSocket, string>();
  readonly #offers = new Map<string, { path: string; size: number; instead: string }>();
  readonly #tlsOpts: { key: string; cert: string };
  readonly #call: ReturnType<typeof createCaller>;

  constructor(tlsOpts: { key: string; cert: string }) {
    this.#tlsOpts = tlsOpts;
    this.#call = createCaller(tlsOpts);
  }

  /** Exactly `size` bytes are served, whatever becomes of the file; where it is gone, of the one given `instead`. */
  register(fileId: string, path: string, size: number, instead = path): void {
    this.#offers.set(fileId, { path, size, instead });
  }

  /** Whoever is just fetching it doesn't get the rest. */
  withdraw(fileId: string): void {
    this.#offers.delete(fileId);
    for (const [connection, served] of this.#served) if (served === fileId) connection.destroy();
  }

  setOpHook(hook: OpHook): void {
    this.#hook = hook;
  }

  /** Who may fetch a file is asked at each request, and again by `recheck`, when that may have changed. */
  setGuard(mayFetch: (fileId: string, fingerprint: string) => boolean): void {
    this.#mayFetch = mayFetch;
  }
  recheck(): void {
    for (const [connection, fileId] of this.#served)
      if (!this.#mayFetch(fileId, fpOf(connection))) connection.destroy();
  }

  /** Answers the port it listens on: another one when a second instance holds the usual one. */
  async start(): Promise<number> {
    const server = createSecureServer(this.#tlsOpts, connection => this.#readRequest(connection));
    server.on('connection', raw => {
      if (this.#gate.admit(raw) && this.#hook && !this.#hook.admit(raw)) raw.destroy();
    });
    this.port = await listen(server, FILE_PORT);
    this.#server = server;
    console.log(`[file] lắng nghe TCP :${this.port}`);
    return this.port;
  }

  stop(): void {
    this.#server?.close();
    this.#server = null;
  }

  #readRequest(connection: TLSSocket): void {
    connection.on('error', () => {}); // A broken connection closes, and the other side asks again.
    const deadline = setTimeout(
      () => connection.destroy(),
      this.#hook?.headerMs(connection) ?? HEADER_TIMEOUT_MS,
    );
    connection.once('close', () => clearTimeout(deadline));

    let held = Buffer.alloc(0);
    const read = (chunk: Buffer) => {
      held = Buffer.concat([held, chunk]);
      if (held.length < 4) return;
      const length = held.readUInt32BE();
      if (length > SHARE_REQ_MAX) return void connection.destroy();
      if (held.length < 4 + length) return;
      connection.off('data', read).pause();
      clearTimeout(deadline);
      const request = fields(parsedJson(held.toString('utf8', 4, 4 + length)));
      if (!('op' in request)) {
        this.#hook?.preAuthDone(connection);
        void this.#serve(connection, request);
      } else if (!this.#hook) connection.destroy();
      else if (this.#hook.handle(connection, request)) this.#gate.vouchFor(connection);
    };
    connection.on('data', read);
  }

  async #serve(connection: TLSSocket, request: Fields): Promise<void> {
    // Of a device that isn't known, the random id from the chat message is the only credential.
    const { fileId } = request;
    const offer = typeof fileId === 'string' && this.#offers.get(fileId);
    if (!offer || !this.#mayFetch(fileId, fpOf(connection))) return void connection.destroy();
    this.#served.set(connection, fileId);
    connection.once('close', () => this.#served.delete(connection));
    const file = await openFirst(offer.path, offer.instead).catch(() => 'silent' as const);
    // While the file server is down, the other end gives up by itself, and keeps what it has.
    if (file === 'silent')
      return void connection.setTimeout(2 * IDLE_TIMEOUT_MS, () => connection.destroy()).resume();
    if (!file || connection.destroyed) {
      connection.destroy();
      return void (await file?.close());
    }
    this.#gate.vouchFor(connection);
    const { size } = offer;
    const asked = Number.isFinite(request.resumeFrom) ? Math.floor(request.resumeFrom as number) : 0;
    const start = Math.min(Math.max(asked, 0), size);
    if (start === size) {
      connection.end();
      return void (await file.close());
    }
    connection.setTimeout(IDLE_TIMEOUT_MS, () => connection.destroy());
    connection.resume(); // Nothing more is expected, but only a socket that reads notices the other end's close.
    const highWaterMark = this.#served.size > MANY ? SMALL_BLOCK : BLOCK;
    pipeline(file.createReadStream({ start, end: size - 1, highWaterMark }), connection, () => {
      // Both ends are closed by now; the receiver notices what is missing.
    });
  }

  /** Fetches one file and answers the bytes then held. Rejects with a `DownloadError`; what came stays on disk. */
  download(options: Download): Promise<number> {
    const { totalSize, resumeFrom = 0, expectFp, hash, onProgress } = options;
    return new Promise((resolve, reject) => {
      let received = resumeFrom;
      let reportedAt = Number.NEGATIVE_INFINITY;
      let target: WriteStream | null = null;
      let settled = false;
      let shown: string | undefined;

      /** The first outcome counts, and only after the file is closed, so that it can be hashed or resumed at once. */
      const settle = (fault?: Fault, cause?: Error) => {
        if (settled) return;
        settled = true;
        if (fault) socket.destroy();
        const finish = (diskError?: Error | null) => {
          if (fault) return reject(new DownloadError(fault, received, cause, shown));
          if (diskError) return reject(new DownloadError('disk', received, diskError));
          onProgress?.(received);
          resolve(received);
        };
        if (!target || target.closed) return finish();
        target.once('close', () => finish(target?.errored)).end();
      };

      const socket = this.#call({ host: options.ip, port: options.port });
      socket.setTimeout(CONNECT_TIMEOUT_MS, () => settle('timeout'));
      socket.on('error', error => settle('network', error));
      socket.on('close', () => settle('incomplete'));
      socket.on('end', () => settle(target && received >= totalSize ? undefined : 'incomplete'));
      socket.on('data', (chunk: Buffer) => {
        if (settled) return;
        if (!target) return settle('protocol');
        if (received + chunk.length > totalSize) return settle('overflow');
        received += chunk.length;
        hash?.update(chunk);
        if (!target.write(chunk)) {
          socket.pause();
          target.once('drain', () => socket.resume());
        }
        const now = performance.now();
        if (now - reportedAt <= PROGRESS_EVERY_MS) return;
        reportedAt = now;
        if (onProgress?.(received) === false) settle('unwanted');
      });
      socket.once('secureConnect', async () => {
        // Checked before anything is asked or written, so a partial file stays as it was.
        shown = fpOf(socket);
        if (expectFp && shown !== expectFp) return settle('key-changed');
        socket.setTimeout(IDLE_TIMEOUT_MS);
        try {
          const file = await openTarget(options.savePath, resumeFrom);
          target = file.createWriteStream({ start: resumeFrom, highWaterMark: BLOCK });
        } catch (error) {
          return settle('disk', error as Error);
        }
        target.on('error', error => settle('disk', error));
        if (settled) return void target.destroy();
        socket.write(encode({ fileId: options.fileId, resumeFrom }));
      });
    });
  }
}

/** Rejects when a file server doesn't answer. Were it asked again and again, the program could read no other file. */
async function openFirst(...paths: string[]): Promise<FileHandle | null> {
  for (const path of paths) {
    const file = (await isThere(path)) && (await open(path).catch(() => null));
    if (file) return file;
  }
  return null;
}

async function openTarget(path: string, keep: number): Promise<FileHandle> {
  const file = await open(path, keep ? 'r+' : 'w');
  if (keep) await file.truncate(keep);
  return file;
}
