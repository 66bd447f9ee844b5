import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import type { FmDeps } from '../../src/main/library/deps.ts';
import { createFilesManager } from '../../src/main/library/manager.ts';
import type { FmChange, FmScan } from '../../src/shared/bridge/library.ts';
import { itemsOf, type LongAnswer } from '../../src/shared/bridge/long-answer.ts';
import { temporaryFolder } from './temporary-folder.ts';

/**
 * A library on real folders: its root "documents" is the folder `documents` with the given files. What it tells the page
 * is kept in `changes`.
 */
export function openLibrary(
  t: Pick<TestContext, 'after'>,
  files: Record<string, string | Uint8Array> = {},
  given: Partial<FmDeps> = {},
) {
  const folder = realpathSync.native(temporaryFolder());
  const documents = join(folder, 'documents');
  const dataDir = join(folder, 'data');
  const changes: FmChange[] = [];
  const put = (name: string, content: string | Uint8Array = name) => {
    const path = join(documents, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  };
  mkdirSync(documents);
  for (const [name, content] of Object.entries(files)) put(name, content);

  const open = (more: Partial<FmDeps> = {}) => {
    const library = createFilesManager({
      dataDir,
      builtinRoots: () => [{ id: 'documents', path: documents }],
      pickFolder: async () => null,
      sources: () => [],
      onProgress: () => {},
      onChanged: change => changes.push(change),
      trashItem: async () => {},
      openPath: async () => '',
      showItem: () => {},
      templateDefaults: () => [],
      documentWorker: join(process.env.TALVERO_BUILD!, 'main/document-worker.js'),
      watchWorker: join(process.env.TALVERO_BUILD!, 'main/watch-worker.js'),
      watchDebounceMs: 50,
      ...given,
      ...more,
    });
    t.after(library.dispose);
    return library;
  };

  return {
    folder,
    documents,
    dataDir,
    changes,
    put,
    open,
    library: open(),
    path: (name: string) => join(documents, name),
  };
}

/** A long answer as the page gets it. */
export const readLongAnswer = <T extends object>({ rest, list, lines }: LongAnswer<T>): T =>
  ({ ...rest, [list]: [...lines].flatMap(itemsOf) }) as T;

/** The listed documents by their path below a folder, in alphabetical order. */
export const namesIn = (folder: string, { files }: Pick<FmScan, 'files'>): string[] =>
  files.map(({ path }) => path.slice(folder.length + 1).replaceAll('\\', '/')).sort();
