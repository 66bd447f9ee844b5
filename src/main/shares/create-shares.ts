import { join } from 'node:path';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { PeerInfo } from '../../shared/people.ts';
import { realFolder } from '../disk/far-folder.ts';
import type { SaveWatch } from '../disk/saved-file.ts';
import type { Chat } from '../lan/chat.ts';
import type { FileTransfer } from '../lan/file-channel.ts';
import type { FilesManager } from '../library/manager.ts';
import type { DownloadFolder } from '../messages/download-folder.ts';
import type { Names } from '../messages/names.ts';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';
import { createShareLog } from './log.ts';
import { createShareConfig } from './own/config-store.ts';
import { shareOperations } from './own/operations.ts';
import { createShareServer } from './own/server.ts';
import { createRemote } from './remote/operations.ts';

/** Documents that colleagues let each other read, with the chat and the page that they work for. */
export function createShares(deps: {
  platform: Pick<Platform, 'folders' | 'pickFolder'>;
  store: Store;
  chat: Pick<Chat, 'isAnother' | 'isShutOut' | 'warnKeyChanged'>;
  transfer: Pick<FileTransfer, 'setOpHook'>;
  getPeer: (deviceId: string) => PeerInfo | undefined;
  names: Pick<Names, 'peerName'>;
  toPage: Pick<ToPage, 'fm'>;
  watch: SaveWatch;
  getSelf: () => { deviceId: string };
  tlsOpts: { key: string; cert: string };
  downloads: Pick<DownloadFolder, 'current' | 'all'>;
  library: Pick<FilesManager, 'recv' | 'locate' | 'originsChanged'>;
}) {
  const { platform, store, chat, toPage } = deps;
  const { userData, home, exe } = platform.folders;
  const peerName = (deviceId: string) => store.getPeer(deviceId)?.name ?? '';
  const log = createShareLog({ dataDir: userData });
  const config = createShareConfig({
    dataDir: userData,
    home,
    extraForbidden: [exe],
    watch: deps.watch,
    onChange: () => void server.revoke(),
  });
  const chatFiles = () =>
    Promise.all(deps.downloads.all().map(async folder => (await realFolder(folder)) ?? folder));
  const server = createShareServer({
    log,
    chatFiles,
    peerName,
    config: config.get,
    isForbidden: config.isForbidden,
    getFingerprint: deviceId => store.getFingerprint(deviceId),
    isShutOut: chat.isShutOut,
    warnKeyChanged: chat.warnKeyChanged,
    access: {
      isKnownPeer: deviceId => !!store.getPeer(deviceId),
      groupMembers(groupId) {
        const group = store.getGroup(groupId);
        return group && !group.left && !group.pendingInfo
          ? group.members.map(({ deviceId }) => deviceId)
          : null;
      },
    },
    onApprovalRequest: toPage.fm.share.onRequest,
    onActivity: toPage.fm.share.onActivity,
  });
  deps.transfer.setOpHook(server);

  const remote = createRemote({
    ...deps,
    log,
    peerName,
    isShutOut: chat.isShutOut,
    isAnother: chat.isAnother,
    onKeyMismatch: chat.warnKeyChanged,
    tls: deps.tlsOpts,
    selfId: () => deps.getSelf().deviceId,
    downloadDir: deps.downloads.current,
    tmpDir: join(userData, 'share-tmp'),
  });
  remote.startSweeper();

  return {
    share: shareOperations({ ...deps, chatFiles, config, server, log }),
    remote: remote.operations,
    /** To be called when rights may have changed, of one device or of all. */
    revoke: (deviceId?: string) => void server.revoke(deviceId),
    stop(): void {
      server.stop();
      remote.stop();
      log.close();
    },
  };
}
