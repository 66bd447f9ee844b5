import { type FSWatcher, watch } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { codeOf, isGone } from '../../disk/errors.ts';
import { WIN } from '../paths.ts';

export interface Watching {
  /**
   * Something changed at a path. `isNew` tells that it has come, gone or been replaced, so that a folder may hold
   * anything now. Without a path nobody can tell what has changed.
   */
  onChange: (path?: string, isNew?: boolean) => void;
  /** The system watches this root no longer. */
  onFailure: () => void;
}

/** Follows everything below a root. */
export interface RootWatch {
  /** Watches a folder, before it is listed. */
  enter(folder: string): void;
  stop(): void;
}

/** For a root that can't be watched. */
export const UNWATCHED: RootWatch = { enter() {}, stop() {} };

export const watchRoot = (root: string, watching: Watching): RootWatch =>
  WIN ? watchTree(root, watching) : watchFolders(root, watching);

/** Windows reports whatever happens below a folder. */
export function watchTree(root: string, { onChange, onFailure }: Watching): RootWatch {
  let watcher: FSWatcher | undefined;
  function stop() {
    watcher?.close();
    watcher = undefined;
  }
  const fail = () => {
    stop();
    onFailure();
  };
  try {
    watcher = watch(root, { recursive: true, persistent: false }, (event, name) =>
      name ? onChange(join(root, name), event === 'rename') : onChange(),
    );
    watcher.on('error', fail);
  } catch {
    fail();
  }
  return { enter() {}, stop };
}

/**
 * Elsewhere each folder has a watcher of its own. Node's recursive one holds up the whole process while it starts, and
 * loses a file that was replaced by a renamed one, as every safe writer does.
 */
function watchFolders(root: string, { onChange, onFailure }: Watching): RootWatch {
  const watchers = new Map<string, FSWatcher>();
  let isStopped = false;

  function stop() {
    isStopped = true;
    for (const watcher of watchers.values()) watcher.close();
    watchers.clear();
  }
  function fail() {
    if (isStopped) return;
    stop();
    onFailure();
  }
  /** A folder that was moved would go on reporting under its old path. */
  function leave(folder: string) {
    if (!watchers.has(folder)) return;
    for (const [path, watcher] of watchers) {
      if (path !== folder && !path.startsWith(folder + sep)) continue;
      watcher.close();
      watchers.delete(path);
    }
  }

  return {
    enter(folder) {
      if (isStopped) return;
      leave(folder);
      try {
        const watcher = watch(folder, { persistent: false }, (event, name) => {
          const isNew = event === 'rename';
          // A folder reports its own end with its own name. Nobody watches above the root.
          if (!name || (isNew && folder === root && name === basename(root))) return onChange();
          const path = join(folder, name);
          if (isNew) leave(path);
          onChange(path, isNew);
        });
        watcher.on('error', fail);
        watchers.set(folder, watcher);
      } catch (error) {
        // A folder that has vanished, or that can't be read, has nothing to tell. Else the system has no watchers left.
        if (!isGone(error) && codeOf(error) !== 'EACCES') fail();
      }
    },
    stop,
  };
}
