/** A receipt leaves only when a crash can't take the message away any more. The baseline keeps no journal. */
import { once } from 'node:events';
import { connect } from 'node:tls';
import { generateTlsMaterial } from '../../src/main/lan/certificate.ts';
import { createChat } from '../../src/main/lan/chat.ts';
import { attachParser, encode } from '../../src/main/lan/connection/frames.ts';
import { Journal } from '../../src/main/store/journal.ts';
import { Store } from '../../src/main/store/store.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const MESSAGES = 3_000;
const { tlsKey: key, tlsCert: cert } = generateTlsMaterial();
console.log = () => {}; // the channel tells its port

/** The median time from a message to its receipt, over real sockets. */
async function receipt(): Promise<number> {
  const store = new Store(temporaryFolder());
  const getSelf = () => ({ deviceId: 'an', name: 'An', tlsKey: key, tlsCert: cert });
  const chat = createChat({ getSelf, store, getPeer: () => undefined, tlsOpts: { key, cert }, port: 0 });
  const port = await chat.start();
  const socket = connect({ host: '127.0.0.1', port, key, cert, rejectUnauthorized: false });
  await once(socket, 'secureConnect');
  let receive = () => {};
  attachParser(socket, () => receive());
  const times: number[] = [];
  for (let i = 0; i < MESSAGES; i++) {
    const body = { kind: 'text', text: 'Chiều nay họp lúc 3 giờ ở phòng lớn nhé mọi người' };
    const received = new Promise<void>(resolve => {
      receive = resolve;
    });
    const begin = performance.now();
    socket.write(encode({ v: 1, type: 'MSG', from: 'binh', to: 'an', id: `m${i}`, ts: Date.now(), body }));
    await received;
    times.push(performance.now() - begin);
  }
  socket.destroy();
  await chat.stop();
  store.flush();
  return times.sort((a, b) => a - b)[MESSAGES >> 1]!;
}

await receipt(); // warms up
const after = await receipt();
Journal.prototype.add = () => {};
const before = await receipt();
const show = (ms: number) => `${ms.toFixed(3)} ms`;
console.info(
  `${'From a message to its receipt'.padEnd(44)}${show(after).padStart(11)}   goal ${show(before + 0.1).padEnd(14)}without a journal ${show(before)}`,
);
process.exit();
