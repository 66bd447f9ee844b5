import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { askProgram } from '../programs.ts';
import { diagnose } from './diagnosis.ts';

const peer = (deviceId: string, online = false) => ({ deviceId, online }) as PeerInfo;
const network = {
  t: shellParts().t,
  localIPs: ['192.168.1.10'],
  chatPort: 45455,
  filePort: 45456,
  store: { getPeers: () => [peer('an'), peer('binh')] },
  discovery: {
    isListening: true,
    peers: new Map([peer('binh', true), peer('chi')].map(each => [each.deviceId, each])),
  },
  chat: { addressOf: () => undefined, isReached: async () => true },
};
const answers =
  (outputs: Record<string, string | null>): typeof askProgram =>
  async file =>
    outputs[file] ?? null;

test('the rows say what the system answered', async () => {
  for (const [why, system, outputs, firewall, gateway, label] of [
    [
      'all well',
      'win32',
      { netsh: 'Rule Name: Talvero', powershell: '10.0.0.1\r\n', ping: 'TTL=64' },
      true,
      true,
    ],
    ['no rule', 'win32', { netsh: '', powershell: '10.0.0.1', ping: 'timed out' }, null, false],
    [
      'a Vietnamese system',
      'win32',
      { netsh: 'Không có quy tắc nào khớp với Talvero' },
      null,
      null,
      'Gateway',
    ],
    ['an IPv6 gateway', 'win32', { powershell: 'fe80::1', ping: 'TTL=64' }, null, null, 'Gateway'],
    ['no commands', 'win32', {}, null, null, 'Gateway'],
    ['Linux', 'linux', { ip: 'default via 10.0.0.1 dev eth0 proto dhcp', ping: 'ttl=64' }, null, true],
    ['Linux without ping', 'linux', { ip: 'default via 10.0.0.1 dev eth0' }, null, null],
  ] as [string, NodeJS.Platform, Record<string, string>, boolean | null, boolean | null, string?][]) {
    const rows = await diagnose({ ...network, system, run: answers(outputs) });
    assert.deepEqual(
      rows.map(row => row.ok),
      [true, true, true, true, firewall, gateway, null],
      why,
    );
    assert.equal(rows[5]!.label, label ?? 'Ping gateway (10.0.0.1)', why);
    assert.equal(rows[3]!.detail, '1 device online (seen 3 in total)');
    // What could not be asked isn't answered with a no.
    assert.equal(/could not be checked/.test(rows[4]!.detail), !('netsh' in outputs), why);
  }
});

test('colleagues who are seen and never answer are named, however many others are there', async () => {
  const connected = Array.from({ length: 100 }, (_, i) => peer(`${i}`, true));
  const found = ['An', 'Bình', 'Chi', 'Dung', 'Giang'].map((name, i) => ({
    ...peer(name, true),
    name,
    ip: `10.0.0.${i}`,
  }));
  const silent = new Set(['Bình']);
  const row = async () => {
    const discovery = {
      isListening: true,
      peers: new Map([...connected, ...found].map(each => [each.deviceId, each])),
    };
    const chat = {
      addressOf: (id: string) => (connected.some(({ deviceId }) => deviceId === id) ? '10.0.1.1' : undefined),
      isReached: async ({ name }: PeerInfo) => !silent.has(name),
    };
    return (await diagnose({ ...network, discovery, chat, run: answers({}) }))[3]!;
  };
  assert.equal((await row()).ok, false);
  assert.match((await row()).detail, /^No connection to Bình \(10\.0\.0\.1\), so /);
  for (const { name } of found) silent.add(name);
  assert.match((await row()).detail, /to An \(10\.0\.0\.0\), Bình [^,]+, Chi [^,]+…, so /);
});

test('a machine without a network, asked by its real commands, still gets seven rows', async () => {
  const rows = await diagnose({
    ...network,
    localIPs: [],
    discovery: { isListening: false, peers: new Map() },
  });
  assert.equal(rows.length, 7);
  assert.equal(rows[0]!.ok, false);
  assert.equal(rows[1]!.ok, false);
  assert.equal(rows[3]!.ok, null);
  assert.ok(rows.every(row => row.label && row.detail && !/[{}]|^diag\./.test(row.label + row.detail)));
});
