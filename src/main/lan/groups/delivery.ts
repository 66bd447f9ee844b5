import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { latest } from '../../../shared/messages/log.ts';
import { isGroupAdmin } from '../../../shared/people.ts';
import { idOfAuthor, type Messages } from '../messages/messages.ts';
import { ageOf, type Channel, sentBody } from '../packets.ts';
import type { GroupBook } from './book.ts';
import { lists } from './records.ts';

/** Brings each member what they lack of a group: its record, its notebook, and what this device's user has written. */
export function createGroupDelivery(
  { store, getSelf, getPeer, now, pack, post }: Channel,
  { flushChat }: Messages,
  { invite, sharedWith }: GroupBook,
) {
  const messageFrame = (message: StoredMessage) => {
    const body = sentBody(message, store);
    return pack('GROUP_MSG', {
      id: idOfAuthor(message.id),
      groupId: message.peerId,
      fromName: getSelf().name,
      ts: message.ts,
      age: ageOf(message, now()),
      body: message.out ? body : { ...body, forwardedFrom: body.forwardedFrom ?? message.senderName },
    });
  };

  /** They may have been let in while they were away, and would take the first messages for history. */
  const mayBeNew = (groupId: string, member: string) =>
    !store.hasReached(groupId, member) && store.getPending(groupId, member).length > 0;

  /** Administrators hand a member that came back the record it may have missed. Whoever has none yet asks for it. */
  function inviteAgain(peerId: string): void {
    for (const { groupId, pendingInfo, createdBy } of store.getGroups())
      if (pendingInfo && createdBy === peerId) post([peerId], pack('GROUP_INFO_REQ', { groupId }));
    for (const group of sharedWith(peerId)) {
      if (!isGroupAdmin(group, getSelf().deviceId) && !mayBeNew(group.groupId, peerId)) continue;
      post([peerId], invite(group));
      handOverNotebook(group.groupId, peerId);
    }
  }

  /**
   * Each author sends the own messages to a new member, but whoever wrote the notebook last may be away, and what the
   * new member saved would replace everyone's text. A copy that comes later is dropped by its id.
   */
  function handOverNotebook(groupId: string, memberId: string): void {
    const text = latest(store.getOfKind(groupId, 'note-update'));
    if (text) post([memberId], messageFrame(text));
  }

  /** The author of each message sends it, also to members who joined later; false when the member can't be reached. */
  async function flushGroupsTo(peerId: string): Promise<boolean> {
    const left = store.getGroups().filter(group => group.hasQuit && lists(group, peerId));
    for (const { groupId } of [...sharedWith(peerId), ...left])
      if (!(await flushGroup(groupId, peerId))) return false;
    return true;
  }

  async function flushToPresent(groupId: string, members: string[]): Promise<void> {
    const present = members.filter(member => getPeer(member)?.online);
    await Promise.all(present.map(member => flushGroup(groupId, member)));
  }

  /**
   * Whoever is given a task may have come after somebody left who had made or changed it, and nobody else would send that.
   * A copy is dropped by its id.
   */
  function writtenByLeavers(message: StoredMessage, member: string): StoredMessage[] {
    if (message.kind !== 'task-update' || message.taskUpdate.assignee !== member) return [];
    const { taskId } = message.taskUpdate;
    const group = store.getGroup(message.peerId);
    return [
      ...store.getOfKind(message.peerId, 'task').filter(({ task }) => task.taskId === taskId),
      ...store
        .getOfKind(message.peerId, 'task-update')
        .filter(({ taskUpdate }) => taskUpdate.taskId === taskId),
    ].filter(({ from, deleted }) => from && !deleted && group && !lists(group, from));
  }

  const flushGroup = (groupId: string, member: string) =>
    flushChat(groupId, member, message =>
      Buffer.concat([...writtenByLeavers(message, member), message].map(messageFrame)),
    );

  return { inviteAgain, handOverNotebook, flushGroupsTo, flushToPresent };
}
export type GroupDelivery = ReturnType<typeof createGroupDelivery>;
