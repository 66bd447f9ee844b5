import assert from 'node:assert/strict';
import { createSocket, Socket } from 'node:dgram';
import { once } from 'node:events';
import { type TestContext, test } from 'node:test';
import { until } from '../../../../test/kit/peers.ts';
import type { PeerInfo } from '../../../shared/people.ts';
import { Discovery } from './discovery.ts';

const SOURCE = { address: '10.0.0.2', port: 45454 };
const HELLO = {
  v: 1,
  type: 'HELLO',
  deviceId: 'binh',
  name: 'Bình',
  chatPort: 45455,
  filePort: 45456,
  avatarHash: '0123456789abcdef',
  bday: '25-12',
  caps: 1,
};
const BINH = {
  deviceId: 'binh',
  name: 'Bình',
  ip: '10.0.0.2',
  chatPort: 45455,
  filePort: 45456,
  avatarHash: '0123456789abcdef',
  bday: '25-12',
  caps: 1,
  online: true,
  lastSeen: 0,
};
const address = (ip: string, netmask: string, internal = false) =>
  ({ address: ip, netmask, internal, family: 'IPv4' }) as const;

/** An's discovery before its start, with what it reports. */
function listen(t: TestContext, options: object = {}) {
  t.mock.method(console, 'log', () => {});
  const clock = { now: 0 };
  const discovery = new Discovery({
    getSelf: () => ({ deviceId: 'an', name: 'An' }),
    isGroup: id => id === 'g1',
    chatPort: 1,
    filePort: 2,
    now: () => clock.now,
    ...options,
  });
  const events: PeerInfo[] = [];
  discovery.on('peer', peer => events.push(peer));
  const hear = (datagram: unknown, source = SOURCE) => {
    discovery.onMessage(Buffer.from(JSON.stringify(datagram)), source);
    return events.splice(0);
  };
  return { discovery, clock, events, hear };
}

async function freePort(): Promise<number> {
  const socket = createSocket('udp4').bind(0);
  await once(socket, 'listening');
  const { port } = socket.address();
  await new Promise<void>(closed => socket.close(closed));
  return port;
}

test('a silent device is missed also after the clock was set back by hours', t => {
  const { discovery, clock, events, hear } = listen(t);
  clock.now = 20_000_000;
  hear(HELLO);
  for (const now of [1_000_000, 1_016_000, 1_016_001]) {
    assert.deepEqual(events, [], `too early at ${now}`);
    clock.now = now;
    discovery.checkOffline();
  }
  assert.deepEqual(
    events.map(({ online }) => online),
    [false],
  );
});

test('a device is reported when it comes, changes and goes', t => {
  const { discovery, clock, events, hear } = listen(t);
  assert.deepEqual(hear(HELLO), [BINH]);
  clock.now = 5000;
  assert.deepEqual(hear(HELLO), []);
  assert.equal(discovery.getPeer('binh')?.lastSeen, 5000);
  assert.equal(hear(HELLO, { ...SOURCE, address: '10.0.0.3' })[0]?.ip, '10.0.0.3');
  const { bday: _, ...withoutBirthday } = HELLO;
  const [changed] = hear(withoutBirthday, { ...SOURCE, address: '10.0.0.3' });
  assert.ok(changed && 'bday' in changed && changed.bday === undefined, 'so that the store forgets it');

  clock.now = 21_000;
  discovery.checkOffline();
  assert.deepEqual(events, []);
  clock.now = 21_001;
  discovery.checkOffline();
  discovery.checkOffline();
  assert.deepEqual(
    events.splice(0).map(({ online }) => online),
    [false],
  );
  assert.equal(hear(HELLO)[0]?.online, true);
  assert.equal(hear({ ...HELLO, type: 'BYE' })[0]?.online, false);
  assert.deepEqual(hear({ ...HELLO, type: 'BYE' }), []);
});

test("nobody says goodbye in a colleague's name", t => {
  let connectedFrom: string | undefined = '10.0.0.2';
  const { hear } = listen(t, { addressOf: () => connectedFrom });
  hear(HELLO, { ...SOURCE, address: '10.0.0.2' });
  const goodbyeFrom = (address: string) => hear({ ...HELLO, type: 'BYE' }, { ...SOURCE, address }).length;
  assert.deepEqual([goodbyeFrom('10.0.0.9'), goodbyeFrom('10.0.0.2')], [0, 1]);
  hear(HELLO);
  connectedFrom = undefined;
  assert.equal(goodbyeFrom('10.0.0.9'), 1);
});

test('a connected colleague is elsewhere only when they prove it there, and called otherwise only by themselves', async t => {
  const isAt = async (_: string, { ip }: { ip: string }) => ip === '10.0.0.3';
  const options = { addressOf: () => '10.0.0.2', isAt, port: await freePort(), interfaces: () => ({}) };
  const { discovery, events, hear } = listen(t, options);
  discovery.start();
  t.after(() => discovery.stop());
  const from = (address: string, name: string) => hear({ ...HELLO, name }, { ...SOURCE, address }).length;
  assert.deepEqual(
    [from('10.0.0.2', 'Bình'), from('10.0.0.9', 'Trộm'), from('10.0.0.3', 'Thái Bình')],
    [1, 0, 0],
  );
  await until(() => events.length);
  assert.deepEqual(
    events.splice(0).map(({ ip, name }) => [ip, name]),
    [['10.0.0.3', 'Bình']],
  );
  assert.equal(hear({ ...HELLO, name: 'Thái Bình' })[0]?.name, 'Thái Bình');
});

test('nobody keeps a new colleague out of the list by connecting as them first', t => {
  const { hear } = listen(t, { addressOf: () => '10.0.0.9' });
  assert.equal(hear(HELLO).length, 1);
});

test('a device that speaks on another channel is there', async t => {
  const { discovery, clock, events, hear } = listen(t, { port: await freePort(), interfaces: () => ({}) });
  const sent: string[] = [];
  t.mock.method(Socket.prototype, 'send', (...[, , to]: string[]) => void sent.push(to!));
  discovery.start();
  hear({ ...HELLO, type: 'HELLO_ACK' });
  clock.now = 14_000;
  discovery.heard('binh');
  clock.now = 17_000;
  discovery.checkOffline();
  assert.deepEqual([events, sent], [[], []]);
  clock.now = 31_000;
  discovery.checkOffline();
  discovery.heard('binh');
  discovery.heard('nobody');
  assert.deepEqual([events.length, sent], [1, [SOURCE.address]]);
  await discovery.stop();
});

for (const [why, changes] of [
  ['the own device', { deviceId: 'an' }],
  ['a device named like a group', { deviceId: 'g1' }],
  ['a device named like an own chat', { deviceId: 'note:1' }],
  ['a device without an id', { deviceId: 5 }],
  ['a port given as text', { chatPort: '45455' }],
  ['a name that is no text', { name: {} }],
  ['a name that fills a datagram', { name: 'x'.repeat(60_000) }],
  ['an unknown type', { type: 'HI' }],
  ['a goodbye of nobody', { type: 'BYE' }],
] as const)
  test(`ignores ${why}`, t => assert.deepEqual(listen(t).hear({ ...HELLO, ...changes }), []));

test('capabilities count only as a number of 16 bits', t => {
  const { hear } = listen(t);
  for (const caps of [65536, -1, 1.5, '1'])
    assert.equal(hear({ ...HELLO, caps })[0]?.caps, undefined, `${caps}`);
  assert.equal(hear(HELLO)[0]?.caps, 1);
});

test('noise is dropped', t => {
  const { discovery, events } = listen(t);
  for (const noise of ['', '{', 'null', '[]', '5', '\u0000'.repeat(60_000), '['.repeat(60_000)])
    discovery.onMessage(Buffer.from(noise), SOURCE);
  assert.deepEqual(events, []);
});

test('made-up devices fill a bounded list, and one address brings few of them', t => {
  const { discovery, clock, hear } = listen(t, { isProven: (id: string) => id === 'chi' });
  const greet = (count: number, addressOf: (i: number) => string) => {
    for (let i = 0; i < count; i++)
      hear({ ...HELLO, deviceId: `${clock.now} ${i}` }, { ...SOURCE, address: addressOf(i) });
    return discovery.peers.size;
  };
  assert.equal(
    greet(10_000, () => '10.0.0.9'),
    100,
  );
  assert.equal(hear(HELLO).length, 1, 'a colleague is heard all the same');
  for (let minute = 1; minute < 8; minute++) {
    clock.now += 60_000;
    greet(3_000, i => `10.0.${i % 250}.1`);
  }
  assert.equal(discovery.peers.size, 10_000);
  assert.equal(
    hear({ ...HELLO, deviceId: 'chi' }).length,
    1,
    'whoever is known from before is heard all the same',
  );
});

test('whoever looks like a colleague is called like them', t => {
  const { hear } = listen(t);
  const heard = (name: string) => hear({ ...HELLO, deviceId: name, name })[0]?.name;
  const name = 'Nguyễn Văn Minh';
  for (const other of [
    name.normalize('NFD'),
    `${name} `,
    'Nguyễn  Văn\u00a0Minh',
    'Nguyễn Văn\u2060 Mi\u200b\u00adnh',
  ])
    assert.equal(heard(other), name);
  assert.equal(heard('Lan 👩🏽‍💻'), 'Lan 👩🏽‍💻');
});

test('a computer with a copy of this identity is told from the own echo', t => {
  const twins: unknown[] = [];
  const onTwin = (address: object) => twins.push(address);
  const interfaces = () => ({ lan: [address('10.0.0.5', '255.255.255.0')] });
  const { discovery, hear } = listen(t, { onTwin, interfaces });
  const own = JSON.parse(String(discovery.packet('HELLO')));
  hear(own, { ...SOURCE, address: '10.8.0.1' }); // over a VPN
  hear({ ...own, run: undefined });
  hear({ ...own, run: 'other' }, { ...SOURCE, address: '10.0.0.5' });
  assert.deepEqual(twins, []);
  hear({ ...own, run: 'other' });
  assert.deepEqual(twins, [{ ip: '10.0.0.2', chatPort: 1 }]);
});

test('announcements are answered where they came from, and a goodbye ends them', async t => {
  const other = createSocket('udp4');
  other.bind(0, '127.0.0.1');
  await once(other, 'listening');
  t.after(() => other.close());
  const port = await freePort();
  const { discovery, events } = listen(t, { port, caps: 1, interfaces: () => ({}) });
  discovery.start();
  other.send(JSON.stringify(HELLO), port, '127.0.0.1');
  const [answer] = await once(other, 'message');
  assert.equal(
    String(answer),
    '{"v":1,"type":"HELLO_ACK","deviceId":"an","name":"An","chatPort":1,"filePort":2,"caps":1}',
  );
  assert.equal(events[0]?.ip, '127.0.0.1');
  // A forged source port: there is nobody to answer.
  discovery.onMessage(Buffer.from(JSON.stringify(HELLO)), { address: '127.0.0.1', port: 0 });
  await discovery.stop();
  assert.equal(discovery.sweep(), 0);
});

test('a port that another program holds is taken as soon as it is free', {
  skip: process.platform === 'win32' && 'there, a port that others share can always be had',
}, async t => {
  t.mock.method(console, 'error', () => {});
  const holder = createSocket('udp4').bind(0);
  const other = createSocket('udp4').bind(0, '127.0.0.1');
  t.after(() => other.close());
  await Promise.all([once(holder, 'listening'), once(other, 'listening')]);
  const { port } = holder.address();
  const { discovery, events } = listen(t, { port, interfaces: () => ({}) });
  t.mock.timers.enable({ apis: ['setInterval'] });
  discovery.start();
  t.after(() => discovery.stop());

  // Meanwhile whoever is greeted answers where the greeting came from.
  holder.once('message', (_, { port: from }) => other.send(JSON.stringify(HELLO), from, '127.0.0.1'));
  await until(() => {
    discovery.probe('127.0.0.1');
    return events.length;
  });
  assert.equal(discovery.isListening, false);

  await new Promise<void>(closed => holder.close(closed));
  t.mock.timers.tick(5_000);
  await until(() => discovery.isListening);
  other.send(JSON.stringify({ ...HELLO, deviceId: 'chi' }), port, '127.0.0.1');
  await until(() => events.length === 2);
});

test('after an error of the network it listens anew', async t => {
  t.mock.method(console, 'error', () => {});
  const port = await freePort();
  const { discovery, events } = listen(t, { port, interfaces: () => ({}) });
  const sockets: Socket[] = [];
  t.mock.method(Socket.prototype, 'setBroadcast', function (this: Socket) {
    sockets.push(this);
  });
  t.mock.timers.enable({ apis: ['setInterval'] });
  discovery.start();
  t.after(() => discovery.stop());
  await until(() => sockets.length);
  sockets[0]!.removeAllListeners('message').emit('error', new Error('the network is down'));
  t.mock.timers.tick(5_000);
  await until(() => sockets.length === 2);
  const other = createSocket('udp4');
  t.after(() => other.close());
  other.send(JSON.stringify(HELLO), port, '127.0.0.1');
  await until(() => events.length);
  assert.ok(discovery.isListening);
});

test('a peer that broadcasts do not reach is asked before it counts as gone', async t => {
  const { discovery, clock, hear } = listen(t, { port: await freePort(), interfaces: () => ({}) });
  const sent: string[] = [];
  t.mock.method(Socket.prototype, 'send', (...[, , to]: string[]) => void sent.push(to!));
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  discovery.start();
  hear({ ...HELLO, type: 'HELLO_ACK' });
  for (const [now, asked] of [
    [5000, false],
    [10_000, true],
    [15_000, true],
    [20_000, false],
  ] as const) {
    sent.length = 0;
    clock.now = now;
    t.mock.timers.tick(5000);
    assert.deepEqual(
      sent,
      asked ? ['255.255.255.255', SOURCE.address] : ['255.255.255.255'],
      `after ${now} ms`,
    );
  }
  const stopped = discovery.stop();
  t.mock.timers.tick(1000);
  await stopped;
});

test('colleagues in another part of the network are sought where they were last', async t => {
  const { discovery, clock, hear } = listen(t, { port: await freePort(), interfaces: () => ({}) });
  const sent: string[] = [];
  t.mock.method(Socket.prototype, 'send', (...[, , to]: string[]) => void sent.push(to!));
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const month = 30 * 86_400_000;
  clock.now = 2 * month;
  discovery.start();
  hear({ ...HELLO, type: 'HELLO_ACK' });
  discovery.lookFor([
    BINH,
    { deviceId: 'chi', ip: '10.1.0.7', lastSeen: month + 1 },
    { deviceId: 'gone', ip: '10.1.0.8', lastSeen: month },
  ]);
  t.mock.timers.tick(1000);
  assert.deepEqual(sent, ['10.1.0.7']);
  const stopped = discovery.stop();
  t.mock.timers.tick(1000);
  await stopped;
});

test('broadcasts and sweeps cover the networks of each interface', async t => {
  const interfaces = () => ({
    lo: [address('127.0.0.1', '255.0.0.0', true)],
    lan: [address('192.168.1.10', '255.255.255.0')],
    wifi: [address('10.1.2.3', '255.255.0.0'), address('10.1.2.3', '255.255.0.0')],
  });
  const { discovery } = listen(t, { port: await freePort(), interfaces });
  assert.deepEqual(discovery.broadcastAddrs(), ['255.255.255.255', '192.168.1.255', '10.1.255.255']);
  assert.equal(discovery.sweep(), 0, 'not before the start');

  const sent: string[] = [];
  t.mock.method(Socket.prototype, 'send', (...[, , to]: string[]) => void sent.push(to!));
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  discovery.start();
  assert.equal(discovery.sweep(), 2 * 253);
  t.mock.timers.tick(252 * 12);
  assert.deepEqual(
    [sent.length, sent[0], sent[9], sent.at(-1)],
    [253, '192.168.1.1', '192.168.1.11', '192.168.1.254'],
  );
  t.mock.timers.tick(12);
  assert.equal(sent.at(-1), '10.1.2.1');
  const stopped = discovery.stop();
  t.mock.timers.tick(10_000);
  assert.deepEqual(sent.slice(254), discovery.broadcastAddrs(), 'only the goodbye');
  await stopped;
});
