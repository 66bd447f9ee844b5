import type { ToPage } from '../../shared/bridge/index.ts';
import type { Chat } from '../lan/chat.ts';
import type { Discovery } from '../lan/discovery.ts';
import type { Notifications } from '../shell/notifications.ts';
import type { Store } from '../store/store.ts';

/** Passes what the network reports to the page, and lets the rest of the back end act on it. */
export function wireEvents(_deps: {
  chat: Chat;
  discovery: Discovery;
  store: Store;
  toPage: ToPage;
  notifications: Notifications;
  window: { raise: () => Promise<void>; flash: () => void };
  now: () => number;
  /** A new text waits for its embedding. */
  onText?: () => void;
  /** Rights may have changed, of one device or of all. */
  revokeShares?: (deviceId?: string) => void;
}): void {
  throw new Error('The events are being wired');
}
