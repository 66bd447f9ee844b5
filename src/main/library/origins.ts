import type { Names } from '../messages/names.ts';
import { documentOf } from '../store/left-files.ts';
import type { Store } from '../store/store.ts';
import type { FileOrigin } from './deps.ts';

/** Which chat each file came from or went to, told from the files' own lists and not the whole log. */
export function* fileOrigins({
  store,
  names,
}: {
  store: Pick<Store, 'getPeers' | 'getGroups' | 'getOfKind' | 'leftFiles'>;
  names: Pick<Names, 'peerName'>;
}): Generator<FileOrigin> {
  const chats = new Map([
    ...store.getPeers().map(({ deviceId, name }) => [deviceId, name] as const),
    ...store.getGroups().map(({ groupId, name }) => [groupId, name] as const),
  ]);
  const messages = [...chats.keys()].flatMap(chatId => store.getOfKind(chatId, 'file'));
  const documents = messages.flatMap(message => documentOf(message) ?? []);
  for (const document of [...store.leftFiles.all(), ...documents]) {
    const {
      id,
      keptFrom,
      peerId: chatId,
      out,
      from,
      senderName,
      ts,
      path,
      fetchedTs,
      original,
      isRecalled,
    } = document;
    const chatName = chats.get(chatId);
    if (chatName === undefined) continue;
    const peerId = out ? '' : (from ?? chatId);
    const peerName = out ? '' : peerId === chatId ? chatName : names.peerName(peerId, senderName);
    const direction = out ? 'out' : 'in';
    yield {
      path,
      peerId,
      peerName,
      chatId,
      chatName,
      ts,
      direction,
      msgId: keptFrom ?? id,
      ...(fetchedTs && { fetchedTs }),
      ...(keptFrom && { isKept: true }),
      ...(original && { original }),
      ...(isRecalled && { isRecalled }),
    };
  }
}
