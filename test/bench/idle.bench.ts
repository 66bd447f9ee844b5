/**
 * The program as it spends its day: in the background, with 100 colleagues on the network who say nothing. Its memory
 * stands beside that of an empty Node process, its processor time beside that of one that only answers the same
 * announcements.
 */
import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { createServer } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { generateKeys, generateTlsMaterial } from '../../src/main/lan/certificate.ts';
import { attachParser, encode } from '../../src/main/lan/connection/frames.ts';
import { DISCOVERY_PORT } from '../../src/main/lan/protocol.ts';
import { openNetwork, withoutNetwork } from '../kit/network.ts';
import { megabytes, processorTime } from '../kit/process-costs.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const PEERS = 100;
const HELLO_MS = 5_000;
/** Meeting them all is work; what follows is the idle time. */
const SETTLE_MS = 15_000;
const MEASURED_MS = 30_000;

const ECHO = `
  const socket = require('node:dgram').createSocket('udp4');
  socket.on('message', (hello, from) => socket.send(hello, from.port, from.address));
  socket.bind(${DISCOVERY_PORT});`;

/** The colleagues' side: they announce themselves, and have no history to share. */
async function playPeers() {
  const keys = generateKeys();
  const socket = createSocket('udp4');
  await once(socket.bind(), 'listening');
  socket.setBroadcast(true);
  for (let i = 0; i < PEERS; i++) {
    const deviceId = `peer-${i}`;
    const { tlsKey: key, tlsCert: cert } = generateTlsMaterial(Date.now(), keys); // each has its own certificate
    const server = createServer({ key, cert, requestCert: true, rejectUnauthorized: false }, connection => {
      connection.on('error', () => {});
      attachParser(connection, packet => {
        const { type, peerScope } = packet as Record<string, unknown>;
        const answer = { v: 1, type: 'SYNC_RES', from: deviceId, peerScope, messages: [] };
        if (type === 'SYNC_REQ') connection.write(encode(answer));
      });
    });
    await once(server.listen(0), 'listening');
    const { port: chatPort } = server.address() as AddressInfo;
    const hello = JSON.stringify({ v: 1, type: 'HELLO', deviceId, name: `Đồng nghiệp ${i}`, chatPort });
    const announce = () => socket.send(hello, DISCOVERY_PORT, '10.77.0.255');
    setTimeout(() => setInterval(announce, HELLO_MS), (i * HELLO_MS) / PEERS);
  }
}

async function measure() {
  if (withoutNetwork) return console.log(`idle back end: ${withoutNetwork}`);
  const home = temporaryFolder();
  const cleanUp: ((...args: any[]) => unknown)[] = [];
  const network = await openNetwork({ after: work => void cleanUp.push(work!) } as Pick<
    TestContext,
    'after'
  > as TestContext);
  const start = async (...args: string[]) => {
    const [program, given] = (await network.addComputer()).command(process.execPath, ...args);
    const { DISPLAY, WAYLAND_DISPLAY, XDG_CONFIG_HOME, ...env } = process.env;
    const child = spawn(program, given, { env: { ...env, HOME: home }, stdio: 'ignore' });
    cleanUp.unshift(async () => {
      child.kill();
      await once(child, 'exit');
    });
    return child;
  };
  try {
    const empty = await start('-e', 'setInterval(() => {}, 1e9)');
    const echo = await start('-e', ECHO);
    const backEnd = await start(join(process.env.TALVERO_BUILD!, 'main/index.js'), '--hidden');
    await start(fileURLToPath(import.meta.url), 'peers');
    await pause(SETTLE_MS);
    const before = [backEnd, echo].map(processorTime);
    await pause(MEASURED_MS);
    const [share, bare] = [backEnd, echo].map(
      (child, i) => `${((100 * (processorTime(child) - before[i]!)) / MEASURED_MS).toFixed(2)} %`,
    );
    console.log(`idle back end: ${megabytes(backEnd)} MB, empty Node process ${megabytes(empty)} MB`);
    console.log(
      `idle back end, ${PEERS} peers: ${share} of one core over ${MEASURED_MS / 1000} s (at most 1 %), ` +
        `bare answers to the same announcements ${bare}`,
    );
  } finally {
    for (const work of cleanUp) await work();
  }
}

await (process.argv[2] === 'peers' ? playPeers() : measure());
