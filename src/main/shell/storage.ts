import { basename } from 'node:path';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { SetAsideFile, StorageNews, storage } from '../../shared/bridge/shell.ts';
import { isDiskFull } from '../disk/room.ts';
import type { SaveWatch } from '../disk/saved-file.ts';
import type { Flags } from './flags.ts';

/** Files set aside of which the user hasn't read yet: the window may be closed until after the next start. */
const UNREAD_FLAG = 'storage.setAside';
const WHAT: Record<string, SetAsideFile['what']> = { 'identity.json': 'identity', 'share.json': 'shares' };

/** Tells the user when nothing can be saved, and what became of a file that couldn't be read. */
export function createStorageNews() {
  /** By the path of the file. */
  const faults = new Map<string, StorageNews['fault']>();
  let isCopied = false;
  const found: SetAsideFile[] = [];
  let tell = () => {};

  const watch: SaveWatch = {
    saved(path) {
      if (faults.delete(path)) tell();
    },
    failed(path, error) {
      const fault = isDiskFull(error) ? 'full' : 'refused';
      if (faults.get(path) === fault) return;
      faults.set(path, fault);
      tell();
    },
    setAside(path, newPath) {
      found.push({ what: WHAT[basename(path)] ?? 'messages', path: newPath });
      tell();
    },
  };

  /** To be called when the store was read, which remembers what the user hasn't seen. */
  function operations({
    flags,
    toPage,
  }: {
    flags: Flags;
    toPage: Pick<ToPage, 'onStorageNews'>;
  }): Handlers<typeof storage> {
    const unread = (): SetAsideFile[] => JSON.parse(flags.getFlag(UNREAD_FLAG) || '[]');
    const remember = () => {
      if (found.length) flags.setFlag(UNREAD_FLAG, JSON.stringify([...unread(), ...found.splice(0)]));
    };
    const fault = () => [...faults.values()][0] ?? (isCopied ? 'copied' : null);
    const news = () => ({ fault: fault(), setAside: unread() });
    remember();
    tell = () => {
      remember();
      toPage.onStorageNews(news());
    };
    return {
      getStorageNews: news,
      setAsideRead() {
        flags.setFlag(UNREAD_FLAG, '');
        tell();
      },
    };
  }

  /** Whether another computer works with a copy of this device's identity. */
  function copied(isSo: boolean): void {
    if (isSo === isCopied) return;
    isCopied = isSo;
    tell();
  }

  return { watch, operations, copied };
}
