/**
 * A whole office comes online within a second: every device is caught up, and asks to be caught up itself. The
 * baseline makes as many plain TLS connections, each as soon as its peer appears.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { connect, createSecureContext, createServer, type TLSSocket } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { generateKeys, generateTlsMaterial } from '../../src/main/lan/certificate.ts';
import { createChat } from '../../src/main/lan/chat.ts';
import { attachParser, encode } from '../../src/main/lan/connection/frames.ts';
import { CURVES } from '../../src/main/lan/connection/secure.ts';
import { Store } from '../../src/main/store/store.ts';
import type { PeerInfo } from '../../src/shared/people.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const PEERS = 500;
const THREADS = 4;
const MESSAGES = 100_000;
const SETUP_MS = 4_000;

/** The devices of one thread. They answer, and once told so each connects and asks for its own history. */
async function playPeers(ids: string[]): Promise<void> {
  const keys = generateKeys();
  const devices = new Map(
    ids.map(id => {
      const { tlsKey: key, tlsCert: cert } = generateTlsMaterial(Date.now(), keys);
      // Made beforehand: it holds up the measured thread, too, which other computers don't.
      const plain = createSecureContext({ key, cert });
      return [id, { key, cert, plain, ours: createSecureContext({ key, cert, ecdhCurve: CURVES }) }];
    }),
  );
  const say = (socket: TLSSocket, packet: object) => socket.write(encode({ v: 1, ...packet }));

  async function listen(from: string): Promise<number> {
    const { key, cert } = devices.get(from)!;
    const missed = { id: randomUUID(), from, ts: Date.now(), body: { kind: 'text', text: 'Chào' } };
    const server = createServer({ key, cert, requestCert: true, rejectUnauthorized: false }, socket => {
      socket.on('error', () => {});
      attachParser(socket, packet => {
        const { type, id, peerScope, sinceTs } = packet as Record<string, string>;
        if (type === 'MSG') say(socket, { type: 'ACK', from, id });
        if (type !== 'SYNC_REQ') return;
        say(socket, {
          type: 'SYNC_RES',
          from,
          peerScope,
          messages: Number(sinceTs) < missed.ts ? [missed] : [],
        });
      });
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    return (server.address() as AddressInfo).port;
  }

  parentPort!.on('message', ({ from, port, sinceTs }) => {
    const secureContext = devices.get(from)![sinceTs ? 'ours' : 'plain'];
    const socket = connect({ host: '127.0.0.1', port, secureContext, rejectUnauthorized: false });
    socket.on('error', () => {});
    socket.setTimeout(SETUP_MS, () => socket.destroy());
    socket.once('secureConnect', () => {
      if (sinceTs) say(socket, { type: 'SYNC_REQ', from, peerScope: from, sinceTs });
      else parentPort!.postMessage(from);
    });
    attachParser(socket, () => parentPort!.postMessage(from));
  });
  parentPort!.postMessage(await Promise.all(ids.map(listen)));
}

async function startThread(_: unknown, thread: number) {
  const ids = Array.from({ length: PEERS / THREADS }, (_, i) => `peer-${thread}-${i}`);
  const worker = new Worker(fileURLToPath(import.meta.url), { workerData: ids });
  const [ports] = await once(worker, 'message');
  const common = { ip: '127.0.0.1', online: true, lastSeen: 0 };
  const peers = ids.map(
    (deviceId, i): PeerInfo => ({ ...common, deviceId, name: deviceId, chatPort: ports[i] }),
  );
  return { worker, peers };
}

async function measure(): Promise<void> {
  const threads = await Promise.all(Array.from({ length: THREADS }, startThread));
  const peers = new Map(threads.flatMap(thread => thread.peers.map(peer => [peer.deviceId, peer])));
  const ids = [...peers.keys()];

  /** Each device appears at its moment within the second, and connects; until both sides have what they want. */
  async function arrive(
    port: number,
    sinceTs: number,
    meet: (peer: PeerInfo) => void,
    waiting: () => number,
  ) {
    const answered = new Set<string>();
    const delays = monitorEventLoopDelay({ resolution: 1 });
    const start = performance.now();
    delays.enable();
    for (const { worker, peers } of threads) {
      worker.on('message', id => answered.add(id));
      for (const [i, peer] of peers.entries())
        setTimeout(
          () => {
            worker.postMessage({ from: peer.deviceId, port, sinceTs });
            meet(peer);
          },
          (1000 * i) / peers.length,
        );
    }
    const missing = () => waiting() + PEERS - answered.size;
    while (missing() && performance.now() - start < 2 * SETUP_MS) await pause(20);
    delays.disable();
    for (const { worker } of threads) worker.removeAllListeners('message');
    return { ms: performance.now() - start, blockMs: delays.max / 1e6 - 1, missing: missing() };
  }

  const { tlsKey: key, tlsCert: cert } = generateTlsMaterial();
  const folder = temporaryFolder();
  const store = new Store(folder);
  for (let i = 0; i < MESSAGES; i++)
    store.addMessage({
      id: randomUUID(),
      peerId: ids[i % PEERS]!,
      out: i % 3 === 0,
      ts: 1 + i,
      kind: 'text',
      text: `Tin nhắn số ${i} gửi trong giờ làm việc`,
      // Each peer has missed some.
      state: i % 3 === 0 && i > MESSAGES - 3 * PEERS ? 'queued' : 'delivered',
    });
  store.flush();
  const chat = createChat({
    getSelf: () => ({ deviceId: 'an', name: 'An', tlsKey: key, tlsCert: cert }),
    store,
    getPeer: id => peers.get(id),
    tlsOpts: { key, cert },
    port: 0,
  });
  let synced = 0;
  chat.on('message', () => synced++);
  const meet = (peer: PeerInfo) => {
    store.upsertPeer(peer);
    chat.peerChanged(peer);
  };
  const waiting = () => PEERS - synced + ids.filter(id => store.getPending(id).length).length;
  const ours = await arrive(await chat.start(), MESSAGES - 3 * PEERS, meet, waiting);
  await chat.stop();
  store.flush();

  const server = createServer({ key, cert, requestCert: true, rejectUnauthorized: false });
  server.on('secureConnection', socket => socket.on('error', () => {}));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const secureContext = createSecureContext({ key, cert });
  let connected = 0;
  const connectPlainly = ({ ip: host, chatPort: port }: PeerInfo) => {
    const socket = connect({ host, port, secureContext, rejectUnauthorized: false });
    socket.on('error', () => {});
    socket.setTimeout(SETUP_MS, () => socket.destroy());
    socket.once('secureConnect', () => connected++);
  };
  const { port } = server.address() as AddressInfo;
  const plain = await arrive(port, 0, connectPlainly, () => PEERS - connected);

  const show = (what: string, result: string, goal: string, baseline: string) =>
    console.log(`${what.padEnd(44)}${result.padStart(8)}   goal ${goal.padEnd(14)}plain TLS ${baseline}`);
  const ms = (time: number) => `${time.toFixed()} ms`;
  show(`${PEERS} peers within a second: caught up after`, ms(ours.ms), ms(SETUP_MS), ms(plain.ms));
  show('  longest block of the event loop', ms(ours.blockMs), '50 ms', ms(plain.blockMs));
  show('  not caught up', `${ours.missing}`, '0', `${plain.missing}`);
  process.exit();
}

await (isMainThread ? measure() : playPeers(workerData));
