import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ToPage } from '../../shared/bridge/index.ts';
import { fileOf, type StoredFile } from '../../shared/messages/kinds.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { Chat } from '../lan/chat.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import type { MediaFile, MediaPart } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';
import { createChatFolders } from './chat-folders.ts';
import { createDownloads } from './downloads.ts';
import { isPicture } from './file-types.ts';
import type { Names } from './names.ts';
import { createPreviews, drawable } from './previews.ts';
import type { SendStructured } from './send.ts';
import { createFileSender } from './send-files.ts';

export interface FilesDeps {
  store: Store;
  chat: Pick<Chat, 'sendFileDone' | 'warnKeyChanged'>;
  transfer: FileTransfer;
  send: SendStructured;
  getPeer: (deviceId: string) => PeerInfo | undefined;
  names: Names;
  downloadDir: () => string;
  /** Shown for a picture that can't be drawn, or that nobody should try to. */
  noPicture: string;
  t: Translate;
  toPage: Pick<ToPage, 'onFileUpdate' | 'onFileProgress'>;
  /** A file was sent or has arrived; the document library shows where its files came from. */
  onOrigins?: () => void;
}

/** Files, pictures and voice clips of the chats. */
export function createFiles(deps: FilesDeps) {
  const { store, transfer } = deps;
  const folders = createChatFolders({ ...deps, chatName: deps.names.chatName });

  const previews = createPreviews(join(store.thumbsDir, 'previews'));

  function thumbnail({ thumb }: StoredFile): MediaFile | null {
    if (!thumb?.startsWith('file:')) return null;
    const path = fileURLToPath(thumb);
    return dirname(path) === store.thumbsDir ? { path, type: 'image/jpeg' } : null;
  }

  return {
    ...createFileSender(deps, folders),
    acceptFile: createDownloads(deps, folders),

    /** At start-up: everything sent earlier can be fetched again. */
    offerAgain(): void {
      for (const { fileId, path, size } of store.getSentFiles()) transfer.register(fileId, path, size);
    },

    /** The path of a message's file, when one still lies there. */
    pathOf(messageId: string): string | null {
      const path = fileOf(store.getById(messageId))?.path;
      return path && existsSync(path) ? path : null;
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
      if (!file.path || file.fstate !== 'done') return null;
      if (!existsSync(file.path)) return thumbnail(file); // the user has tidied up
      if (message.kind === 'voice') return { path: file.path, type: 'audio/webm' };
      if (!isPicture(file.path)) return null;
      const picture = part === 'preview' ? await previews.of(file.path) : await drawable(file.path);
      return picture ?? thumbnail(file) ?? { path: deps.noPicture, type: 'image/svg+xml' };
    },
  };
}
export type Files = ReturnType<typeof createFiles>;
