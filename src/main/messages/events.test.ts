import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { setImmediate as pause } from 'node:timers/promises';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { Chat, ChatEvents } from '../lan/chat.ts';
import type { Notifications } from '../shell/notices/notifications.ts';
import { wireEvents } from './events.ts';

/** The wiring between a network that does what the test says, and others that note in which order they are called. */
function wired() {
  const { events: steps, toPage, clock, now } = shellParts();
  const noted = (name: string) => (value: unknown) => void steps.push([name, value]);
  const notifications = new Proxy({} as Notifications, {
    get: (_, name: string) => noted(name),
  });
  const chat = new EventEmitter<ChatEvents>();
  const forgotten: string[] = [];
  const discovery = Object.assign(new EventEmitter<{ peer: [PeerInfo] }>(), {
    forget: (deviceId: string) => void forgotten.push(deviceId),
  });
  const window = {
    isAttended: true,
    attended: () => window.isAttended,
    hears: () => window.isAttended,
    async raiseUnasked() {
      steps.push(['raised']);
      await pause();
      window.isAttended = true;
    },
    flash: () => void steps.push(['flashed']),
  };
  wireEvents({
    chat: Object.assign(chat, {
      peerChanged: noted('caught up'),
      peerGone: () => {},
      logCall: noted('logged'),
      isColleague: (id: string) => !id.startsWith('x'),
    }) as unknown as Chat,
    discovery,
    store: {
      getPeer: deviceId => ({ deviceId }) as PeerInfo,
      upsertPeer: noted('stored'),
      deletePeer: () => {},
      getPeers: () => [],
      getPeerAvatar: () => undefined,
      setPeerAvatar: noted('stored'),
      getCode: () => '',
      getFingerprint: id => (id === 'binh' ? 'fp' : undefined),
      getMessagesPage: () => ({ items: [], hasMore: false }),
    },
    toPage,
    notifications,
    reminders: { follow: () => {} },
    arrivals: {
      arrived: noted('counted'),
      takenBack: noted('uncounted'),
      changed: noted('changed'),
      isBack: noted('fetched'),
    },
    files: { dropPart: async () => {} },
    transfer: { recheck: () => {} },
    window,
    now,
    onText: () => void steps.push(['embedded']),
    revokeShares: noted('revoked'),
  });
  const takeSteps = () => steps.splice(0).map(([name]) => name);
  return { chat, discovery, forgotten, window, clock, takeSteps };
}

test('each report of the network has its effects in order', () => {
  const { chat, discovery, takeSteps } = wired();
  const peer = { deviceId: 'binh', name: 'Bình', online: true } as PeerInfo;
  discovery.emit('peer', peer);
  assert.deepEqual(takeSteps(), ['stored', 'onPeerUpdated', 'caught up', 'checkBirthday']);
  discovery.emit('peer', { ...peer, online: false });
  assert.deepEqual(takeSteps(), ['stored', 'onPeerUpdated', 'caught up']);
  chat.emit('back', peer);
  assert.deepEqual(takeSteps(), ['fetched']);

  const text = { id: 'm', kind: 'text', text: 'Xin chào' } as ChatEvents['message'][0];
  chat.emit('message', text);
  assert.deepEqual(takeSteps(), ['onMessageNew', 'counted', 'notify', 'embedded']);
  const photo = { ...text, kind: 'image', text: '', albumId: 'a' } as ChatEvents['message'][0];
  for (const id of ['1', '2', '3']) chat.emit('message', { ...photo, id });
  assert.deepEqual(takeSteps(), [
    'onMessageNew',
    'counted',
    'notify',
    'onMessageNew',
    'counted',
    'onMessageNew',
    'counted',
  ]);
  chat.emit('message', text, { synced: true });
  assert.deepEqual(takeSteps(), ['onMessageNew', 'counted', 'embedded']);
  chat.emit('deleted', { id: 'm', peerId: 'binh' });
  assert.deepEqual(takeSteps(), ['onMessageDeleted', 'notifyRecalled', 'uncounted']);
  chat.emit('key-changed', { deviceId: 'binh' });
  assert.deepEqual(takeSteps(), ['onKeyChanged', 'revoked', 'notifyKeyChanged']);
  chat.emit('avatar', { deviceId: 'binh', hash: 'h', data: 'data:' });
  assert.deepEqual(takeSteps(), ['stored', 'onPeerAvatar']);
  chat.emit('met', { deviceId: 'binh', fingerprint: 'f'.repeat(64) });
  assert.deepEqual(takeSteps(), ['onPeerMet']);
});

test('a call brings a closed window up first, but not at each try', async () => {
  const { chat, discovery, window, clock, takeSteps } = wired();
  const signal = (type: 'CALL_OFFER' | 'CALL_ICE' | 'CALL_END', from = 'binh') =>
    chat.emit('call-signal', { type, callId: 'c', from });
  const settled = async () => {
    await pause();
    await pause();
    return takeSteps();
  };
  window.isAttended = false;
  signal('CALL_OFFER');
  signal('CALL_ICE');
  assert.deepEqual(await settled(), ['flashed', 'raised', 'onCallSignal', 'onCallSignal']);

  clock.now += 4_999;
  signal('CALL_OFFER');
  assert.deepEqual(await settled(), ['onCallSignal']);
  signal('CALL_OFFER', 'chi');
  assert.deepEqual(await settled(), ['flashed', 'onCallSignal']);
  clock.now += 1;
  signal('CALL_OFFER');
  assert.deepEqual(await settled(), ['flashed', 'onCallSignal']);

  const strangers = Array.from({ length: 100 }, (_, i) => `x${i}`);
  for (const stranger of strangers) signal('CALL_OFFER', stranger);
  assert.equal((await settled()).filter(step => step === 'flashed').length, 1);
  signal('CALL_OFFER', 'dung');
  assert.deepEqual(await settled(), ['flashed', 'onCallSignal']);

  window.isAttended = false;
  const missed = ['logged', 'counted', 'notifyMissedCall'];
  signal('CALL_OFFER', 'dung');
  assert.deepEqual(await settled(), ['notifyCall'], 'somebody may still open the window');
  signal('CALL_END', 'dung');
  assert.deepEqual(await settled(), missed);
  signal('CALL_OFFER', 'dung');
  await settled();
  discovery.emit('peer', { deviceId: 'dung', online: false } as PeerInfo);
  assert.deepEqual((await settled()).slice(-3), missed);
});

test('made-up devices give way to real ones, and leave the list', () => {
  const { discovery, forgotten, takeSteps } = wired();
  const greet = (deviceId: string) =>
    discovery.emit('peer', { deviceId, name: deviceId, online: true } as PeerInfo);
  greet('binh');
  for (let i = 0; i < 10_000; i++) greet(`x${i}`);
  greet('chi');
  assert.equal(forgotten.length, 9_501);
  assert.equal(takeSteps().filter(step => step === 'onPeerForgotten').length, 9_501);
  assert.ok(!forgotten.includes('binh') && !forgotten.includes('chi'));
});
