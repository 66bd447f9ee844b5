import { basename, dirname, join } from 'node:path';
import { answer, logged } from './answer.ts';
import { createReaders, createWriters } from './content.ts';
import { createConversion } from './convert/library-conversion.ts';
import type { FmDeps } from './deps.ts';
import { createDocxWriter } from './documents/create-docx.ts';
import { readDocTextWith } from './documents/read-doc-text.ts';
import { createWorkers } from './documents/run-worker.ts';
import { createFileOperations } from './file-operations.ts';
import { checkRecv, createGate } from './gate.ts';
import type { DocumentList } from './list/document-list.ts';
import { createDuplicates } from './list/duplicates.ts';
import { createList } from './list/list.ts';
import { type Moved, movedBetween } from './list/moved.ts';
import { createRecords } from './list/records.ts';
import type { Scan } from './list/scan.ts';
import { createMarks } from './marks.ts';
import { createNewFiles } from './new-files.ts';
import { realNative } from './paths.ts';
import { createRoots } from './roots.ts';
import { createTemplates } from './templates.ts';
import { createTrash } from './trash.ts';
import { createVersions } from './versions.ts';

/** The document library: the office documents in the user's own folders, and everything that can be done with them. */
export function createFilesManager(deps: FmDeps) {
  const { dataDir } = deps;
  const { getRoots, ...roots } = createRoots({ ...deps, changed: () => list.rootsChanged() });
  const check = createGate({ getRoots, dataDir });
  const records = createRecords(deps.sources);
  const { toFile } = records;
  const versions = createVersions(dataDir);
  const { dropMetaKeys, moveMarks, pruneMeta, ...marks } = createMarks({ dataDir, check });
  let tidied: Promise<void> | undefined;
  const list = createList({
    ...deps,
    records,
    getRoots,
    follow,
    onScanned(scan, before) {
      tidied = tidyMarks(scan, before).catch(logged);
    },
  });
  const { findDuplicates, duplicateGroups } = createDuplicates(list);
  const newFiles = createNewFiles({ toFile, add: list.add });
  const files = createFileOperations({
    check,
    records,
    list,
    getRoots,
    follow,
    desktop: deps,
    onKept: deps.onKept,
  });
  const runWorker = createWorkers(deps.documentWorker);
  /** Documents or folders have other names. Their chat messages, marks and versions follow. */
  async function follow(moved: readonly Moved[]): Promise<void> {
    if (!moved.length) return;
    deps.onMoved?.(moved);
    await moveMarks(moved);
    await versions.move(moved);
  }
  async function tidyMarks(scan: Scan, before: Promise<DocumentList | undefined>): Promise<void> {
    const { list, absent } = scan;
    await follow(await movedBetween(await before, scan));
    await pruneMeta(list, absent);
  }

  return {
    ...createTemplates({ ...deps, getRoots, newFiles }),
    getRoots,
    ...roots,
    scan: list.scan,
    getCached: list.getCached,
    findDuplicates,
    findAbsentRoots: list.findAbsentRoots,
    touchSources: list.touchSources,
    originsChanged: list.originsChanged,
    watchStatus: list.watchStatus,
    dispose: list.dispose,
    ...createReaders(check),
    readDocText: readDocTextWith(check, runWorker),
    ...createWriters(check, versions),
    createDocx: createDocxWriter({ ...deps, check, writeBeside: newFiles.writeBeside }),
    ...createConversion({ ...deps, check, runWorker, writeBeside: newFiles.writeBeside }),
    ...files,
    trash: createTrash({ ...deps, check, list, duplicateGroups, dropMetaKeys }),
    ...marks,
    pruneMeta,
    /** Documents may have been moved while nobody watched: before the list was first asked for. */
    findMoved: (): Promise<void> =>
      list
        .scan()
        .then(() => tidied)
        .catch(logged),
    /** The program itself has renamed a folder. */
    folderMoved: (from: string, to: string): Promise<void> =>
      Promise.all([realNative(dirname(from)), realNative(to)])
        .then(([above, now]) => follow([{ from: join(above, basename(from)), to: now, isFolder: true }]))
        .catch(logged),
    /** Readers of files that the back end itself names: those of chat messages may lie anywhere. */
    recv: {
      ...createReaders(checkRecv),
      readDocText: readDocTextWith(checkRecv, runWorker),
      check: (path: unknown) => answer(async () => ({ real: (await checkRecv(path)).real })),
    },
  };
}
export type FilesManager = ReturnType<typeof createFilesManager>;
