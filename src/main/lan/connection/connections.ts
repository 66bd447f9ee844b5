import { createServer as createTcpServer, type Socket } from 'node:net';
import type { TLSSocket } from 'node:tls';
import type { PeerInfo } from '../../../shared/people.ts';
import { listen } from '../../listen.ts';
import type { Answer, Outcome } from '../packets.ts';
import { CHAT_PORT } from '../protocol.ts';
import { type Address, isStillOwn, plainAddress } from './addresses.ts';
import { fpOf } from './fingerprint.ts';
import { attachParser, isReadable, MAX_FRAME } from './frames.ts';
import { createGate } from './gate.ts';
import { createCaller, createCallName, createSecureServer } from './secure.ts';

const SETUP_TIMEOUT_MS = 4_000;
/**
 * Every device answers a message at once. Where none comes, the peer has lost its power or its address, and what is
 * written goes nowhere until the system notices after many minutes. A large one gets the time that a bad link needs.
 */
const ANSWER_TIMEOUT_MS = 8_000;
const SLOWEST_BYTES_PER_MS = 50;
/** Notices a peer that vanished while its connection rests. */
const KEEP_ALIVE_MS = 15_000;
/** Bytes: a peer that asks on and on without reading the answers gets no more of them. */
const MAX_UNREAD = 16 * MAX_FRAME;
/** A stranger asks for hardly more than receipts and a picture, and may open many connections. */
const MAX_UNREAD_OF_STRANGER = 65_536;

/** Devices called at a time: most that were made up never answer. */
const MAX_CONNECTING = 1_000;
const HANDSHAKES_PER_TURN = 4;

interface ConnectionDeps {
  tlsOpts: { key: string; cert: string };
  getPeer: (deviceId: string) => PeerInfo | undefined;
  /** Whether the device that was called is there. */
  isThere: (deviceId: string, socket: TLSSocket) => boolean;
  /** It has answered, and shown who it is. */
  onThere: (deviceId: string) => void;
  /** Somebody else was there. */
  onOther: (deviceId: string, socket: TLSSocket) => void;
  onPacket: (packet: unknown, answer: Answer, socket: TLSSocket, bytes: number) => void;
  /** Whether a device is somebody whom this user knows. */
  isColleague: (deviceId: string) => boolean;
  /** The connection to a peer broke, or couldn't even be made. */
  onLost: (deviceId: string) => void;
  port?: number;
}

/** What carries this device's packets to a peer, whose certificate was checked. */
interface Connection {
  socket: TLSSocket;
  /** The ids of the messages written to it. As long as it lasts they arrive, so none is sent on it twice. */
  carried: Set<string>;
  /** To be called with the size of a message: when nothing comes back, the connection ends. */
  expectAnswer: (bytes: number) => void;
}

/**
 * The listener, and one connection to each peer, opened by the first packet for it. Where a firewall lets none in, the
 * one that the peer has opened carries both ways.
 */
export function createConnections({ tlsOpts, getPeer, port = CHAT_PORT, ...deps }: ConnectionDeps) {
  const callAt = createCaller(tlsOpts);
  /** From the first packet on: each settles when the peer has shown its certificate. */
  const outgoing = new Map<string, Promise<Connection>>();
  const sockets = new Set<Socket>();
  const inTurn = createPace();
  const gate = createGate();
  /** Of each connection on which a device has proved who it is: whether this user knows it. */
  const identified = new WeakMap<TLSSocket, boolean>();
  const accepted = new WeakSet<TLSSocket>();
  /** What the devices have opened that proved who they are. */
  const incoming = new Map<string, TLSSocket>();
  /** What this device has opened last to each of them. */
  const called = new Map<string, TLSSocket>();
  let connecting = 0;
  let isStopped = false;

  const secure = createSecureServer(tlsOpts, socket => {
    accepted.add(socket);
    listenTo(socket);
  });
  const server = createTcpServer({ pauseOnConnect: true }, raw => {
    keep(raw);
    if (!gate.admit(raw)) return;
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
    const write = (makeFrame: () => Buffer) => {
      const limit = identified.get(socket) ? MAX_UNREAD : MAX_UNREAD_OF_STRANGER;
      if (!socket.destroyed && socket.writableLength < limit) socket.write(makeFrame());
    };
    const answer: Answer = Object.assign(write, { hangUp: () => void socket.destroy() });
    attachParser(
      socket,
      (packet, bytes) => deps.onPacket(packet, answer, socket, bytes),
      () => !identified.get(socket),
    );
  }

  /** To be called with the device that a connection's certificate speaks for. */
  function identify(deviceId: string, socket: TLSSocket): void {
    if (identified.has(socket)) return;
    identified.set(socket, deps.isColleague(deviceId));
    if (identified.get(socket)) gate.vouchFor(socket);
    const known = accepted.has(socket) ? incoming : called;
    known.set(deviceId, socket);
    socket.once('close', () => {
      if (known.get(deviceId) === socket) known.delete(deviceId);
    });
  }

  /** An open connection on which a device has proved who it is. */
  const connected = (deviceId: string): TLSSocket | undefined =>
    [incoming.get(deviceId), called.get(deviceId)].find(
      socket => socket && isAlive(socket) && deps.isThere(deviceId, socket),
    );

  async function start(): Promise<number> {
    const actual = await listen(server, port);
    console.log(`[chat] lắng nghe TCP :${actual}`);
    return actual;
  }

  function connectionTo(peer: PeerInfo): Promise<Connection> {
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
    connection.then(({ socket }) => socket.once('close', forget), forget);
    return connection;
  }

  async function liveConnectionTo(peer: PeerInfo): Promise<Connection> {
    const known = connectionTo(peer);
    const connection = await known;
    const { socket } = connection;
    if (isAlive(socket)) return connection;
    // Until its end is told, the one that is left would be taken again.
    if (outgoing.get(peer.deviceId) === known) await new Promise(closed => socket.once('close', closed));
    return connectionTo(peer);
  }

  async function setUp(peer: PeerInfo): Promise<Connection> {
    const { deviceId } = peer;
    if (connecting >= MAX_CONNECTING && !deps.isColleague(deviceId))
      throw new Error('Too many devices are being called');
    connecting++;
    try {
      const socket = await reach(peer).catch(error => connected(deviceId) ?? Promise.reject(error));
      const former = called.get(deviceId);
      if (former !== socket) former?.destroy();
      identify(deviceId, socket);
      return { socket, carried: new Set(), expectAnswer: createPatience(socket) };
    } finally {
      connecting--;
    }
  }

  async function reach(peer: PeerInfo): Promise<TLSSocket> {
    const { deviceId } = peer;
    const socket = await call(peer);
    if (deps.isThere(deviceId, socket)) {
      deps.onThere(deviceId);
      return socket;
    }
    deps.onOther(deviceId, socket);
    socket.destroy();
    throw new Error('Another device has this address');
  }

  async function call({ ip: host, chatPort }: Address, servername?: string): Promise<TLSSocket> {
    await new Promise<void>(begin => inTurn('outgoing', begin));
    if (isStopped) throw new Error('The channel is closed');
    const socket = callAt({ host, port: chatPort, servername });
    keep(socket);
    listenTo(socket);
    socket.setTimeout(SETUP_TIMEOUT_MS, () => socket.destroy());
    await new Promise((resolve, reject) => {
      socket.once('secureConnect', resolve);
      socket.once('close', () => reject(new Error('The connection is closed')));
    });
    tune(socket); // has no effect on a socket that isn't connected yet
    socket.setTimeout(0);
    return socket;
  }

  /** The fingerprint that another device shows at an address; none where this one is. */
  async function shownAt(address: Address): Promise<string> {
    const { name, hasLedBack } = createCallName(tlsOpts);
    const socket = await call(address, name).catch(() => null);
    const shown = !hasLedBack() && socket ? fpOf(socket) : '';
    socket?.destroy();
    return shown;
  }

  async function send(peerId: string, makeFrame: () => Buffer, messageId?: string): Promise<Outcome> {
    const peer = getPeer(peerId);
    if (!peer?.online) return 'unreachable';
    try {
      const { socket, carried, expectAnswer } = await liveConnectionTo(peer);
      if (messageId !== undefined && carried.has(messageId)) return 'sent';
      const frame = makeFrame();
      if (!isReadable(frame)) return 'too large';
      if (messageId !== undefined) {
        carried.add(messageId);
        expectAnswer(frame.length);
      }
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
      ({ socket }) => socket.destroy(),
      () => {}, // There is nothing to close.
    );
  }

  /** Anybody can say that a peer has moved: the connection that there is lasts until another one has proved it. */
  const moved = (deviceId: string) =>
    void (called.has(deviceId) ? outgoing.delete(deviceId) : hangUp(deviceId));

  const renew = (deviceId: string) => void incoming.get(deviceId)?.destroy();

  /** Settles when nothing is open any more, and whoever was sending has taken note. */
  async function stop(): Promise<void> {
    isStopped = true;
    outgoing.clear();
    const closing = [...sockets].map(socket => new Promise(closed => socket.once('close', closed).destroy()));
    if (server.listening) closing.push(new Promise(closed => server.close(closed)));
    await Promise.all(closing);
    await new Promise(setImmediate);
  }

  /** Where a device is that has proved itself, as long as it is connected. */
  const addressOf = (deviceId: string) => plainAddress(connected(deviceId)?.remoteAddress) || undefined;

  return { start, stop, shownAt, send, renew, hangUp, moved, identify, addressOf };
}

/** One whose own address this computer has lost leads nowhere, and the system would try on for minutes: it ends. */
function isAlive(socket: Socket): boolean {
  const { destroyed, localAddress } = socket;
  if (!destroyed && !isStillOwn(plainAddress(localAddress))) socket.destroy();
  return !socket.destroyed;
}

function tune(socket: Socket): void {
  socket.setNoDelay(true);
  socket.setKeepAlive(true, KEEP_ALIVE_MS);
}

function createPatience(socket: Socket) {
  let waiting: NodeJS.Timeout | undefined;
  const stop = () => {
    clearTimeout(waiting);
    waiting = undefined;
  };
  socket.on('data', stop).on('close', stop);
  return (bytes: number) => {
    if (socket.destroyed) return;
    waiting ??= setTimeout(() => socket.destroy(), ANSWER_TIMEOUT_MS + bytes / SLOWEST_BYTES_PER_MS);
  };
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
