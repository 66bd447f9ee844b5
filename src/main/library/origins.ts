import { fileOf, type StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import type { Names } from '../messages/names.ts';
import type { Store } from '../store/store.ts';
import type { FileOrigin } from './deps.ts';

/** The path of a file that was sent or has arrived whole; nothing for pictures, voice clips and what is on its way. */
export function documentPath(message: StoredMessage | undefined): string | undefined {
  const file = fileOf(message);
  if (message?.kind !== 'file' || message.deleted || !file?.path) return;
  return message.out || file.fstate === 'done' ? file.path : undefined;
}

/** Which chat each file came from or went to, told from the files' own lists and not the whole log. */
export function* fileOrigins({
  store,
  names,
}: {
  store: Pick<Store, 'getPeers' | 'getGroups' | 'getOfKind'>;
  names: Pick<Names, 'peerName'>;
}): Generator<FileOrigin> {
  const peers = store.getPeers().map(({ deviceId, name }) => ({ chatId: deviceId, chatName: name }));
  const groups = store.getGroups().map(({ groupId, name }) => ({ chatId: groupId, chatName: name }));
  for (const chat of [...peers, ...groups])
    for (const message of store.getOfKind(chat.chatId, 'file')) {
      const { id: msgId, out, from, senderName, leftAt } = message;
      const path = documentPath(message) ?? leftAt;
      if (!path) continue;
      const peerId = out ? '' : (from ?? message.peerId);
      const isDirect = peerId === chat.chatId;
      const peerName = out ? '' : isDirect ? chat.chatName : names.peerName(peerId, senderName);
      const direction = out ? 'out' : 'in';
      const recalled = leftAt !== undefined && { isRecalled: true as const };
      yield { path, peerId, peerName, ...chat, ts: placeTs(message), direction, msgId, ...recalled };
    }
}
