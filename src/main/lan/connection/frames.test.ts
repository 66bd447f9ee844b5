import assert from 'node:assert/strict';
import type { Socket } from 'node:net';
import { Duplex } from 'node:stream';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { attachParser, encode } from './frames.ts';

const GREETING = '{"v":1,"type":"MSG","text":"Chào 👋"}';
// 40 bytes, though only 37 code units.
const FRAME = Buffer.concat([Buffer.from([0, 0, 0, 40]), Buffer.from(GREETING)]);
const frame = (body: string | Buffer) => {
  const header = Buffer.alloc(4);
  header.writeUInt32BE(Buffer.byteLength(body));
  return Buffer.concat([header, Buffer.from(body)]);
};

const openSocket = () => new Duplex({ read() {}, write() {} }) as Socket;

/** What the reader makes of a stream that arrives in these chunks. */
function read(chunks: Iterable<Buffer>, onPacket = (_: unknown) => {}) {
  const socket = openSocket();
  const packets: unknown[] = [];
  attachParser(socket, packet => {
    packets.push(packet);
    onPacket(packet);
  });
  for (const chunk of chunks) if (!socket.destroyed) socket.emit('data', chunk);
  return { packets, destroyed: socket.destroyed };
}

test('a packet becomes its length in bytes and compact UTF-8 JSON', () => {
  assert.deepEqual(encode({ v: 1, type: 'MSG', reply: undefined, text: 'Chào 👋' }), FRAME);
});

test('frames arrive whole, once and in order, however the stream is cut', () => {
  const stream = Buffer.concat([FRAME, frame('1'), frame('{"a":"ế"}'), FRAME]);
  const expected = [JSON.parse(GREETING), 1, { a: 'ế' }, JSON.parse(GREETING)];
  for (const size of [1, 2, 3, 7, 43, 44, 45, 60, stream.length]) {
    const chunks = Array.from({ length: Math.ceil(stream.length / size) }, (_, i) =>
      stream.subarray(i * size, (i + 1) * size),
    );
    assert.deepEqual(read(chunks).packets, expected, `in chunks of ${size}`);
  }
});

test('a frame that cannot be used costs itself alone', t => {
  t.mock.method(console, 'error', () => {});
  const deep = '['.repeat(100_000) + ']'.repeat(100_000);
  const stream = [frame('1'), frame(''), frame('{"a":'), frame(Buffer.from([0xff])), frame(deep), frame('2')];
  const { packets, destroyed } = read([Buffer.concat(stream)], packet => {
    if (packet === 1) throw new Error('The handler failed');
  });
  assert.deepEqual([packets, destroyed], [[1, 2], false]);
});

test('4 MiB are read, one byte more ends the connection before its body comes', () => {
  const largest = `"${'x'.repeat(4_194_302)}"`;
  assert.equal((read([frame(largest)]).packets[0] as string).length, 4_194_302);
  const { packets, destroyed } = read([
    Buffer.concat([frame('1'), Buffer.from([0, 0x40, 0, 1]), frame('2')]),
  ]);
  assert.deepEqual([packets, destroyed], [[1], true]);
});

test('large frames that are never finished end their own connections, not those of newcomers', () => {
  const begun = frame(Buffer.alloc(4_000_000)).subarray(0, -1);
  const open = (count: number, isStranger: boolean) =>
    Array.from({ length: count }, () => {
      const socket = openSocket();
      attachParser(
        socket,
        () => {},
        () => isStranger,
      );
      socket.emit('data', begun);
      return socket;
    });
  const left = (sockets: Socket[]) => sockets.filter(socket => !socket.destroyed).length;
  const colleagues = open(10, false);
  const strangers = open(20, true);
  assert.ok(left(strangers) < 10 && !strangers.at(-1)!.destroyed, `${left(strangers)} strangers are held`);
  assert.equal(left(colleagues), 10);
  const more = open(70, false);
  assert.ok(left(more) > 50 && left(more) < 70, `${left(more)} are held`);
  assert.deepEqual([left(colleagues), more.at(-1)!.destroyed], [0, false]);
  for (const socket of [...strangers, ...more]) socket.destroy();
});

test('a frame has only so much time', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const [socket, busy] = [openSocket(), openSocket()];
  for (const each of [socket, busy]) {
    attachParser(each, () => {});
    each.emit('data', FRAME.subarray(0, 9));
  }
  t.mock.timers.tick(90_000);
  busy.emit('data', Buffer.concat([FRAME.subarray(9), FRAME.subarray(0, 9)]));
  t.mock.timers.tick(90_000);
  assert.deepEqual([socket.destroyed, busy.destroyed], [true, false]);
  busy.destroy();
});

test('a large frame in small pieces is joined in linear time', () => {
  const large = frame(`"${'x'.repeat(4_000_000)}"`);
  const pieces = Array.from({ length: 40_000 }, (_, i) => large.subarray(i * 101, (i + 1) * 101));
  // Joining everything again for each piece would copy 80 GB.
  assert.ok(effort(() => assert.equal(read(pieces).packets.length, 1)) < 8000);
});
