import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { connect, createServer, type TLSSocket } from 'node:tls';
import type { StoredMessage } from '../../src/shared/messages/kinds.ts';
import { type Colleague, lendKey, openOffice } from './peers.ts';

type Packet = Record<string, any>;

const frame = (body: string | Buffer): Buffer => {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(Buffer.byteLength(body));
  return Buffer.concat([length, Buffer.from(body)]);
};

/** Breaks a connection off and lets the other end notice, also when nothing could run here for a moment. */
export async function breakOff(socket: TLSSocket): Promise<void> {
  await once(socket.destroy(), 'close');
  await pause(100);
  for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
}

/**
 * A device on the chat channel that says exactly what a test tells it to, and keeps what it hears. It follows the wire
 * format by itself, so that a fault of the program's own encoder and reader can't hide.
 */
export async function scriptedPeer(
  t: TestContext,
  colleague: Colleague,
  id = 'scripted',
  localAddress = '127.0.0.1',
) {
  const { tlsKey: key, tlsCert: cert } = lendKey(t);
  const heard: Packet[] = [];
  const waiting = new Set<() => void>();
  const sockets = new Set<TLSSocket>();

  function listen(socket: TLSSocket): void {
    sockets.add(socket);
    socket.on('error', () => {});
    socket.on('close', () => sockets.delete(socket));
    let held = Buffer.alloc(0);
    socket.on('data', chunk => {
      held = Buffer.concat([held, chunk]);
      for (let end = 0; held.length >= 4; held = held.subarray(end)) {
        end = 4 + held.readUInt32BE();
        if (held.length < end) break;
        heard.push(JSON.parse(held.toString('utf8', 4, end)));
      }
      for (const look of waiting) look();
    });
  }

  /** Where the colleague connects to. */
  const server = createServer({ key, cert, requestCert: true, rejectUnauthorized: false }, listen);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  let own: TLSSocket | undefined;
  t.after(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });

  const peer = {
    id,
    heard,
    sockets,
    server,
    port,
    /** Its own connection to the colleague. */
    async open(): Promise<TLSSocket> {
      if (own && !own.destroyed) return own;
      const target = { host: '127.0.0.1', port: colleague.port, localAddress };
      const socket = connect({ ...target, key, cert, rejectUnauthorized: false });
      own = socket;
      listen(socket);
      await once(socket, 'secureConnect');
      return socket;
    },
    /** Sends packets as they are given here, in one go; text and bytes become the frame's body. */
    async say(...packets: (Packet | string | Buffer)[]): Promise<void> {
      const frames = Buffer.concat(packets.map(peer.frame)); // may take longer than a handshake is given
      (await peer.open()).write(frames);
    },
    frame: (packet: Packet | string | Buffer): Buffer =>
      frame(
        typeof packet === 'string' || Buffer.isBuffer(packet)
          ? packet
          : JSON.stringify({ v: 1, from: id, ...packet }),
      ),
    /** The next packet of a type that hasn't been taken yet. */
    async next(type: string): Promise<Packet> {
      for (;;) {
        const at = heard.findIndex(packet => packet.type === type);
        if (at >= 0) return heard.splice(at, 1)[0]!;
        await new Promise<void>(look => waiting.add(look));
        waiting.clear();
      }
    },
    /** Everything said before has been handled when the colleague answers this. */
    async settled(): Promise<void> {
      const mark = `mark-${Math.random()}`;
      await peer.say({ type: 'MSG', id: mark, body: { kind: 'pin' } });
      while ((await peer.next('ACK')).id !== mark);
    },
    announce: (changes: object = {}) =>
      colleague.hear({
        deviceId: id,
        name: 'Scripted',
        ip: '127.0.0.1',
        chatPort: port,
        online: true,
        lastSeen: 0,
        ...changes,
      }),
  };
  return peer;
}

const EVENTS = [
  ...['message', 'state', 'typing', 'group', 'file-update', 'deleted', 'edited', 'pinned', 'avatar'],
  ...['key-changed', 'kicked', 'group-gone', 'call-signal'],
];
export const NOW = 1_700_000_000_000;

/** An, whose clock stands at `NOW`, a device that follows the test's script, and what An's page hears of it. */
export async function meetScriptedPeer(t: TestContext) {
  const { an } = await openOffice(t, 'an');
  an.time = NOW;
  const peer = await scriptedPeer(t, an);
  const events: unknown[] = [];
  for (const name of EVENTS)
    (an.chat as NodeJS.EventEmitter).on(name, payload =>
      events.push([name, JSON.parse(JSON.stringify(payload))]),
    );
  /** Puts a received text of this peer into An's store, with these changes. */
  const add = (message: { id: string; [field: string]: unknown }): StoredMessage => {
    const common = { peerId: peer.id, out: false, ts: 1, kind: 'text', text: 'Chào', state: 'delivered' };
    an.store.addMessage({ ...common, ...message } as StoredMessage);
    return an.store.getById(message.id)!;
  };
  return { an, peer, events, add };
}
