import assert from 'node:assert/strict';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { WebSocket } from 'ws';
import { createChannel } from '../../src/bridge/channel.ts';
import { bridgeObject } from '../../src/bridge/object.ts';
import { createFrameReader, toFrames } from '../../src/bridge/wire.ts';
import type { Talvero } from '../../src/shared/bridge/index.ts';
import { eventually } from './eventually.ts';
import { type Computer, openTwoComputers } from './network.ts';
import { createProgram } from './program.ts';
import { openTunnel } from './tunnel.ts';

export type BackEnd = Awaited<ReturnType<typeof openBackEnd>>;

/** What a back end knows of a colleague, as soon as it sees them online, or gone. */
export const peerNamed = (
  { talvero }: { talvero: Pick<Talvero, 'getPeers'> },
  wanted: string,
  isOnline = true,
) =>
  eventually(async () => {
    const peers = await talvero.getPeers();
    const found = peers.find(({ name, online }) => name === wanted && online === isOnline);
    return found ?? assert.fail(`${wanted} is not ${isOnline ? 'there' : 'gone'} yet`);
  });

/** Two colleagues without windows, in a network of their own, who see each other. */
export async function openTwoBackEnds(t: TestContext): Promise<[an: BackEnd, binh: BackEnd]> {
  const computers = await openTwoComputers(t);
  const [an, binh] = await Promise.all([
    openBackEnd(t, 'An', computers[0]),
    openBackEnd(t, 'Bình', computers[1]),
  ]);
  await Promise.all([peerNamed(an, 'Bình'), peerNamed(binh, 'An')]);
  return [an, binh];
}

/** A colleague's program without a window. The test calls it in place of the page. */
export async function openBackEnd(t: TestContext, name: string, computer: Computer) {
  const program = createProgram({ name, computer });
  const folders: string[] = [];
  let talvero: Talvero | undefined;
  let starts = 0;

  async function start(): Promise<void> {
    const { host, port, origin, hash } = new URL(await program.start());
    const file = join(program.home, `${++starts}.sock`);
    await openTunnel(t, computer, { path: file }, { host: '127.0.0.1', port });
    const socket = new WebSocket(`ws+unix://${file}:/bridge`, hash.slice('#token='.length), {
      origin,
      headers: { host },
    });
    const channel = createChannel(message => {
      for (const frame of toFrames(message)) socket.send(frame);
    });
    const read = createFrameReader(channel.receive);
    socket.on('message', (data: Buffer, isBinary) => read(isBinary ? data : data.toString()));
    socket.on('error', () => {}); // 'close' follows.
    socket.on('close', channel.lost);
    await once(socket, 'open');
    channel.listen('host.askPath', ({ id }) => void channel.call('host.picked', [id, [folders.shift()]]));
    talvero = bridgeObject({
      call: channel.call,
      listen: channel.listen,
      listening: () => void channel.call('host.listening', []),
      localeData: () => ({ locale: 'vi', dicts: {} }),
      pathForFile: () => '',
    });
  }

  t.after(program.quit);
  await start();
  return {
    computer,
    home: program.home,
    quit: program.quit,
    kill: program.kill,
    start,
    /** New after each start. */
    get talvero(): Talvero {
      return talvero!;
    },
    /** What the user picks the next time the system asks for a folder. */
    pickNext: (folder: string) => void folders.push(folder),
  };
}
