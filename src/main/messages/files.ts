import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { FmMove } from '../../shared/bridge/library.ts';
import { fileOf, type StoredFile, type StoredMessage } from '../../shared/messages/kinds.ts';
import type { PeerInfo } from '../../shared/people.ts';
import { askFar, isThere } from '../disk/far-folder.ts';
import { sha256Of } from '../disk/hash.ts';
import type { Chat } from '../lan/chat.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import { norm } from '../library/paths.ts';
import type { MediaFile, MediaPart } from '../platform/types.ts';
import type { Store } from '../store/store.ts';
import { createChatFolders } from './chat-folders.ts';
import { createDownloads } from './downloads.ts';
import { isPicture } from './file-types.ts';
import type { Names } from './names.ts';
import { createOffers } from './offers.ts';
import { createPreviews, drawable } from './previews.ts';
import type { SendStructured } from './send.ts';
import { createFileSender } from './send-files.ts';

export interface FilesDeps {
  store: Store;
  chat: Pick<Chat, 'isAnother' | 'isColleague' | 'sendFileDone' | 'warnKeyChanged'>;
  transfer: FileTransfer;
  send: SendStructured;
  getPeer: (deviceId: string) => PeerInfo | undefined;
  names: Names;
  downloadDir: () => string;
  now: () => number;
  /** Shown for a picture that can't be drawn, or that nobody should try to. */
  noPicture: string;
  toPage: Pick<ToPage, 'onFileUpdate' | 'onFileProgress' | 'onMessageNew'>;
  /** For `createChatFolders`. */
  hasEdits: () => boolean;
  onMoved: (from: string, to: string) => void;
  /** A file was sent or has arrived; the document library shows where its files came from. */
  onOrigins?: () => void;
}

/** Old messages may tell no more than the size of what was sent. */
export const isEdited = (sent: StoredFile, now: Pick<StoredFile, 'size' | 'sha256'>): boolean =>
  now.size !== sent.size || (!!sent.sha256 && now.sha256 !== sent.sha256);

/** Files, pictures and voice clips of the chats. */
export function createFiles(deps: FilesDeps) {
  const { store } = deps;
  const offers = createOffers(deps);
  const folders = createChatFolders({ ...deps, offers, chatName: deps.names.chatName });

  const previews = createPreviews(join(store.thumbsDir, 'previews'));

  function thumbnail({ thumb }: StoredFile): MediaFile | null {
    if (!thumb?.startsWith('file:')) return null;
    const path = fileURLToPath(thumb);
    return dirname(path) === store.thumbsDir ? { path, type: 'image/jpeg' } : null;
  }

  /** The path of a message's file, when one still lies there. Else a received one can be fetched again. */
  async function pathOf(messageId: string): Promise<string | null> {
    const message = store.getById(messageId);
    const path = fileOf(message)?.path;
    if (!message || !path) return null;
    // Whoever opens a file of a server that doesn't answer is told so by the system.
    if (await isThere(path).catch(() => true)) return path;
    if (message.out || fileOf(message)?.fstate !== 'done') return null;
    // The whole folder may be gone with its drive, and come back.
    if (!(await isThere(dirname(dirname(path))).catch(() => false))) return null;
    offerAgain(message);
    return null;
  }

  function offerAgain({ id, peerId }: Pick<StoredMessage, 'id' | 'peerId'>): void {
    const file = fileOf(store.updateFile(id, { fstate: 'offered', received: 0, path: undefined }));
    if (file) deps.toPage.onFileUpdate({ id, peerId, file });
  }

  /** Colleagues still get what is held for them, and nothing else. */
  function forgetPlace({ id, peerId }: StoredMessage): void {
    const file = fileOf(store.updateFile(id, { path: undefined }));
    if (!file) return;
    if (file.offer) offers.register(file);
    else void offers.withdraw(file);
    deps.toPage.onFileUpdate({ id, peerId, file });
  }

  /**
   * A new file has got a name that was free. Where the user had deleted another one of that name, its message would show
   * the new one in its place.
   */
  function onNewFile(path: string): void {
    const key = norm(path);
    store.leftFiles.forget(path);
    for (const message of store.getFileMessages()) {
      if (message.file.fstate !== 'done' || norm(message.file.path ?? '') !== key) continue;
      if (message.out) forgetPlace(message);
      else offerAgain(message);
    }
  }

  return {
    ...createFileSender({ ...deps, offers, onNewFile }, folders),
    ...createDownloads({ ...deps, onNewFile }, folders),
    offers,
    pathOf,

    /** When somebody has worked on a message's file since it was sent; null for what is as it was. */
    async editedTs(messageId: string): Promise<number | null> {
      const file = fileOf(store.getById(messageId));
      if (file?.fstate !== 'done' || !file.path) return null;
      const { path } = file;
      const { size, mtimeMs } = await askFar(path, () => stat(path));
      const sha256 = size === file.size && file.sha256 ? await sha256Of(path) : undefined;
      return isEdited(file, { size, sha256 }) ? mtimeMs : null;
    },

    /** Documents have been renamed or filed away, and their messages find them there. */
    moved(moved: readonly FmMove[]): void {
      if (folders.follow(moved)) deps.onOrigins?.();
    },

    /**
     * For `openWindow`: what a picture, a voice clip or a thumbnail is drawn from. The type never comes from a peer,
     * who could otherwise have a page served to ours.
     */
    async media(messageId: string, part: MediaPart): Promise<MediaFile | null> {
      const message = store.getById(messageId);
      const file = fileOf(message);
      if (!message || !file) return null;
      if (part === 'thumb') return thumbnail(file);
      if (file.fstate !== 'done') return null;
      if (!file.path) return thumbnail(file);
      // The user has tidied up, or the file server is down.
      if (!(await isThere(file.path).catch(() => false))) {
        if (part === 'file') await pathOf(messageId); // whoever looks closely may want to have it again
        return thumbnail(file);
      }
      if (message.kind === 'voice') return { path: file.path, type: 'audio/webm' };
      if (!isPicture(file.path)) return null;
      const picture = part === 'preview' ? await previews.of(file.path) : await drawable(file.path);
      return picture ?? thumbnail(file) ?? { path: deps.noPicture, type: 'image/svg+xml' };
    },
  };
}
export type Files = ReturnType<typeof createFiles>;
