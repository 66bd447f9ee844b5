import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { Duplex } from 'node:stream';
import { test } from 'node:test';
import { hurry, twoPeers } from '../../../../test/kit/peers.ts';
import { FileTransfer } from '../file-channel.ts';
import { createGate } from './gate.ts';

const from = (remoteAddress: string, remotePort: number) =>
  Object.assign(new Duplex({ read() {}, write() {} }), { remoteAddress, remotePort }) as unknown as Socket;

test('whoever has been silent longest gives way, at the busiest address first', async () => {
  const gate = createGate({ inAll: 5, perSource: 3 });
  const crowd = [1, 2, 3, 4].map(port => from('10.0.0.9', port));
  const colleague = from('::ffff:10.0.0.2', 1);
  for (const socket of [colleague, ...crowd]) assert.ok(gate.admit(socket));
  const gone = () => crowd.flatMap((socket, i) => (socket.destroyed ? [i + 1] : []));
  assert.deepEqual([gone(), colleague.destroyed], [[1], false]);

  gate.vouchFor({ remoteAddress: '10.0.0.9', remotePort: 2 });
  const others = ['10.0.0.3', '10.0.0.4'].map(address => from(address, 1));
  for (const socket of others) assert.ok(gate.admit(socket));
  assert.deepEqual([gone(), colleague.destroyed], [[1, 3], false]);

  // Where all are wanted, the newcomer has to wait.
  for (const socket of [colleague, crowd[1]!, crowd[3]!, ...others])
    gate.vouchFor({ remoteAddress: socket.remoteAddress, remotePort: socket.remotePort });
  assert.equal(gate.admit(from('10.0.0.5', 1)), false);
  await once(colleague.destroy(), 'close');
  assert.ok(gate.admit(from('10.0.0.5', 2)));
});

test('a connection without a handshake is closed', { timeout: 20_000 }, async t => {
  const { an } = await twoPeers(t);
  const transfer = new FileTransfer({ key: an.identity.tlsKey, cert: an.identity.tlsCert });
  t.after(() => transfer.stop());
  const filePort = await transfer.start();
  hurry(t);
  for (const port of [an.port, filePort]) await once(connect(port, '127.0.0.1').resume(), 'close');
});
