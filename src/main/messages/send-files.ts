import { createHash, hash, randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { rm, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { isLocalChat } from '../../shared/messages/chats.ts';
import type { StoredFile, StoredMessage } from '../../shared/messages/kinds.ts';
import { codeOf } from '../disk/errors.ts';
import { askFar } from '../disk/far-folder.ts';
import { copyWithChecksum, hashFile, sha256Of } from '../disk/hash.ts';
import { createFreeFile } from '../disk/place.ts';
import { writeThrough } from '../disk/power-cut.ts';
import { retryHeld } from '../disk/replace-file.ts';
import { realNative } from '../library/paths.ts';
import type { UnsentFile } from '../store/data.ts';
import type { ChatFolders } from './chat-folders.ts';
import { isPicture, mimeOf } from './file-types.ts';
import type { FilesDeps } from './files.ts';
import type { Offers } from './offers.ts';
import { makeThumbnail } from './pictures.ts';

/** Turns files into messages. Only the offer travels; the bytes wait here until the others ask for them. */
export function createFileSender(
  deps: Pick<FilesDeps, 'store' | 'send' | 'toPage' | 'onOrigins'> & {
    offers: Pick<Offers, 'hold' | 'register'>;
    onNewFile: (path: string) => void;
  },
  folders: Pick<ChatFolders, 'hold' | 'use'>,
) {
  const { store } = deps;

  async function offer(
    chatId: string,
    path: string,
    size: number,
    more: Partial<StoredFile>,
  ): Promise<StoredFile> {
    const file: StoredFile = {
      fileId: randomUUID(),
      name: basename(path),
      size,
      mime: mimeOf(path),
      fstate: 'done',
      path,
      offer: isLocalChat(chatId) ? undefined : await deps.offers.hold(path, size),
      received: size,
      ...more,
    };
    deps.offers.register(file);
    return file;
  }

  /**
   * The chat's own copy, so that the offer outlives the original; where none can be made, the original has to do.
   * Rejects when another program keeps the original for itself: nobody could fetch it.
   */
  async function keep(
    original: string,
    { atime, mtimeMs }: Stats,
    folder: string,
    onCopy?: (copy: string) => void,
  ) {
    if (dirname(original) !== folder) {
      let copy: string | undefined;
      try {
        copy = await createFreeFile(folder, basename(original));
        onCopy?.(copy);
        deps.onNewFile(copy);
        const sha256 = await copyWithChecksum(original, copy);
        await utimes(copy, atime, (Math.floor(mtimeMs) - 1) / 1000).catch(() => {}); // it follows the original in lists
        await writeThrough(copy);
        return { path: copy, sha256 };
      } catch (error) {
        console.warn('[file] not copied:', codeOf(error));
        if (copy) await rm(copy, { force: true });
      }
    }
    await retryHeld(() => hashFile(createHash('sha256'), original, 1));
    return { path: original, sha256: await sha256Of(original) };
  }

  /** Null for what can't be sent: an empty or unreadable file, or a folder. */
  async function sendFile(
    chatId: string,
    original: string,
    albumId?: string,
    onCopy?: (copy: string) => void,
  ): Promise<StoredMessage | null> {
    const found = await askFar(original, () => stat(original)).catch(() => null);
    if (!found?.isFile() || !found.size) return null;
    const share = async (folder: string) => {
      const kept = await keep(original, found, folder, onCopy).catch(() => null);
      if (!kept) return null;
      const { path, sha256 } = kept;
      // It may have grown while it was copied.
      const { size } = await stat(path).catch(() => found);
      if (!isPicture(path)) {
        // The library knows it by the real path, and tells when that changes: a mapped drive is a folder of its server.
        const real = () => askFar(original, () => realNative(original)).catch(() => original);
        const own = path !== original && { original: await real() };
        return deps.send(chatId, 'file', '', { file: await offer(chatId, path, size, { sha256, ...own }) });
      }
      const thumb = (await makeThumbnail(path)) ?? undefined;
      const file = await offer(chatId, path, size, { sha256, thumb });
      return deps.send(chatId, 'image', '', { file, albumId });
    };
    // The original may lie in the chat's folder, which would otherwise be renamed under it.
    const message = await folders.hold(dirname(original), () => folders.use(chatId, share));
    if (message) deps.onOrigins?.();
    return message;
  }

  /** One after the other, in the order given. Who shuts down meanwhile has the rest sent at the next start. */
  async function sendAll(files: UnsentFile[]): Promise<(StoredMessage | null)[]> {
    const left = new Map(files.map((file): [string, UnsentFile] => [randomUUID(), file]));
    for (const [id, file] of left) store.setUnsent(id, file);
    const settle = (id: string) => {
      left.delete(id);
      store.setUnsent(id, undefined);
    };
    const sent: (StoredMessage | null)[] = [];
    try {
      for (const [id, file] of left) {
        const note = (copy: string) => store.setUnsent(id, { ...file, copy });
        sent.push(await sendFile(file.chatId, file.path, file.albumId, note));
        settle(id);
      }
    } finally {
      for (const id of left.keys()) settle(id);
    }
    return sent;
  }

  /** Null for each that can't be sent. */
  function sendFiles(chatId: string, paths: string[]): Promise<(StoredMessage | null)[]> {
    const albumId = paths.length > 1 ? randomUUID() : undefined;
    return sendAll(paths.map(path => ({ chatId, path, albumId })));
  }

  return {
    sendFile,
    sendFiles,

    /** To be called before anything else is sent, for what an earlier start had no time for. `fail` hears of the rest. */
    async sendLeftOver(fail: (file: UnsentFile) => void): Promise<void> {
      for (const [id, { copy, ...file }] of store.getUnsent()) {
        store.setUnsent(id, undefined);
        if (copy && store.getSentFiles().some(message => message.file.path === copy)) continue;
        if (copy) await rm(copy, { force: true }).catch(() => {});
        // A file that ends the program must not do so at every start.
        const again = file.isSecondTry ? [] : [{ ...file, isSecondTry: true }];
        const [message] = await sendAll(again).catch(() => []);
        if (message) deps.toPage.onMessageNew(message);
        else fail(file);
      }
    },

    /** A picture from the clipboard. Rejects when it can't be saved. */
    sendPicture: (chatId: string, png: Uint8Array): Promise<StoredMessage | null> =>
      folders.use(chatId, async folder => {
        return sendFile(chatId, await save(folder, `clip-${Date.now()}.png`, png));
      }),

    /** Rejects when the recording can't be saved. */
    sendVoice: (chatId: string, recording: Uint8Array, seconds: number): Promise<StoredMessage> =>
      folders.use(chatId, async folder => {
        const path = await save(folder, `voice-${randomUUID()}.webm`, recording);
        const file = await offer(chatId, path, recording.length, {
          mime: 'audio/webm',
          sha256: hash('sha256', recording),
          duration: Math.max(0, Math.round(seconds)),
        });
        return deps.send(chatId, 'voice', '', { file });
      }),
  };
}

async function save(folder: string, name: string, content: Uint8Array): Promise<string> {
  const path = await createFreeFile(folder, name);
  try {
    await writeFile(path, content);
    await writeThrough(path);
    return path;
  } catch (error) {
    await rm(path, { force: true }); // On a full disk it would stay as half a file.
    throw error;
  }
}
