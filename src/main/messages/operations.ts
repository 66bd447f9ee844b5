import type { Handlers } from '../../shared/bridge/entry.ts';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { messages } from '../../shared/bridge/messages.ts';
import type { Chat } from '../lan/chat.ts';
import type { Discovery } from '../lan/discovery.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import type { DeviceIdentity } from '../lan/identity.ts';
import type { Platform } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Notifications } from '../shell/notifications.ts';
import type { Store } from '../store/store.ts';
import type { Files } from './files.ts';
import type { Names } from './names.ts';

export interface MessageDeps {
  store: Store;
  chat: Chat;
  discovery: Discovery;
  transfer: FileTransfer;
  files: Files;
  names: Names;
  getSelf: () => DeviceIdentity;
  platform: Pick<Platform, 'pickFiles' | 'openPath' | 'reveal' | 'captureSources'>;
  /** Lets the user choose a picture and answers it as a small square, or null. */
  pickAvatar: () => Promise<string | null>;
  notifications: Pick<Notifications, 'notifyMissedCall'>;
  t: Translate;
  toPage: ToPage;
  now: () => number;
}

/** Everything that the page asks of chats, groups, files, shared items, notes and calls. */
export function messageOperations(_deps: MessageDeps): Handlers<typeof messages> {
  throw new Error('The operations are being built');
}
