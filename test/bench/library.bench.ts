/** The document library on a real folder tree of 50,000 documents, each figure beside the bare way of doing the same. */
import { type StdioOptions, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, realpathSync, statSync, watch, writeFileSync } from 'node:fs';
import { lstat, open, readdir, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createFilesManager } from '../../src/main/library/manager.ts';
import type { FmChange } from '../../src/shared/bridge/library.ts';
import { compare, show } from '../kit/measure.ts';
import { megabytes, processorTime } from '../kit/process-costs.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const FOLDERS = 1_000;
const FILES = 50;
const IDLE_MS = 20_000;

function openLibrary(folder: string, onChanged: (change: FmChange) => void = () => {}) {
  return createFilesManager({
    dataDir: join(folder, 'data'),
    builtinRoots: () => [{ id: 'documents', path: join(folder, 'documents') }],
    pickFolder: async () => null,
    trashItem: async () => {},
    openPath: async () => '',
    sources: () => [],
    onProgress() {},
    onChanged,
    showItem() {},
    templateDefaults: () => [],
    documentWorker: '',
    watchWorker: '',
  });
}

async function bareListing(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  await Promise.all(
    entries.map(entry => {
      const path = join(folder, entry.name);
      return entry.isDirectory() ? bareListing(path) : lstat(path);
    }),
  );
}

async function measure() {
  const folder = realpathSync(temporaryFolder());
  const documents = join(folder, 'documents');
  const folderOf = (at: number) => join(documents, `Phòng ${at % 20}`, `Hồ sơ ${at}`);
  for (let at = 0; at < FOLDERS; at++) {
    mkdirSync(folderOf(at), { recursive: true });
    for (let file = 0; file < FILES; file++)
      writeFileSync(join(folderOf(at), `Báo cáo tháng ${file}.docx`), `${at}`.padEnd(100 + at + file));
  }
  let heard = (_: FmChange) => {};
  const library = openLibrary(folder, change => heard(change));

  show(
    `scan of ${FOLDERS * FILES} documents`,
    await compare(
      5,
      () => library.scan({ force: true }),
      () => bareListing(documents),
    ),
    'bare listing',
    'at most 1.5 times',
  );

  {
    const path = join(folderOf(500), 'Báo cáo tháng 7.docx');
    const times: [number[], number[]] = [[], []];
    for (let round = 0; round < 5; round++) {
      const start = performance.now();
      const reported = new Promise<void>(resolve => {
        heard = ({ upserted }) => upserted.some(file => file.path === path) && resolve();
      });
      const watcher = watch(folderOf(500));
      void once(watcher, 'change').then(() => times[1].push(performance.now() - start));
      writeFileSync(path, 'x'.repeat(round + 1));
      await reported;
      times[0].push(performance.now() - start);
      watcher.close();
    }
    const [ours, bare] = times.map(list => Math.max(...list).toFixed(0));
    console.log(
      `a changed file among them: reported after ${ours} ms (at most 1000), bare watcher ${bare} ms`,
    );
  }

  const text = 'Bao cao doanh thu thang muoi hai\n'.repeat(200_000).slice(0, 5 * 2 ** 20);
  const [saved, plain] = ['saved.txt', 'plain.txt'].map(name => join(documents, name)) as [string, string];
  for (const path of [saved, plain]) writeFileSync(path, text);
  let { mtimeMs } = statSync(saved);
  show(
    'saving a text of 5 MiB with its version',
    await compare(
      31, // some are slow because the system has to find memory for them
      async () => {
        const written = await library.writeText(saved, text, mtimeMs);
        if (!written.ok) throw new Error(written.error);
        ({ mtimeMs } = written); // which the viewer hands over with the next save, too
      },
      async () => {
        const file = await open(`${plain}.tmp`, 'w');
        await file.writeFile(text);
        await file.sync();
        await file.close();
        await rename(`${plain}.tmp`, plain);
      },
    ),
    'plain write, sync and rename',
    'at most twice',
  );
  library.dispose();

  await showDuplicates();
  await showIdle(folder);
}

async function showDuplicates() {
  const folder = realpathSync(temporaryFolder());
  const documents = join(folder, 'documents');
  mkdirSync(documents);
  const paths = Array.from({ length: 10_000 }, (_, at) => join(documents, `${at}.txt`));
  for (const [at, path] of paths.entries()) writeFileSync(path, `${at >> 1}`.padEnd(10_000));
  const libraries = Array.from({ length: 4 }, () => openLibrary(folder));
  for (const { scan } of libraries) await scan();
  const [...unread] = libraries; // each reads the documents only once
  show(
    'duplicates among 10,000 documents of one size',
    await compare(
      3,
      () => unread.pop()!.findDuplicates(),
      async () => {
        for (const path of paths)
          createHash('sha256')
            .update(await readFile(path))
            .digest('hex');
      },
    ),
    'bare reading and hashing',
    'at most 1.5 times',
  );
  for (const { dispose } of libraries) dispose();
}

async function showIdle(folder: string) {
  const start = async (what: string) => {
    const stdio: StdioOptions = ['ignore', 'pipe', 'inherit'];
    const child = spawn(process.execPath, [fileURLToPath(import.meta.url), what], { stdio });
    await once(child.stdout!, 'data');
    return child;
  };
  const children = [await start(folder), await start('nothing')];
  await pause(5_000);
  const before = children.map(processorTime);
  await pause(IDLE_MS);
  const [ours, bare] = children.map(
    (child, i) =>
      `${(((processorTime(child) - before[i]!) / IDLE_MS) * 100).toFixed(2)} % of a core, ${megabytes(child)} MB`,
  );
  console.log(
    `the library at rest: ${ours} (at most 0.5 % and 60 MB more), the same process without it ${bare}`,
  );
  for (const child of children) child.kill();
}

const [, , rests] = process.argv;
if (rests) {
  if (rests !== 'nothing') await openLibrary(rests).scan();
  console.log('ready');
  setInterval(() => {}, 1e9);
} else await measure();
