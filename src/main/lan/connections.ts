import { createServer as createTcpServer, type Socket } from 'node:net';
import { connect, createSecureContext, createServer, type TLSSocket } from 'node:tls';
import type { PeerInfo } from '../../shared/people.ts';
import { CHAT_PORT } from '../../shared/protocol.ts';
import { attachParser, isReadable, MAX_FRAME } from './frames.ts';
import { listen } from './listen.ts';
import type { Outcome } from './packets.ts';

const SETUP_TIMEOUT_MS = 4_000;
/**
 * Every device answers a message at once. Where none comes, the peer has lost its power or its address, and what is
 * written goes nowhere until the system notices after many minutes.
 */
const ANSWER_TIMEOUT_MS = 8_000;
/** Notices a peer that vanished while its connection rests. */
const KEEP_ALIVE_MS = 15_000;
/** Bytes: a peer that asks on and on without reading the answers isn't heard any more. */
const MAX_UNREAD = 16 * MAX_FRAME;

const HANDSHAKES_PER_TURN = 4;
/** The fastest first: Node's own choice can make a handshake three times as long. */
export const CURVES = 'X25519:P-256:P-384';

export interface ConnectionDeps {
  tlsOpts: { key: string; cert: string };
  getPeer: (deviceId: string) => PeerInfo | undefined;
  verifyPeer: (deviceId: string, socket: TLSSocket) => boolean;
  onPacket: (packet: unknown, answer: (frame: Buffer) => void, socket: TLSSocket) => void;
  /** The connection to a peer that is online couldn't be made, or broke. */
  onLost: (deviceId: string) => void;
  port?: number;
}

/** The listener, and one connection to each peer, opened by the first packet for it. */
export function createConnections({ tlsOpts, getPeer, port = CHAT_PORT, ...deps }: ConnectionDeps) {
  const secureContext = createSecureContext({ ...tlsOpts, ecdhCurve: CURVES });
  /** From the first packet on: each settles when the peer has shown its certificate. */
  const outgoing = new Map<string, Promise<TLSSocket>>();
  const sockets = new Set<Socket>();
  const inTurn = createPace();

  // Devices prove themselves by their fingerprint, not by an authority.
  const secure = createServer({ ...tlsOpts, requestCert: true, rejectUnauthorized: false }, listenTo);
  secure.on('tlsClientError', () => {}); // Node has closed the connection.
  const server = createTcpServer({ pauseOnConnect: true }, raw => {
    keep(raw);
    tune(raw);
    inTurn('incoming', () => raw.destroyed || secure.emit('connection', raw));
  });

  function keep(socket: Socket): void {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', () => {}); // 'close' follows.
  }

  function listenTo(socket: TLSSocket): void {
    socket.on('error', () => {});
    const answer = (frame: Buffer) => void socket.write(frame);
    attachParser(socket, packet => {
      if (socket.writableLength < MAX_UNREAD) deps.onPacket(packet, answer, socket);
    });
  }

  async function start(): Promise<number> {
    const actual = await listen(server, port);
    console.log(`[chat] lắng nghe TCP :${actual}`);
    return actual;
  }

  function connectionTo(peer: PeerInfo): Promise<TLSSocket> {
    const { deviceId } = peer;
    const known = outgoing.get(deviceId);
    if (known !== undefined) return known;
    const connection = setUp(peer);
    outgoing.set(deviceId, connection);
    const forget = () => {
      // It may have been given up, and a newer one may have taken its place.
      if (outgoing.get(deviceId) !== connection) return;
      outgoing.delete(deviceId);
      deps.onLost(deviceId);
    };
    connection.then(socket => socket.once('close', forget), forget);
    return connection;
  }

  async function setUp({ deviceId, ip: host, chatPort }: PeerInfo): Promise<TLSSocket> {
    await new Promise<void>(begin => inTurn('outgoing', begin));
    const socket = connect({ host, port: chatPort, secureContext, rejectUnauthorized: false });
    keep(socket);
    listenTo(socket);
    socket.setTimeout(SETUP_TIMEOUT_MS);
    socket.on('timeout', () => socket.destroy());
    await new Promise((resolve, reject) => {
      socket.once('secureConnect', resolve);
      socket.once('close', () => reject(new Error('The connection is closed')));
    });
    if (!deps.verifyPeer(deviceId, socket)) {
      outgoing.delete(deviceId); // Trying again would change nothing.
      socket.destroy();
      throw new Error('The device has another certificate');
    }
    tune(socket); // has no effect on a socket that isn't connected yet
    socket.setTimeout(0);
    socket.on('data', () => socket.setTimeout(0));
    return socket;
  }

  async function send(peerId: string, frame: Buffer, isAnswered = false): Promise<Outcome> {
    if (!isReadable(frame)) return 'too large';
    const peer = getPeer(peerId);
    if (!peer?.online) return 'unreachable';
    try {
      const socket = await connectionTo(peer);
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
    connection?.then(
      socket => socket.destroy(),
      () => {}, // There is nothing to close.
    );
  }

  async function stop(): Promise<void> {
    outgoing.clear();
    for (const socket of sockets) socket.destroy();
    if (server.listening) await new Promise(closed => server.close(closed));
  }

  return { start, stop, send, hangUp };
}

function tune(socket: Socket): void {
  socket.setNoDelay(true);
  socket.setKeepAlive(true, KEEP_ALIVE_MS);
}

/**
 * A handshake takes a millisecond or two. When a whole office arrives at once, a few begin in each turn of the event
 * loop, and the window stays responsive. Incoming ones go first: the other side won't wait for long.
 */
function createPace() {
  const waiting = { incoming: [] as (() => unknown)[], outgoing: [] as (() => unknown)[] };
  let isRunning = false;

  function turn(): void {
    const { incoming, outgoing } = waiting;
    const next = Array.from({ length: HANDSHAKES_PER_TURN }, () => incoming.shift() ?? outgoing.shift());
    isRunning = incoming.length + outgoing.length > 0;
    if (isRunning) setImmediate(turn);
    for (const begin of next) begin?.();
  }

  return (direction: keyof typeof waiting, begin: () => unknown): void => {
    waiting[direction].push(begin);
    if (!isRunning) setImmediate(turn);
    isRunning = true;
  };
}
