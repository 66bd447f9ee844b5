/** Files between two processes, beside the same copy over bare TLS, and what a very large one costs in memory. */
import { fork } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream, rmSync, truncateSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { finished, pipeline } from 'node:stream/promises';
import { connect, createServer } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { generateTlsMaterial } from '../../src/main/lan/certificate.ts';
import { FileTransfer } from '../../src/main/lan/file-channel.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const SIZE = 400e6;
const HUGE = 10e9;
const ROUNDS = 5;
/** As large as the file channel's own, so that only the way differs. */
const BLOCK = { highWaterMark: 1_048_576 };

const { tlsKey: key, tlsCert: cert } = generateTlsMaterial();
console.log = () => {};

/** The other process offers the file both ways. */
async function serve(file: string, huge: string) {
  const transfer = new FileTransfer({ key, cert });
  const port = await transfer.start();
  transfer.register('file', file, SIZE);
  transfer.register('huge', huge, HUGE);
  const bare = createServer({ key, cert }, socket =>
    pipeline(createReadStream(file, BLOCK), socket).catch(() => {}),
  ).listen(0);
  await once(bare, 'listening');
  process.send!([port, (bare.address() as AddressInfo).port]);
}

async function measure() {
  const print = console.info;
  const folder = temporaryFolder();
  const path = (name: string) => join(folder, name);
  writeFileSync(path('file'), randomBytes(SIZE));
  writeFileSync(path('huge'), '');
  truncateSync(path('huge'), HUGE);
  const other = fork(fileURLToPath(import.meta.url), [path('file'), path('huge')]);
  const [[port, barePort]] = (await once(other, 'message')) as [[number, number]];

  const transfer = new FileTransfer({ key, cert });
  const target = { ip: '127.0.0.1', port, fileId: 'file', savePath: path('saved'), totalSize: SIZE };
  const ways = {
    ours: () => transfer.download(target),
    async bare() {
      const socket = connect({ port: barePort, rejectUnauthorized: false });
      await pipeline(socket, createWriteStream(path('saved'), BLOCK));
    },
    async oursChecked() {
      const hash = createHash('sha256');
      await transfer.download({ ...target, hash });
      hash.digest();
    },
    async bareChecked() {
      await ways.bare();
      await finished(createReadStream(path('saved'), BLOCK).pipe(createHash('sha256')).resume());
    },
  };

  /** Taken in turns, so that whatever else the machine does slows all of them; the best round of each counts. */
  const best: Record<string, number> = {};
  for (let round = 0; round < ROUNDS; round++)
    for (const [name, copy] of Object.entries(ways)) {
      rmSync(path('saved'), { force: true });
      const start = performance.now();
      await copy();
      best[name] = Math.max(best[name] ?? 0, SIZE / 1000 / (performance.now() - start));
    }
  const show = (what: string, ours: number, baseline: string, theirs: number) =>
    print(
      `${what}: ${ours.toFixed()} MB/s, ${baseline} ${theirs.toFixed()} MB/s, ${((100 * ours) / theirs).toFixed()} % (at least 90 %)`,
    );
  show('download', best.ours!, 'bare TLS copy', best.bare!);
  show('download with its checksum', best.oursChecked!, 'bare TLS copy and checksum', best.bareChecked!);

  const before = process.memoryUsage().rss;
  let peak = 0;
  await transfer.download({
    ...target,
    fileId: 'huge',
    savePath: devNull,
    totalSize: HUGE,
    onProgress: () => {
      peak = Math.max(peak, process.memoryUsage().rss);
    },
  });
  print(`download of 10 GB: at most ${((peak - before) / 1e6).toFixed()} MB more memory than before it`);
  other.kill();
}

const [file, huge] = process.argv.slice(2);
await (file && huge ? serve(file, huge) : measure());
