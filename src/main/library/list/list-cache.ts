/** The last list on disk, so that the Documents screen has something to show before the first scan is through. */
import { mkdir, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FmFile, FmRoot, FmScan } from '../../../shared/bridge/library.ts';
import { ITEMS_A_LINE, LongAnswer, lineOf } from '../../../shared/bridge/long-answer.ts';
import { fields } from '../../../shared/fields.ts';
import { keptAt } from '../../../shared/maps.ts';
import { runsOf } from '../../../shared/runs.ts';
import { DAY_MS } from '../../../shared/units.ts';
import { yieldNow } from '../../../shared/web.ts';
import { realFolder } from '../../disk/far-folder.ts';
import { JsonReader } from '../../disk/json-reader.ts';
import { SavedFile } from '../../disk/saved-file.ts';
import { unlessLate } from '../../patience.ts';
import { isInside, isOfficeFile } from '../paths.ts';
import { DocumentList, PLACES_AT_REST } from './document-list.ts';
import type { Records, ToFile } from './records.ts';

const CACHE_VERSION = 1;
/** Read at a time: Node.js handles longer texts several times as slowly. */
const RUN_BYTES = 32_768;
/** The whole file at once would take memory that a program at rest doesn't give back. */
const PIECE_BYTES = 262_144;
/** Nobody waits any longer for the last list, whatever has become of a folder. */
const ROOT_MS = 1_000;

export function createListCache(dataDir: string, delayMs: number) {
  const path = join(dataDir, 'fm-cache.json');
  let list: DocumentList | undefined;
  const file = new SavedFile({
    path,
    delayMs,
    pieces: () => body(list!),
    onError() {}, // it only makes the next start faster
  });

  return {
    /** A new scan is through. */
    async scanned(next: DocumentList): Promise<void> {
      list = next;
      file.changed();
      await mkdir(dataDir, { recursive: true }).catch(() => {}); // the write fails then, too
    },
    /** Somebody saves a document all the time, and the list of an office's takes megabytes: the end is soon enough. */
    outdated(): void {
      if (list) file.changed(DAY_MS);
    },
    /** Of each record only what a scan would read from the disk is taken. Null for none, or a damaged one. */
    read: (roots: FmRoot[], toFile: ToFile): Promise<LongAnswer<FmScan> | null> =>
      forPage(path, roots, toFile).catch(() => null),
    /** The list as the program left it when it last ended. None once there was a scan since. */
    async lastTime(roots: FmRoot[], { complete, toFile }: Records): Promise<DocumentList | undefined> {
      if (list) return;
      const before = new DocumentList(complete, PLACES_AT_REST);
      const take = (files: FmFile[]) => files.forEach(file => void before.put(file));
      return (await read(path, roots, toFile, take).catch(() => null)) ? before : undefined;
    },
    dispose: () => file.flush(),
  };
}

function* body(list: DocumentList): Generator<Buffer> {
  const { scannedAt, truncated } = list;
  const head = JSON.stringify({ version: CACHE_VERSION, scannedAt, truncated });
  yield Buffer.from(`${head.slice(0, -1)},"files":[`);
  let comma = '';
  for (const files of runsOf(list, ITEMS_A_LINE)) {
    yield Buffer.from(comma + JSON.stringify(files.map(withoutSource)).slice(1, -1));
    comma = ',';
  }
  yield Buffer.from(']}');
}

/** The chats are read from the log again. Most files have none, and are quicker to write as they are. */
function withoutSource(file: FmFile): FmFile {
  if (!file.source) return file;
  const { source: _, ...record } = file;
  return record;
}

async function forPage(path: string, roots: FmRoot[], toFile: ToFile): Promise<LongAnswer<FmScan> | null> {
  // Written again at once: 50,000 records that wait for each other cost more than all the rest.
  const lines: Uint8Array[] = [];
  const head = await read(path, roots, toFile, files => lines.push(lineOf(files)));
  if (!head) return null;
  const rest = { scannedAt: Number(head.scannedAt) || 0, truncated: !!head.truncated, cached: true as const };
  return new LongAnswer<FmScan>(rest, 'files', lines);
}

/** Hands out the files some at a time, and answers what else is known of the list. */
async function read(
  path: string,
  roots: FmRoot[],
  toFile: ToFile,
  take: (files: FmFile[]) => void,
): Promise<Record<string, unknown> | null> {
  const file = await open(path);
  try {
    const reader = new JsonReader(file.fd, PIECE_BYTES);
    const isListed = await membership(roots);
    const head: Record<string, unknown> = {};
    let hasFiles = false;
    for (const key of reader.members()) {
      if (key !== 'files') {
        head[key] = reader.value();
        continue;
      }
      hasFiles = true;
      for (const { items } of reader.runs(RUN_BYTES)) {
        take(items.flatMap(record => listed(record, isListed, toFile) ?? []));
        await yieldNow();
      }
    }
    reader.end();
    return head.version === CACHE_VERSION && hasFiles ? head : null;
  } finally {
    await file.close();
  }
}

type IsListed = (rootId: string, path: string) => boolean;

function listed(record: unknown, isListed: IsListed, toFile: ToFile): FmFile | undefined {
  const { path, name, size, mtimeMs, rootId } = fields(record);
  if (typeof path !== 'string' || typeof name !== 'string' || !isOfficeFile(name)) return;
  if (typeof size !== 'number' || typeof mtimeMs !== 'number' || typeof rootId !== 'string') return;
  return isListed(rootId, path) ? toFile(path, rootId, { size, mtimeMs }) : undefined;
}

/** Whether a file lies in the root that it was listed under, which may since have been switched off or moved. */
async function membership(roots: FmRoot[]): Promise<IsListed> {
  const enabled = roots.filter(root => root.enabled);
  const places = enabled.map(async ({ id, path }): Promise<[string, string[]]> => {
    const real = await unlessLate(realFolder(path), ROOT_MS, null);
    return [id, [path, real ?? path]];
  });
  const folders = new Map(await Promise.all(places));
  const known = new Map<string, boolean>(); // few folders hold many files
  return (rootId, path) => {
    const folder = dirname(path);
    return keptAt(
      known,
      `${rootId}\n${folder}`,
      () => !!folders.get(rootId)?.some(root => isInside(root, folder)),
    );
  };
}
