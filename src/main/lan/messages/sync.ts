/**
 * History sync: a device asks each peer for what that peer has written since the newest message held here. Everyone
 * answers only for messages of their own.
 */
import { fields, isId, isTime } from '../../../shared/fields.ts';
import { bodyOf, messageFromBody } from '../../../shared/messages/bodies.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { authorOf, placeTs } from '../../../shared/messages/log.ts';
import { othersIn } from '../../../shared/people.ts';
import { MAX_FRAME } from '../connection/frames.ts';
import type { Groups } from '../groups/groups.ts';
import { isPutOut } from '../groups/records.ts';
import type { Channel, Receiver, SyncItem } from '../packets.ts';
import { isSame, type Messages } from './messages.ts';

const SYNC_LIMIT = 200;

export function createSync(
  { store, events, getSelf, getPeer, now, pack, post }: Channel,
  { take, flushPending }: Messages,
  { sharedWith, flushGroupsTo }: Groups,
) {
  /** Asks a peer for what it has written in a group, or to this device. */
  function ask(peerId: string, chatId = peerId): void {
    const peerScope = chatId === peerId ? getSelf().deviceId : chatId;
    post([peerId], pack('SYNC_REQ', { peerScope, sinceTs: store.historyUpTo(chatId, peerId) }));
  }

  function requestSync(peerId: string): void {
    ask(peerId);
    for (const { groupId } of sharedWith(peerId)) ask(peerId, groupId);
  }

  /** A device that has lost its messages hears of its groups only now, and asks for what was written there. */
  const known = new Set(store.getGroups().flatMap(group => (group.pendingInfo ? [] : group.groupId)));
  events.on('group', group => {
    if (group.left || group.pendingInfo || known.has(group.groupId)) return;
    known.add(group.groupId);
    for (const member of othersIn(group, getSelf().deviceId)) ask(member, group.groupId);
  });

  /** The oldest come first, so that the next sync goes on after the newest of them. */
  function syncItemsFor(chatId: string, sinceTs: number, fromName?: string): SyncItem[] {
    const from = getSelf().deviceId;
    return store.getOwnSince(chatId, sinceTs, SYNC_LIMIT).map(message => {
      const body = bodyOf(message);
      if (body.file) delete body.file.thumb;
      return { id: message.id, from, ts: message.ts, age: now() - placeTs(message), body, fromName };
    });
  }

  /**
   * Whether the peer wrote this under its former identity, so that it is here already. While that one is online, the
   * peer has only copied it.
   */
  function isOfFormerSelf(message: StoredMessage): boolean {
    const held = store.getById(message.id);
    return !!held && isSame(held, message) && !getPeer(authorOf(held))?.online;
  }

  const receivers = {
    SYNC_REQ({ peerScope, sinceTs }, from, answer) {
      if (typeof peerScope !== 'string' || typeof sinceTs !== 'number') return;
      const group = store.getGroup(peerScope);
      if (!group && peerScope !== from) return;
      const makeFrame = (isPendingSent: boolean) => {
        const isShared = !group || sharedWith(from).some(({ groupId }) => groupId === peerScope);
        const all = isShared ? syncItemsFor(peerScope, sinceTs, group && getSelf().name) : [];
        // On a connection of its own this answer could overtake them.
        const pending = store.getPending(peerScope, group && from);
        const onTheirWay = new Set(isPendingSent ? pending.map(({ id }) => id) : []);
        const items = all.filter(({ id }) => !onTheirWay.has(id));
        const envelope = pack('SYNC_RES', { peerScope, messages: [] }).length;
        return pack('SYNC_RES', { peerScope, messages: fitting(items, MAX_FRAME - envelope) });
      };
      // What the asker hasn't acknowledged goes ahead as messages: they raise notices there, and history doesn't.
      const resent = group ? flushGroupsTo(from) : flushPending(from);
      resent
        .then(isSent => answer(() => makeFrame(isSent)))
        .catch(error => console.error('[chat] lỗi trả lời đồng bộ cho', from, error));
    },

    SYNC_RES({ peerScope, messages }, from) {
      if (!Array.isArray(messages)) return;
      const group = typeof peerScope === 'string' ? store.getGroup(peerScope) : undefined;
      if (group && isPutOut(group, from)) return;
      const chatId = group?.groupId ?? from;
      const before = store.historyUpTo(chatId, from);
      let last: number | undefined;
      let wereMissing = false;
      for (const item of messages.slice(0, SYNC_LIMIT)) {
        const { id, from: author, ts, age, body, fromName } = fields(item);
        // The certificate speaks for the sender, not for what it says of others.
        if (!isId(id) || !isTime(ts) || author !== from || !body) continue;
        last = ts;
        wereMissing ||= !store.hasMessage(id);
        // Between two the peer's own name says who wrote it.
        const name = group && fromName;
        const message = messageFromBody(id, chatId, from, ts, body, name);
        if (!message || !isOfFormerSelf(message)) take(message, { synced: true }, age);
      }
      store.setHistoryUpTo(chatId, from, last, wereMissing);
      // More may follow behind them.
      if (wereMissing && store.historyUpTo(chatId, from) > before) ask(from, chatId);
    },
  } satisfies Record<string, Receiver>;

  return { receivers, requestSync };
}

/** As many items as one frame can carry. */
function fitting(items: SyncItem[], room: number): SyncItem[] {
  const chosen: SyncItem[] = [];
  let used = 0;
  for (const item of items) {
    const size = Buffer.byteLength(JSON.stringify(item)) + 1;
    if (size > room) continue; // It will never fit, and must not keep back the later ones.
    used += size;
    if (used > room) {
      // The next sync asks for newer ones only, so messages of one time stay together where they can.
      const complete = chosen.filter(({ ts }) => ts < item.ts);
      return complete.length ? complete : chosen;
    }
    chosen.push(item);
  }
  return chosen;
}
