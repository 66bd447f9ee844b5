import type { EventEmitter } from 'node:events';
import type { ToPage } from '../../shared/bridge/index.ts';
import { keep } from '../../shared/maps.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { fpShort, type PeerInfo } from '../../shared/people.ts';
import type { Chat } from '../lan/chat.ts';
import type { Discovery } from '../lan/discovery/discovery.ts';
import { createNewcomers, type NewcomerStore } from '../lan/discovery/newcomers.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import type { Notifications } from '../shell/notices/notifications.ts';
import type { Reminders } from '../shell/notices/reminders.ts';
import type { MainWindow } from '../shell/window/main-window.ts';
import type { Store } from '../store/store.ts';
import type { Arrivals } from './arrivals.ts';
import { keepCall } from './call-operations.ts';
import type { Files } from './files.ts';
import { createUnheardCalls } from './unheard-calls.ts';

/** A caller who hangs up and tries again doesn't bring the window up each time. */
const CALL_WINDOW_GAP_MS = 5_000;
/** Callers can be made up, certificate and all, so those whom this user has never written to share one pause. */
const STRANGERS_GAP_MS = 60_000;
const MAX_CALLERS = 256;
const MAX_ALBUMS = 256;

/** Passes what the network reports to the page, and lets the rest of the back end act on it. */
export function wireEvents(deps: {
  chat: Chat;
  discovery: Pick<EventEmitter<{ peer: [peer: PeerInfo] }>, 'on'> & Pick<Discovery, 'forget'>;
  store: Pick<
    Store,
    'getPeer' | 'getCode' | 'upsertPeer' | 'deletePeer' | 'getPeerAvatar' | 'setPeerAvatar'
  > &
    NewcomerStore;
  toPage: ToPage;
  notifications: Notifications;
  reminders: Pick<Reminders, 'follow'>;
  arrivals: Pick<Arrivals, 'arrived' | 'changed' | 'isBack' | 'takenBack'>;
  files: Pick<Files, 'dropPart'>;
  transfer: Pick<FileTransfer, 'recheck'>;
  window: Pick<MainWindow, 'attended' | 'raiseUnasked' | 'flash' | 'hears'>;
  now: () => number;
  /** A document no longer belongs to a message. */
  onOrigins?: () => void;
  /** A new text waits for its embedding. */
  onText?: () => void;
  /** Rights may have changed, of one device or of all. */
  revokeShares?: (deviceId?: string) => void;
}) {
  const { chat, store, toPage, notifications, window } = deps;

  const newcomers = createNewcomers({
    store,
    forget(deviceId) {
      chat.peerGone(deviceId);
      deps.discovery.forget(deviceId);
      store.deletePeer(deviceId);
      toPage.onPeerForgotten({ deviceId });
    },
  });
  deps.discovery.on('peer', peer => {
    store.upsertPeer(peer);
    newcomers.greeted(peer);
    toPage.onPeerUpdated({
      ...peer,
      avatar: store.getPeerAvatar(peer.deviceId)?.data,
      code: store.getCode(peer.deviceId),
    });
    chat.peerChanged(peer);
    if (peer.online) notifications.checkBirthday(peer);
    else unheardCalls.end(peer.deviceId);
  });

  /** Pictures that were sent together are one piece of news. */
  const albums = new Set<string>();
  function isMoreOfAlbum({ albumId }: StoredMessage): boolean {
    if (albumId === undefined || albums.has(albumId)) return albumId !== undefined;
    if (albums.size >= MAX_ALBUMS) albums.clear();
    albums.add(albumId);
    return false;
  }

  chat.on('message', (message, meta) => {
    toPage.onMessageNew(message);
    deps.arrivals.arrived(message, meta?.synced);
    if (!meta?.synced && !isMoreOfAlbum(message)) notifications.notify(message);
    if (message.kind === 'text' && message.text) deps.onText?.();
  });
  chat.on('back', ({ deviceId }) => deps.arrivals.isBack(deviceId));
  chat.on('state', toPage.onMessageState);
  chat.on('typing', toPage.onTyping);
  chat.on('file-update', toPage.onFileUpdate);
  chat.on('deleted', (message, file) => {
    toPage.onMessageDeleted(message);
    deps.arrivals.takenBack(message, notifications.notifyRecalled(message.id));
    deps.reminders.follow(message.id);
    if (!file) return;
    void deps.files.dropPart(file);
    deps.onOrigins?.();
  });
  chat.on('edited', edit => {
    toPage.onMessageEdited(edit);
    deps.reminders.follow(edit.id);
    deps.arrivals.changed(edit);
  });
  chat.on('pinned', toPage.onPinned);
  chat.on('avatar', ({ deviceId, hash, data }) => {
    store.setPeerAvatar(deviceId, hash, data);
    toPage.onPeerAvatar({ deviceId, avatar: data });
  });
  chat.on('met', ({ deviceId, fingerprint }) => toPage.onPeerMet({ deviceId, code: fpShort(fingerprint) }));
  chat.on('group', group => {
    toPage.onGroupUpdated(group);
    deps.revokeShares?.(); // membership opens shares
    deps.transfer.recheck(); // and the files of the group
  });
  chat.on('group-gone', ({ groupId }) => toPage.onPeerForgotten({ deviceId: groupId }));
  chat.on('kicked', ({ groupId, groupName }) => {
    toPage.onGroupKicked({ groupId, groupName });
    notifications.notifyKicked(groupId, groupName);
  });
  chat.on('key-changed', ({ deviceId }) => {
    toPage.onKeyChanged({ deviceId });
    deps.revokeShares?.(deviceId);
    notifications.notifyKeyChanged(deviceId);
  });

  const shownAt = new Map<string, number>();
  /** Whether this call may bring the window up. */
  function mayShow(deviceId: string): boolean {
    const now = deps.now();
    const isColleague = chat.isColleague(deviceId);
    const caller = isColleague ? (store.getFingerprint(deviceId) ?? deviceId) : '';
    const gap = isColleague ? CALL_WINDOW_GAP_MS : STRANGERS_GAP_MS;
    // A clock that was set back must not silence anybody for hours.
    if (Math.abs(now - (shownAt.get(caller) ?? -Infinity)) < gap) return false;
    keep(shownAt, caller, now, MAX_CALLERS);
    return true;
  }

  /** A closed window needs its page first, and the signals behind an offer must not overtake it. */
  let pageReady = Promise.resolve();
  chat.on('call-signal', signal => {
    if (signal.type === 'CALL_OFFER' && mayShow(signal.from)) {
      if (!window.attended()) pageReady = pageReady.then(window.raiseUnasked);
      window.flash();
    }
    void pageReady.then(() => {
      if (window.hears()) toPage.onCallSignal(signal);
      else if (store.getPeer(signal.from)) unheardCalls.onSignal(signal);
    });
  });

  /** The window is closed and may not come up, or can't. */
  const unheardCalls = createUnheardCalls({
    pass: toPage.onCallSignal,
    ringing: notifications.notifyCall,
    missed: ({ from, callId }) => keepCall(deps, from, false, { callId, status: 'missed' }),
  });
  return { unheardCalls };
}
