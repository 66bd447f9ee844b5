import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import type { Socket } from 'node:net';
import { test } from 'node:test';
import { createAdmission } from './admission.ts';
import { createBuckets, createPace, createTransferSlots, DEFAULT_SHARE_LIMITS } from './limits.ts';
import { createWaitingList } from './waiting-list.ts';

const MB = 1_048_576;

test('requests and bytes are spread over time', () => {
  let time = 0;
  const now = () => time;
  const buckets = createBuckets(DEFAULT_SHARE_LIMITS, now);
  for (let i = 0; i < 20; i++) assert.equal(buckets.take('an'), 0);
  assert.deepEqual([buckets.take('an'), buckets.take('an'), buckets.take('binh')], [200, 200, 0]);
  time += 200;
  assert.deepEqual([buckets.take('an'), buckets.take('an')], [0, 200]);

  let speed = 10;
  const pace = createPace(() => speed, now);
  assert.equal(pace(MB), 100);
  assert.equal(pace(MB), 200); // the debt of all downloads together
  speed = 1;
  assert.equal(pace(0), 2_000);
  time += 3_600_000;
  assert.equal(pace(MB), 750); // no more than a quarter of a second is saved up
});

test('who has no download yet goes before those who fetch one file after another', () => {
  let time = 0;
  const slots = createTransferSlots({ each: 2, total: 4 }, () => time);
  const leave = ['an', 'an', 'binh', 'binh'].map(device => slots.take(device)!);
  assert.equal(slots.take('chi'), undefined);
  leave[0]!();
  assert.equal(slots.take('an'), undefined);
  time += 2_000;
  const text = slots.take('chi')!;
  text();
  leave[0] = slots.take('an')!;
  assert.equal(slots.take('chi'), undefined);
  leave[0]();
  time += 5_000; // Chi has gone home
  assert.ok(slots.take('an'));
});

test('who keeps failing is sent away for five minutes, and nobody else', () => {
  let time = 0;
  const banned: string[] = [];
  const admission = createAdmission(
    DEFAULT_SHARE_LIMITS,
    address => banned.push(address),
    () => time,
  );
  const from = (remoteAddress: string) =>
    Object.assign(new EventEmitter(), { remoteAddress, remotePort: 5 }) as unknown as Socket;
  for (let i = 0; i < 20; i++) {
    time += 7_000;
    admission.failed(from('10.0.0.8'));
  }
  for (let i = 0; i < 10; i++) admission.failed(from('::ffff:10.0.0.9'));
  assert.deepEqual(banned, ['10.0.0.9']);
  assert.deepEqual([admission.admit(from('10.0.0.9')), admission.admit(from('10.0.0.8'))], [false, true]);
  time += 300_000;
  const socket = from('10.0.0.9');
  assert.equal(admission.admit(socket), true);
  socket.emit('close');
  admission.release(socket);
  assert.deepEqual(admission.counts(), { preAuth: 1, preAuthNormal: 1, banned: 0 });
});

test('devices made up by one computer raise few questions', () => {
  let time = 0;
  const asked: string[] = [];
  const waiting = createWaitingList(
    DEFAULT_SHARE_LIMITS,
    ({ deviceId }) => asked.push(deviceId),
    () => time,
  );
  const knock = (deviceId: string, address: string) =>
    waiting.add({ deviceId, name: '', fpShort: '' }, address);
  for (let i = 0; i < 300; i++) knock(`made-up-${i}`, '10.0.0.9');
  assert.equal(asked.length, 5);
  knock('an', '10.0.0.2');
  knock('an', '10.0.0.2');
  assert.deepEqual([asked.length, asked.at(-1), waiting.list().length], [6, 'an', 200]);
  time += 600_000;
  knock('an', '10.0.0.2');
  assert.equal(asked.length, 7);
});
