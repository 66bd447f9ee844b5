import type { ToPage } from '../../shared/bridge/index.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { Chat } from '../lan/chat.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import type { MediaFile, MediaPart } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';
import type { Names } from './names.ts';

export interface FilesDeps {
  store: Store;
  chat: Chat;
  transfer: FileTransfer;
  getPeer: (deviceId: string) => PeerInfo | undefined;
  names: Names;
  downloadDir: () => string;
  t: Translate;
  toPage: Pick<ToPage, 'onFileUpdate' | 'onFileProgress'>;
  /** A file was sent or has arrived; the document library shows where its files came from. */
  onOrigins?: () => void;
}

/** Files, pictures and voice clips of the chats: each chat has its folder, which bears the chat's name. */
export interface Files {
  /** At start-up: offers every sent file again, and lets interrupted downloads be taken up. */
  restore(): void;
  /** Null for what can't be sent: an empty or unreadable file, or a folder. */
  sendFile(chatId: string, path: string, albumId?: string): Promise<StoredMessage | null>;
  sendPicture(chatId: string, png: Uint8Array): Promise<StoredMessage | null>;
  sendVoice(chatId: string, recording: Uint8Array, seconds: number): Promise<StoredMessage | null>;
  /** Settles when the file is complete and checked; rejects with a text for the user. */
  acceptFile(messageId: string): Promise<void>;
  /** The path of a message's file, when it still lies there. */
  pathOf(messageId: string): string | null;
  /** For `openWindow`: own and completely downloaded files, and the thumbnails that this device made or keeps. */
  media(messageId: string, part: MediaPart): MediaFile | null;
}

export function createFiles(_deps: FilesDeps): Files {
  throw new Error('The files of the chats are being built');
}
