/** The bridge between page and back end beside the bare ways that it is made of, in one browser. */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { openLink } from '../../src/main/platform/browser/link.ts';

const EVENTS = 10_000;
const BYTES = Buffer.alloc(50e6, 7);
const MESSAGE = {
  ...{ id: '5b2e8c1e-8d1c-4f0e-9a51-0c9f5e1b7a42', peerId: 'an', out: false, ts: 1.7e12, kind: 'text' },
  text: 'Nhờ anh chị kiểm tra giúp em báo cáo doanh thu tháng mười',
};

const root = mkdtempSync(join(tmpdir(), 'talvero-bench-'));
writeFileSync(join(root, 'index.html'), '<html><head></head></html>');
const link = await openLink({
  window: { root, localeData: () => ({ locale: 'vi', dicts: {} }), media: () => null },
  script: readFileSync(join(process.env.TALVERO_BUILD!, 'bridge/socket.js')),
  icon: '',
  handlers: {
    setName: name => name,
    getMyFingerprint: () => BYTES,
    getPeers() {
      for (let i = 0; i < EVENTS; i++) link.send('onMessageNew', MESSAGE);
    },
  },
  upload: async () => '',
  connected: () => {},
  disconnected: () => {},
  port: 0,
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
  /** The median time of a piece of work on the page, in milliseconds. */
  return (rounds: number, work: string) =>
    page.evaluate<number>(`(async () => {
      const times = [];
      for (let i = 0; i < ${rounds}; i++) {
        const start = performance.now();
        await ${work};
        times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[times.length >> 1];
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

function show(what: string, ours: number, baseline: string, theirs: number, limit: number) {
  const times = (ours / theirs).toFixed(2);
  console.log(
    `${what}: ${ours.toFixed(2)} ms, ${baseline} ${theirs.toFixed(2)} ms, ${times} times (at most ${limit})`,
  );
}
for (let warm = 0; warm < 2; warm++) {
  const call = await bridge(2000, 'talvero.setName(message)');
  const echo = await plain(2000, 'echo(JSON.stringify(message))');
  const events = await bridge(15, '(talvero.getPeers(), count())');
  const messages = await plain(15, 'events()');
  const bytes = await bridge(9, 'talvero.getMyFingerprint()');
  const fetched = await plain(9, `fetch('/bytes').then(response => response.arrayBuffer())`);
  if (!warm) continue;
  show('JSON call, median', call, 'bare WebSocket echo', echo, 1.5);
  show('10,000 events', events, 'bare WebSocket messages', messages, 1.5);
  show('50 MB to the page', bytes, 'plain HTTP fetch', fetched, 2);
}
await browser.close();
server.close().closeAllConnections();
link.close();
rmSync(root, { recursive: true });
