/** The records of conversations: what the back end tells of one goes into its record, or makes it. */
import { AI_ASSISTANT_PEER, ANNOUNCE_CHAT_ID, noteChatId } from '../../shared/messages/chats.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { AiChatInfo, NoteSummary, Unread } from '../../shared/messages/views.ts';
import type { GroupInfo, PeerEntry } from '../../shared/people.ts';
import { colorOf } from '../people.ts';
import { type ChatRecord, findChat, state } from '../state.ts';
import { t } from '../ui/texts.ts';

/** What isn't told stays as it is. */
export type Told = Partial<ChatRecord> & Pick<ChatRecord, 'id' | 'kind' | 'name' | 'color'>;

export function takeChat(told: Told): ChatRecord {
  let chat = findChat(told.id);
  if (chat) Object.assign(chat, told);
  else {
    chat = { online: false, unread: 0, messages: null, preview: null, ...told };
    state.chats.push(chat);
  }
  return chat;
}

/** What waits in a chat, and nothing else any more. */
export const waitingIn = ({ unread, mention, changed, late, newest, seenTs, again }: Unread): Unread => ({
  unread,
  mention,
  changed,
  late,
  newest,
  seenTs,
  again,
});

export const peerToChat = ({ deviceId, avatar, keyChanged, ...peer }: PeerEntry): Told => ({
  id: deviceId,
  kind: 'person',
  name: peer.name,
  color: colorOf(deviceId),
  online: peer.online,
  ip: peer.ip,
  lastSeen: peer.lastSeen,
  code: peer.code,
  bday: peer.bday,
  // Only the list of all colleagues tells of these.
  ...(avatar && { avatar }),
  ...(keyChanged && { keyChanged }),
});

export const groupToChat = (group: GroupInfo): Told => ({
  id: group.groupId,
  kind: 'group',
  name: group.name,
  color: colorOf(group.groupId),
  createdAt: group.createdTs, // a new group stands where it is seen, not below everybody who ever wrote
  members: group.members,
  left: group.left,
  kicked: group.left && !group.hasQuit,
  createdBy: group.createdBy,
  admins: group.admins ?? [],
  gone: group.gone,
  avatar: group.avatar,
});

/** Of a chat whose first message came before its people. Only messages of groups name their sender. */
export const unknownChat = ({ peerId, from }: StoredMessage): Told => ({
  id: peerId,
  color: colorOf(peerId),
  ...(from
    ? { kind: 'group', name: t('group.tempName'), members: [] }
    : { kind: 'person', name: t('peer.unknownDevice') }),
});

export const announceChat = (): Told => ({
  id: ANNOUNCE_CHAT_ID,
  kind: 'announce',
  name: t('announce.channelName'),
  color: 2,
  pinned: true,
});

export const aiChatOf = (chat: AiChatInfo): Told => ({
  id: chat.id,
  kind: 'assistant',
  name: chat.name || t(chat.id === AI_ASSISTANT_PEER ? 'ai.assistantName' : 'ai.newChat'),
  color: 6,
  aiUnnamed: !chat.name,
  createdAt: chat.ts,
});

export const noteToChat = (note: NoteSummary): Told => ({
  id: noteChatId(note.id),
  kind: 'note',
  name: note.name,
  color: 5,
  note,
});
