import { randomUUID } from 'node:crypto';
import { EventEmitter, on } from 'node:events';
import { Socket } from 'node:net';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { generateTlsMaterial, type TlsMaterial } from '../../src/main/lan/certificate.ts';
import { type Chat, type ChatEvents, createChat } from '../../src/main/lan/chat.ts';
import type { DeviceIdentity } from '../../src/main/lan/identity.ts';
import { Store } from '../../src/main/store/store.ts';
import type { StoredMessage } from '../../src/shared/messages/kinds.ts';
import type { PeerInfo } from '../../src/shared/people.ts';
import { PATIENCE_MS } from './eventually.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** Waits until something holds, however many steps on the way there take. */
export async function until(holds: () => unknown): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (!holds()) {
    if (performance.now() > end) throw new Error(`Still not so: ${holds}`);
    await pause(1);
  }
}

/** Lets the limits of sockets run out a hundred times as fast. */
export function hurry(t: TestContext): void {
  const { setTimeout } = Socket.prototype;
  t.mock.method(Socket.prototype, 'setTimeout', function (this: Socket, ms: number, end?: () => void) {
    return setTimeout.call(this, ms / 100, end);
  });
}

/** Making a key takes long, so each test gets those of earlier ones. */
const spareKeys: TlsMaterial[] = [];
export function lendKey(t: TestContext): TlsMaterial {
  const key = spareKeys.pop() ?? generateTlsMaterial();
  t.after(() => void spareKeys.push(key));
  return key;
}

/** A colleague's back end without the desktop: identity, store and chat channel, with a folder of their own. */
export interface Colleague {
  readonly id: string;
  readonly folder: string;
  readonly identity: DeviceIdentity;
  /** New after each start. */
  readonly chat: Chat;
  readonly store: Store;
  readonly port: number;
  /** The devices that gave a sign of life on the chat channel. */
  readonly alive: Set<string>;
  /** Set, it stops this colleague's clock at that time. */
  time?: number;
  send(to: string, text: string): StoredMessage;
  /** The next message that arrives, in the order of arrival. */
  nextMessage(): Promise<StoredMessage>;
  /** Discovery reports a device that is none of the office's, or a change of one. */
  hear(peer: PeerInfo): void;
  /** Leaves the network and keeps everything. */
  stop(): Promise<void>;
  /** Comes back; the others see it at once. */
  start(): Promise<void>;
}

/**
 * An office on one machine. The chat channels talk through real sockets; who is there is told directly, in place of
 * discovery's datagrams. Whatever was started is stopped at the end: something left open would keep the test running.
 */
export async function openOffice<N extends string>(
  t: TestContext,
  ...names: N[]
): Promise<Record<N, Colleague>> {
  t.mock.method(console, 'log', () => {});
  /** Everyone who has ever been here. */
  const peers = new Map<string, PeerInfo>();
  const news = new EventEmitter<{ peer: [PeerInfo] }>().setMaxListeners(0);
  const tell = (peer: PeerInfo) => {
    peers.set(peer.deviceId, peer);
    news.emit('peer', peer);
  };
  const colleagues = await Promise.all(names.map(open));
  return Object.fromEntries(names.map((name, i) => [name, colleagues[i]])) as Record<N, Colleague>;

  async function open(name: string): Promise<Colleague> {
    const folder = temporaryFolder();
    const ownId = randomUUID();
    const identity: DeviceIdentity = { deviceId: ownId, name, ...lendKey(t) };
    let chat: Chat;
    let store: Store;
    let messages: AsyncIterator<ChatEvents['message']>;
    let isHere = false;

    const meet = (peer: PeerInfo) => {
      if (peer.deviceId === ownId) return;
      store.upsertPeer(peer);
      chat.peerChanged(peer);
    };
    const colleague: Colleague = {
      id: ownId,
      folder,
      identity,
      alive: new Set(),
      get chat() {
        return chat;
      },
      get store() {
        return store;
      },
      get port() {
        return peers.get(ownId)!.chatPort;
      },
      send: (to, text) => chat.sendRich(to, 'text', text),
      nextMessage: async () => (await messages.next()).value[0],
      hear: tell,
      async start() {
        const now = () => colleague.time ?? Date.now();
        store = new Store(folder, { now });
        chat = createChat({
          getSelf: () => identity,
          store,
          // Nobody hears from anyone while off the network.
          getPeer: id => (isHere ? peers.get(id) : undefined),
          tlsOpts: { key: identity.tlsKey, cert: identity.tlsCert },
          onAlive: id => void colleague.alive.add(id),
          now,
          port: 0,
        });
        messages = on(chat, 'message') as AsyncIterator<ChatEvents['message']>;
        const chatPort = await chat.start();
        isHere = true;
        news.on('peer', meet);
        for (const peer of peers.values()) if (peer.online) meet(peer);
        tell({ deviceId: ownId, name, ip: '127.0.0.1', chatPort, online: true, lastSeen: now() });
      },
      async stop() {
        if (!isHere) return;
        isHere = false;
        news.off('peer', meet);
        tell({ ...peers.get(ownId)!, online: false });
        await chat.stop();
        store.flush();
      },
    };
    t.after(() => colleague.stop());
    await colleague.start();
    return colleague;
  }
}

export const twoPeers = (t: TestContext) => openOffice(t, 'an', 'binh');
