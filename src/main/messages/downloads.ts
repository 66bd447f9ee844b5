import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileOf, type StoredFile } from '../../shared/messages/kinds.ts';
import { type Download, DownloadError } from '../lan/file-channel.ts';
import { type ChatFolders, createFreeFile } from './chat-folders.ts';
import type { FilesDeps } from './files.ts';
import { hashFile } from './hash.ts';

/** Fetches offered files into the chat's folder. What was interrupted goes on from where it was. */
export function createDownloads(
  deps: Pick<FilesDeps, 'store' | 'chat' | 'transfer' | 'getPeer' | 'names' | 't' | 'toPage' | 'onOrigins'>,
  folders: Pick<ChatFolders, 'hold' | 'use'>,
) {
  const { store, chat, t } = deps;
  const running = new Map<string, Promise<void>>();

  function update(id: string, patch: Partial<StoredFile>): void {
    const message = store.updateFile(id, patch);
    const file = fileOf(message);
    // Without one the message was recalled or deleted meanwhile.
    if (message && file) deps.toPage.onFileUpdate({ id, peerId: message.peerId, file });
  }

  /** How much of an earlier attempt is good: a crash may have lost the file's end or the newest count. */
  async function heldOf(id: string, { path, received }: StoredFile): Promise<number> {
    // Where the user deleted the partial file, another one may have got its name.
    if (!path || store.getFileMessages().some(other => other.id !== id && other.file.path === path)) return 0;
    return Math.min(
      received,
      await stat(path)
        .then(({ size }) => size)
        .catch(() => 0),
    );
  }

  async function fetch(id: string): Promise<void> {
    const message = store.getById(id);
    if (!message || message.out || !fileOf(message)) throw new Error(t('file.notFound'));
    const sender = message.from ?? message.peerId;
    const peer = deps.getPeer(sender);
    if (!peer?.online) throw new Error(t('file.senderOffline'));
    if (!peer.filePort) throw new Error(t('file.senderOldVersion'));
    const source = { ip: peer.ip, port: peer.filePort, expectFp: store.getFingerprint(sender) };
    if (!source.expectFp) console.warn('[file] the identity of the sender is not verified:', sender);

    await folders.use(message.peerId, async folder => {
      const file = fileOf(message)!; // only now, since its folder may just have been renamed
      const resumeFrom = await heldOf(id, file);
      const path = resumeFrom ? file.path! : await createFreeFile(folder, file.name);
      await folders.hold(dirname(path), () => save(id, sender, file, path, { ...source, resumeFrom }));
    });
    chat.sendFileDone(sender, id);
    deps.onOrigins?.();
  }

  async function save(
    id: string,
    sender: string,
    { fileId, size, sha256 }: StoredFile,
    savePath: string,
    source: Pick<Download, 'ip' | 'port' | 'expectFp'> & { resumeFrom: number },
  ): Promise<void> {
    const { peerId } = store.getById(id)!;
    update(id, { fstate: 'downloading', path: savePath });
    const fail = async (received: number, reason: string) => {
      if (!received) await rm(savePath, { force: true }).catch(() => {}); // an empty file at worst
      update(id, { fstate: 'failed', received, path: received ? savePath : undefined });
      throw new Error(reason);
    };

    const hash = sha256 ? createHash('sha256') : undefined;
    try {
      if (hash) await hashFile(hash, savePath, source.resumeFrom);
      await deps.transfer.download({
        ...source,
        fileId,
        savePath,
        totalSize: size,
        hash,
        onProgress(received) {
          store.updateFile(id, { received });
          deps.toPage.onFileProgress({ id, peerId, received, size });
        },
      });
    } catch (error) {
      const { message } = error as Error;
      const received = error instanceof DownloadError ? error.received : source.resumeFrom;
      if (message !== 'key-changed') return fail(received, message);
      chat.warnKeyChanged(sender);
      return fail(received, t('notify.securityBody', { name: deps.names.peerName(sender) }));
    }
    if (hash && hash.digest('hex') !== sha256) return fail(0, t('file.checksumError'));
    update(id, { fstate: 'done', received: size });
  }

  return {
    /** Settles when the file is complete and checked; rejects with a text for the user. */
    acceptFile(messageId: string): Promise<void> {
      const known = running.get(messageId);
      if (known) return known;
      const download = fetch(messageId).finally(() => running.delete(messageId));
      running.set(messageId, download);
      return download;
    },
  };
}
