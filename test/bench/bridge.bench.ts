/** The bridge between page and back end beside the bare ways that it is made of, in one browser. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { openBarePage } from '../kit/bare-page.ts';

const EVENTS = 10_000;
const BYTES = Buffer.alloc(50e6, 7);
const MESSAGE = {
  id: '5b2e8c1e-8d1c-4f0e-9a51-0c9f5e1b7a42',
  peerId: 'an',
  out: false,
  ts: 1.7e12,
  kind: 'text',
  text: 'Nhờ anh chị kiểm tra giúp em báo cáo doanh thu tháng mười',
};

const link = await openBarePage({
  setName: name => name,
  getMyFingerprint: () => BYTES,
  getPeers() {
    for (let i = 0; i < EVENTS; i++) link.send('onMessageNew', MESSAGE);
  },
});

const text = JSON.stringify(MESSAGE);
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  response.end(request.url === '/bytes' ? BYTES : '');
});
new WebSocketServer({ server, perMessageDeflate: false }).on('connection', socket => {
  socket.on('message', data => {
    if (String(data) !== 'events') return socket.send(String(data));
    for (let i = 0; i < EVENTS; i++) socket.send(text);
  });
});
await once(server.listen(0, '127.0.0.1'), 'listening');
const bare = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

const browser = await chromium.launch({ executablePath: findBrowser()! });
async function open(url: string, setUp: string) {
  const page = await browser.newPage();
  await page.goto(url);
  await page.evaluate(`globalThis.message = ${text}; ${setUp}`);
  /** The milliseconds that a piece of work takes on the page. */
  return (work: string) =>
    page.evaluate<number>(`(async () => {
      const start = performance.now();
      await ${work};
      return performance.now() - start;
    })()`);
}
/** Each of the two takes the events in the same way, and looks at every one. */
const COUNT = `
  globalThis.count = () => new Promise(resolve => { globalThis.left = ${EVENTS}; globalThis.done = resolve; });
  globalThis.take = message => { if (message.id && --left === 0) done(); };`;
const bridge = await open(`${link.origin}/#token=${link.token}`, `${COUNT} talvero.onMessageNew(take);`);
const plain = await open(
  bare,
  `${COUNT}
  new Promise(resolve => {
    globalThis.socket = new WebSocket('${bare.replace('http', 'ws')}');
    socket.onopen = resolve;
    globalThis.echo = text => new Promise(resolve => {
      socket.onmessage = event => resolve(event.data);
      socket.send(text);
    });
    globalThis.events = () => {
      socket.onmessage = event => take(JSON.parse(event.data));
      socket.send('events');
      return count();
    };
  })`,
);

/** Both take turns, so that whatever else the machine does slows them alike. */
async function compare(
  what: string,
  ours: string,
  baseline: string,
  theirs: string,
  { rounds = 7, limit }: { rounds?: number; limit: number },
) {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round <= rounds; round++) {
    times[0].push(await bridge(ours));
    times[1].push(await plain(theirs));
    if (!round) times.forEach(list => void list.pop()); // the first ones warm up
  }
  const [our, their] = times.map(list => list.sort((a, b) => a - b)[rounds >> 1]!) as [number, number];
  const figures = `${our.toFixed(1)} ms, ${baseline} ${their.toFixed(1)} ms`;
  console.log(`${what}: ${figures}, ${(our / their).toFixed(2)} times (at most ${limit})`);
}
const often = (work: string) => `(async () => { for (let i = 0; i < 200; i++) await ${work}; })()`;
await compare(
  '200 JSON calls, one after the other',
  often('talvero.setName(message)'),
  'bare WebSocket echoes',
  often('echo(JSON.stringify(message))'),
  { limit: 1.5 },
);
await compare('10,000 events', '(talvero.getPeers(), count())', 'bare WebSocket messages', 'events()', {
  limit: 1.5,
});
await compare(
  '50 MB to the page',
  'talvero.getMyFingerprint()',
  'plain HTTP fetch',
  `fetch('/bytes').then(response => response.arrayBuffer())`,
  { limit: 2 },
);
await browser.close();
server.close().closeAllConnections();
link.close();
