import { plainText } from '../../shared/fields.ts';
import type { Message, StoredFile } from '../../shared/messages/kinds.ts';
import { setQuote } from '../../shared/messages/quotes.ts';
import { type GroupInfo, nameAsSeen } from '../../shared/people.ts';
import type { LeftFiles } from './left-files.ts';
import type { MessageLog } from './message-log.ts';
import type { Store } from './store.ts';

/** What older versions kept in a group's record. */
interface OlderGroup extends GroupInfo {
  /** Who had yet to hear that the user left. It was there, and often empty, as soon as they had. */
  untold?: string[];
  /** Who had yet to hear that they were put out. */
  unaware?: string[];
}

/** Works out once what an older version stored in another way, or left undone. */
export function upgradeGroups(store: Pick<Store, 'getGroups' | 'upsertGroup' | 'addUntold'>): void {
  for (const older of store.getGroups() as OlderGroup[]) {
    const { groupId: id, untold, unaware, left, joinedTs } = older;
    const hasQuit = (left && (older.hasQuit || !!untold)) || undefined;
    if (!untold && !unaware && joinedTs !== undefined && hasQuit === older.hasQuit) continue;
    // First: the program may end between the two.
    if (untold?.length) store.addUntold({ topic: 'left', id }, untold);
    if (unaware?.length) store.addUntold({ topic: 'putOut', id }, unaware);
    const group: OlderGroup = { ...older, untold: undefined, unaware: undefined, hasQuit };
    // Made here, or held for so long that nobody noted when it came.
    if (joinedTs === undefined) Object.assign(group, { isVouched: true, joinedTs: older.createdTs });
    store.upsertGroup(group);
  }
}

/** An older version kept names as they were sent, and a stranger could pass for a colleague who is away. */
export function upgradeNames(store: Pick<Store, 'getPeers' | 'upsertPeer'>): void {
  for (const peer of store.getPeers()) {
    const name = nameAsSeen(plainText(peer.name));
    if (name && name !== peer.name) store.upsertPeer({ ...peer, name });
  }
}

/** An older version went on quoting in a pin what had been recalled, also to whoever joined later. */
export function upgradePins(log: MessageLog): void {
  for (const message of log.ofKind('pin')) {
    if (!message.pin.refText || !log.get(message.pin.refId)?.deleted) continue;
    setQuote(message, '');
    log.changed(message);
  }
}

/** An older version noted in a recalled message where its document stays. */
export function upgradeLeftFiles(log: MessageLog, leftFiles: LeftFiles): void {
  const messages = [...log.chats.values()].flatMap(chat => chat.ofKind('file'));
  for (const message of messages as (Message<'file'> & { leftAt?: string })[]) {
    const { leftAt: path } = message;
    if (!path) continue;
    leftFiles.add([{ ...message, deleted: false, file: { path, fstate: 'done' } as StoredFile }], true);
    delete message.leftAt;
    log.changed(message);
  }
}
