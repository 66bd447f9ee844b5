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

  /** Where a message's file lies. Of a received one that may be the copy which the user keeps, once no other is left. */
  async function placeOf(messageId: string): Promise<string | null> {
    const { path, fstate } = fileOf(store.getById(messageId)) ?? {};
    if (!path) return null;
    // Whoever opens a file of a server that doesn't answer is told so by the system.
    if (await isThere(path).catch(() => true)) return path;
    for (const copy of fstate === 'done' ? store.leftFiles.keptOf(messageId) : []) {
      if (!(await isThere(copy).catch(() => false))) continue;
      store.updateFile(messageId, { path: copy });
      return copy;
    }
    return null;
  }

  /** The same, but a received file that is gone can be fetched again. */
  async function pathOf(messageId: string): Promise<string | null> {
    const found = await placeOf(messageId);
    const message = store.getById(messageId);
    const { path, fstate } = fileOf(message) ?? {};
    if (found || !message || !path || message.out || fstate !== 'done') return found;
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
      const [copy] = store.leftFiles.keptOf(message.id);
      if (message.out) forgetPlace(message);
      else if (copy) store.updateFile(message.id, { path: copy });
      else offerAgain(message);
    }
  }

  return {
    ...createFileSender({ ...deps, offers, onNewFile }, folders),
    ...createDownloads({ ...deps, onNewFile }, folders),
    offers,
    placeOf,
    pathOf,

    /** When somebody has worked on a message's file since it was sent, or on a kept copy; null for what is as it was. */
    async editedTs(messageId: string, copy = ''): Promise<number | null> {
      const file = fileOf(store.getById(messageId));
      const kept = store.leftFiles.keptOf(messageId).find(path => norm(path) === norm(copy));
      const path = file?.fstate === 'done' && (kept ?? (await placeOf(messageId)));
      if (!path) return null;
      const { size, mtimeMs } = await askFar(path, () => stat(path));
      const sha256 = size === file.size && file.sha256 ? await sha256Of(path) : undefined;
      return isEdited(file, { size, sha256 }) ? mtimeMs : null;
    },

    /** Documents have been renamed or filed away, and their messages find them there. */
    moved(moved: readonly FmMove[]): void {
      if (folders.follow(moved)) deps.onOrigins?.();
    },

    /** The user has put a copy of a received file into a folder of their own. It belongs to the same message. */
    kept({ from, to }: FmMove): void {
      onNewFile(to);
      const message = store.getFileMessages().find(({ out, file }) => !out && file.path === from);
      if (!message) return;
      store.leftFiles.keep(message, to);
      deps.onOrigins?.();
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
      let { path } = file;
      if (!path) return thumbnail(file);
      // The user has tidied up, or the file server is down.
      if (!(await isThere(path).catch(() => false))) {
        // Whoever looks closely may want to have it again.
        const other = part === 'file' ? await pathOf(messageId) : null;
        if (!other || other === path) return thumbnail(file);
        path = other;
      }
      if (message.kind === 'voice') return { path, type: 'audio/webm' };
      if (!isPicture(path)) return null;
      const picture = part === 'preview' ? await previews.of(path) : await drawable(path);
      return picture ?? thumbnail(file) ?? { path: deps.noPicture, type: 'image/svg+xml' };
    },
  };
}
export type Files = ReturnType<typeof createFiles>;
