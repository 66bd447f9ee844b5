import { createHash } from 'node:crypto';
import { rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { FileRefusal } from '../../shared/bridge/messages.ts';
import { categoryOf } from '../../shared/file-formats.ts';
import { fileOf, type StoredFile, type StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { codeOf } from '../disk/errors.ts';
import { askFar, isThere } from '../disk/far-folder.ts';
import { hashFile } from '../disk/hash.ts';
import { markWeb } from '../disk/mark-of-the-web.ts';
import { createFreeFile, moveTo, takeFreeName } from '../disk/place.ts';
import { soundLength, writeThrough } from '../disk/power-cut.ts';
import { freeBytes, isDiskFull, SPARE_BYTES } from '../disk/room.ts';
import { DownloadError } from '../lan/file-channel.ts';
import { norm } from '../library/paths.ts';
import { CodedError } from '../refusal.ts';
import type { ChatFolders } from './chat-folders.ts';
import type { FilesDeps } from './files.ts';

/** Behind the name of a file that isn't all here. */
const PART = '.part';

/** Not so programs, scripts, shortcuts and archives. Office files may have macros, without which some are of no use. */
const isDocument = (name: string) => !!categoryOf(name) || /\.(docm|xls[bm]|pptm)$/i.test(name);

const refusal = (code: FileRefusal) => new CodedError(code);

function refusalOf(error: unknown): CodedError<FileRefusal> {
  if (error instanceof CodedError) return error;
  console.error('[file] disk', codeOf(error));
  return refusal(isDiskFull(error) ? 'diskFull' : 'notSaved');
}

/**
 * Fetches offered files into the chat's folder. What was interrupted goes on from where it was. `acceptFile` settles
 * when the file is complete and checked, and rejects with a `FileRefusal`.
 */
export function createDownloads(
  deps: Pick<FilesDeps, 'store' | 'chat' | 'transfer' | 'getPeer' | 'toPage' | 'onOrigins'> & {
    onNewFile: (path: string) => void;
  },
  folders: Pick<ChatFolders, 'follow' | 'hold' | 'use'>,
) {
  const { store, chat } = deps;
  const running = new Map<string, Promise<void>>();

  function acceptFile(messageId: string): Promise<void> {
    // Asked for twice, by the page and by the user, a file still comes once.
    const download =
      running.get(messageId) ??
      accept(messageId)
        .catch(error => Promise.reject(refusalOf(error)))
        .finally(() => running.delete(messageId));
    running.set(messageId, download);
    return download;
  }

  async function accept(messageId: string): Promise<void> {
    const message = store.getById(messageId);
    const { fstate, path } = fileOf(message) ?? {};
    if (!message || message.out || !fstate) throw refusal('notFound');
    // The user has clicked just when it had come by itself.
    if (fstate === 'done' && path && (await isThere(path).catch(() => true))) return;
    if (store.getGroup(message.peerId)?.left) throw refusal('notMember');
    const sender = deps.getPeer(message.from ?? message.peerId);
    if (!sender?.online) throw refusal('senderOffline');
    const { deviceId, ip, filePort: port } = sender;
    if (!port) throw refusal('senderOldVersion');

    await folders.use(message.peerId, async folder => {
      const file = fileOf(message)!; // read only now, since its folder may just have been renamed
      const target = (await begun(message.id, file)) ?? {
        savePath: await createFreeFile(folder, file.name + PART),
        resumeFrom: 0,
      };
      await folders.hold(dirname(target.savePath), () =>
        fetch(message, file, { deviceId, ip, port, ...target }),
      );
    });
    chat.sendFileDone(deviceId, message.id);
    deps.onOrigins?.();
  }

  /** Where the user deleted a partial file, another message's may have got its name. */
  const isOfAnother = (id: string, path: string) =>
    store.getFileMessages().some(other => other.id !== id && norm(other.file.path ?? '') === norm(path));

  /** The partial file of an earlier attempt, and how much of it is good. */
  async function begun(id: string, { path, received }: StoredFile) {
    if (!path?.endsWith(PART) || isOfAnother(id, path)) return null;
    const resumeFrom = await askFar(path, () => soundLength(path, received)).catch(() => null);
    return resumeFrom === null ? null : { savePath: path, resumeFrom };
  }

  function reasonOf(
    { fault, received, shown, cause }: DownloadError,
    { deviceId, resumeFrom }: { deviceId: string; resumeFrom: number },
  ): CodedError<FileRefusal> {
    if (fault === 'disk') return refusalOf(cause);
    console.error('[file]', fault, codeOf(cause));
    if (fault === 'key-changed') {
      if (chat.isAnother(deviceId, shown)) return refusal('senderOffline');
      chat.warnKeyChanged(deviceId);
      return refusal('keyChanged');
    }
    // Who no longer has the file hangs up without a word.
    return refusal(fault === 'incomplete' && received === resumeFrom ? 'changed' : 'interrupted');
  }

  async function fetch(
    message: StoredMessage,
    { fileId, name, size, sha256 }: StoredFile,
    source: { deviceId: string; ip: string; port: number; savePath: string; resumeFrom: number },
  ): Promise<void> {
    const { id, peerId } = message;
    const { deviceId, savePath, resumeFrom } = source;
    /** Not so once it was recalled or deleted. */
    const isWanted = () => !!fileOf(store.getById(id));
    const update = (patch: Partial<StoredFile>) => {
      const file = fileOf(store.updateFile(id, patch));
      if (file) deps.toPage.onFileUpdate({ id, peerId, file });
    };
    const fail = async (reason: CodedError<FileRefusal>, received: number) => {
      if (!received || !isWanted()) await remove(savePath);
      update({ fstate: 'failed', received, path: received ? savePath : undefined });
      throw isWanted() ? reason : refusal('notFound');
    };

    update({ fstate: 'downloading', path: savePath });
    const expectFp = store.getFingerprint(deviceId);
    if (!expectFp) console.warn('[file] the identity of the sender is not verified:', deviceId);
    const hash = sha256 ? createHash('sha256') : undefined;
    try {
      const missing = size - resumeFrom;
      const free = await freeBytes(dirname(savePath));
      // Small ones still come to a disk that is nearly full.
      if (free !== null && free < missing + Math.min(missing, SPARE_BYTES)) throw refusal('diskFull');
      if (hash) await hashFile(hash, savePath, resumeFrom);
      await deps.transfer.download({
        ...source,
        fileId,
        totalSize: size,
        expectFp,
        hash,
        onProgress(received) {
          store.setReceived(id, received);
          deps.toPage.onFileProgress({ id, peerId, received, size });
          return isWanted();
        },
      });
      await writeThrough(savePath);
    } catch (error) {
      if (error instanceof DownloadError) {
        const reason = reasonOf(error, source);
        // What has come would keep messages from being saved.
        return fail(reason, reason.code === 'diskFull' ? 0 : error.received);
      }
      return fail(refusalOf(error), resumeFrom);
    }
    // The network damages nothing, so what came in one piece is what the sender has now.
    if (hash && hash.digest('hex') !== sha256)
      return fail(refusal(resumeFrom ? 'checksumError' : 'changed'), 0);
    if (!isWanted()) return fail(refusal('notFound'), 0);
    // What the user's own colleagues write opens like any other document.
    const isTrusted = !!expectFp && chat.isColleague(deviceId) && isDocument(name);
    if (!isTrusted) await markWeb(savePath);
    // Of two versions, the older one may be fetched last.
    await utimes(savePath, new Date(), new Date(placeTs(message))).catch(() => {});
    const path = await finish(savePath, name).catch(error => fail(refusalOf(error), size));
    deps.onNewFile(path);
    // Under the one that was offered, an earlier version may lie beside it.
    update({ fstate: 'done', received: size, path, name: basename(path), fetchedTs: Date.now() });
  }

  /** Settles also when it can't be: then it is an unused file at worst. */
  const remove = (path: string) => rm(path, { force: true }).catch(() => {});

  /** Until now nobody could take it for the whole file, or change what would be lost. */
  const finish = (savePath: string, name: string): Promise<string> =>
    // A scanner takes its time over a large file.
    takeFreeName(dirname(savePath), name, path => moveTo(savePath, path, 30));

  /**
   * Whether an older version has left a part under the name of the whole file. A document of the user's own may lie
   * there by now, but hardly one of this very length.
   */
  async function isPart(id: string, path: string, { received, size }: StoredFile): Promise<boolean> {
    if (received >= size || isOfAnother(id, path)) return false;
    const found = await askFar(path, () => stat(path)).catch(() => null);
    return found?.size === received;
  }

  return {
    acceptFile,
    /** To be called when a message is gone. What is just being fetched sees to itself. */
    async dropPart({ fstate, path }: StoredFile): Promise<void> {
      if (fstate === 'failed' && path?.endsWith(PART) && !isOfAnother('', path)) await remove(path);
    },
    /**
     * To be called at the start. Older versions gave a part the name of the whole file, and whoever had gone back to
     * one has whole files that are called like parts.
     */
    async correctNames(): Promise<void> {
      for (const { id, out, file } of store.getFileMessages()) {
        const { fstate, path, name } = file;
        if (out || !path) continue;
        const isMarked = path.endsWith(PART);
        let wanted: string | undefined;
        if (fstate === 'done' && isMarked && !name.endsWith(PART)) wanted = name;
        if (fstate === 'failed' && !isMarked && (await isPart(id, path, file)))
          wanted = basename(path) + PART;
        const named = wanted && (await finish(path, wanted).catch(() => null)); // the next start tries again
        if (named) folders.follow([{ from: path, to: named }]);
      }
    },
  };
}
