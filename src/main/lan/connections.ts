import type { AddressInfo, Socket } from 'node:net';
import { connect, createSecureContext, createServer, type TLSSocket } from 'node:tls';
import type { PeerInfo } from '../../shared/people.ts';
import { CHAT_PORT } from '../../shared/protocol.ts';
import { attachParser, isReadable, MAX_FRAME } from './frames.ts';
import type { Outcome } from './packets.ts';

const SETUP_TIMEOUT_MS = 4_000;
/**
 * Every device answers a message at once. Where none comes, the peer has lost its power or its address, and what is
 * written goes nowhere until the system notices after many minutes.
 */
const ANSWER_TIMEOUT_MS = 15_000;
/** Notices a peer that vanished while its connection rests. */
const KEEP_ALIVE_MS = 15_000;
/** Bytes: a peer that asks on and on without reading the answers isn't heard any more. */
const MAX_UNREAD = 16 * MAX_FRAME;

export interface ConnectionDeps {
  tlsOpts: { key: string; cert: string };
  getPeer: (deviceId: string) => PeerInfo | undefined;
  verifyPeer: (deviceId: string, socket: TLSSocket) => boolean;
  onPacket: (packet: unknown, answer: (frame: Buffer) => void, socket: TLSSocket) => void;
  /** The connection to a peer that is online couldn't be made, or broke. */
  onLost: (deviceId: string) => void;
  port?: number;
}

interface Connection {
  socket: TLSSocket;
  /** Settles when the peer has shown its certificate; nothing is written before. */
  ready: Promise<void>;
}

/** The listener, and one connection to each peer, opened by the first packet for it. */
export function createConnections({ tlsOpts, getPeer, port = CHAT_PORT, ...deps }: ConnectionDeps) {
  const secureContext = createSecureContext(tlsOpts);
  const outgoing = new Map<string, Connection>();
  const incoming = new Set<Socket>();
  // Devices prove themselves by their fingerprint, not by an authority.
  const server = createServer({ ...tlsOpts, requestCert: true, rejectUnauthorized: false, noDelay: true });
  server.on('tlsClientError', () => {}); // Node has closed the connection.
  server.on('connection', raw => {
    incoming.add(raw);
    raw.on('close', () => incoming.delete(raw));
  });
  server.on('secureConnection', listenTo);

  function listenTo(socket: TLSSocket): void {
    socket.on('error', () => {}); // 'close' follows.
    socket.setKeepAlive(true, KEEP_ALIVE_MS);
    const answer = (frame: Buffer) => void socket.write(frame);
    attachParser(socket, packet => {
      if (socket.writableLength < MAX_UNREAD) deps.onPacket(packet, answer, socket);
    });
  }

  async function start(): Promise<number> {
    await listen(port).catch(error => {
      if (error.code !== 'EADDRINUSE') throw error;
      return listen(0);
    });
    const actual = (server.address() as AddressInfo).port;
    console.log(`[chat] lắng nghe TCP :${actual}`);
    return actual;
  }
  const listen = (wished: number) =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(wished, () => {
        server.off('error', reject);
        resolve();
      });
    });

  function open(peer: PeerInfo): Connection {
    const known = outgoing.get(peer.deviceId);
    if (known) return known;
    const { deviceId, ip: host, chatPort } = peer;
    const socket = connect({ host, port: chatPort, secureContext, rejectUnauthorized: false });
    socket.setNoDelay(true);
    socket.setTimeout(SETUP_TIMEOUT_MS);
    socket.on('timeout', () => socket.destroy());
    listenTo(socket);
    const ready = new Promise<void>((resolve, reject) => {
      socket.once('secureConnect', () => {
        if (!deps.verifyPeer(deviceId, socket)) return hangUp(deviceId);
        socket.setTimeout(0);
        socket.on('data', () => socket.setTimeout(0));
        resolve();
      });
      socket.once('close', () => reject(new Error('The connection is closed')));
    });
    const connection = { socket, ready };
    outgoing.set(deviceId, connection);
    socket.once('close', () => {
      // A newer one may have taken its place.
      if (outgoing.get(deviceId) !== connection) return;
      outgoing.delete(deviceId);
      deps.onLost(deviceId);
    });
    return connection;
  }

  async function send(peerId: string, frame: Buffer, isAnswered = false): Promise<Outcome> {
    if (!isReadable(frame)) return 'too large';
    const peer = getPeer(peerId);
    if (!peer?.online) return 'unreachable';
    try {
      const { socket, ready } = open(peer);
      await ready;
      if (isAnswered) socket.setTimeout(ANSWER_TIMEOUT_MS);
      await new Promise<void>((resolve, reject) => {
        socket.write(frame, error => (error ? reject(error) : resolve()));
      });
      return 'sent';
    } catch {
      return 'unreachable'; // `onLost` sees to the rest.
    }
  }

  function hangUp(deviceId: string): void {
    const connection = outgoing.get(deviceId);
    outgoing.delete(deviceId);
    connection?.socket.destroy();
  }

  async function stop(): Promise<void> {
    for (const deviceId of outgoing.keys()) hangUp(deviceId);
    for (const socket of incoming) socket.destroy();
    if (server.listening) await new Promise(closed => server.close(closed));
  }

  return { start, stop, send, hangUp };
}
