import { existsSync, readdirSync, renameSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, isAbsolute, join, sep } from 'node:path';
import type { FmMove } from '../../shared/bridge/library.ts';
import { sanitizeFolderName } from '../../shared/file-name.ts';
import { codeOf } from '../disk/errors.ts';
import { askFar } from '../disk/far-folder.ts';
import { norm, pathsAfter } from '../library/paths.ts';
import type { Store } from '../store/store.ts';
import { OFFERS_FOLDER, SHARES_FOLDER } from './download-folder.ts';
import type { Names } from './names.ts';
import type { Offers } from './offers.ts';

/** Whoever calls themselves like one of the program's own folders would have their files in it. */
const RESERVED = [OFFERS_FOLDER, SHARES_FOLDER].map(name => name.toLowerCase());
/** Windows gives each long name a short one, such as "OFFERE~1". */
const SHORT = /^[^ .]{1,6}~\d+(\..{1,3})?$/;
const isReserved = (name: string) =>
  RESERVED.includes(name.toLowerCase().normalize('NFC')) || SHORT.test(name);

/** One folder for each chat inside the download folder. It bears the chat's name and follows it. */
export function createChatFolders(deps: {
  store: Pick<Store, 'getFileFolder' | 'setFileFolder' | 'getFileMessages' | 'updateFile' | 'leftFiles'>;
  offers: Pick<Offers, 'register'>;
  chatName: Names['chatName'];
  downloadDir: () => string;
  /** Somebody is at work on a document, which couldn't be saved any more if its folder had another name. */
  hasEdits: () => boolean;
  /** Hears of each renamed folder. */
  onMoved: (from: string, to: string) => void;
}) {
  const { store } = deps;
  /** Folders that files are being written to, with how many. */
  const inUse = new Map<string, number>();

  const nameFor = (chatId: string) => {
    const name = sanitizeFolderName(deps.chatName(chatId));
    return isReserved(name) ? `${name}_` : name;
  };

  /**
   * The folder that was made for a chat. It never is one that the user had there before, whatever people call themselves;
   * so it counts only where it was made, since the downloads may go to "Documents" now.
   */
  function madeFor(chatId: string): string | undefined {
    const known = store.getFileFolder(chatId);
    if (known === undefined) return;
    const folder = join(deps.downloadDir(), basename(known));
    if (isAbsolute(known)) return known === folder ? folder : undefined;
    // Older versions remembered each by its name, also the user's own.
    return existsSync(folder) && holdsOther(folder) ? undefined : folder;
  }

  function holdsOther(folder: string): boolean {
    const known = new Set(store.getFileMessages().map(({ file }) => norm(file.path ?? '')));
    try {
      return readdirSync(folder).some(name => !known.has(norm(join(folder, name))));
    } catch {
      return true; // no folder, or a closed one: nothing to rename
    }
  }

  /** A folder that is in use or locked keeps its old name until the next time. */
  function resolveChatFolder(chatId: string): string {
    const from = madeFor(chatId);
    const to = join(deps.downloadDir(), nameFor(chatId));
    let isMade = from === to || !existsSync(to);
    if (from && from !== to && existsSync(from) && !isShared(chatId, from)) {
      const isTaken = !isMade && norm(from) !== norm(to);
      if (isTaken || inUse.has(from) || deps.hasEdits()) return from;
      try {
        renameSync(from, to);
      } catch {
        return from; // Open in another program.
      }
      follow([{ from, to }]);
      deps.onMoved(from, to);
      isMade = true;
    }
    const made = isMade ? to : undefined;
    if (store.getFileFolder(chatId) !== made) store.setFileFolder(chatId, made);
    return to;
  }

  const isIn = (folder: string, path: string | undefined): path is string =>
    !!path && norm(path + sep).startsWith(norm(folder + sep));

  /**
   * Chats of one name share a folder. Once one of them is called otherwise, it gets a folder of its own, and what they
   * have together stays where it is. Forwarded copies point into a folder from anywhere.
   */
  const isShared = (chatId: string, folder: string): boolean =>
    store
      .getFileMessages()
      .some(
        ({ peerId, out, forwardedFrom, file }) =>
          peerId !== chatId && !(out && forwardedFrom) && isIn(folder, file.path),
      );

  /** Folders or single files have other names. Answers whether a message had one of them. */
  function follow(moved: readonly FmMove[]): boolean {
    const place = pathsAfter(moved);
    let isAny = store.leftFiles.move(place);
    for (const { id, out, file } of store.getFileMessages()) {
      const path = file.path && place(file.path);
      const original = file.original && place(file.original);
      if (path === file.path && original === file.original) continue;
      isAny = true;
      store.updateFile(id, { path, original });
      if (out && path !== file.path) deps.offers.register({ ...file, path });
    }
    return isAny;
  }

  /** Keeps a folder from being renamed while something is written into it. */
  async function hold<T>(folder: string, work: () => Promise<T>): Promise<T> {
    inUse.set(folder, (inUse.get(folder) ?? 0) + 1);
    try {
      return await work();
    } finally {
      const others = inUse.get(folder)! - 1;
      if (others) inUse.set(folder, others);
      else inUse.delete(folder);
    }
  }

  return {
    hold,
    follow,
    /** Runs the work with the chat's folder, which exists and keeps its name until the work is done. */
    async use<T>(chatId: string, work: (folder: string) => Promise<T>): Promise<T> {
      const make = (folder: string) => askFar(folder, () => mkdir(folder, { recursive: true })).catch(codeOf);
      // The whole program would wait for the answer to whether a folder is to be renamed.
      const isSilent = (await make(deps.downloadDir())) === 'ETIMEDOUT';
      const folder = isSilent ? join(deps.downloadDir(), nameFor(chatId)) : resolveChatFolder(chatId);
      return hold(folder, async () => {
        await make(folder); // What is written next tells why it can't be.
        return work(folder);
      });
    },
  };
}
export type ChatFolders = ReturnType<typeof createChatFolders>;
