/**
 * Groups without a server: every member keeps its own copy of the record, a message goes from its author to each other
 * member, and a change travels as the whole new record.
 */

import type { Messages } from '../messages/messages.ts';
import type { Newsroom } from '../messages/news.ts';
import type { Channel } from '../packets.ts';
import { createGroupBook } from './book.ts';
import { createGroupChanges } from './changes.ts';
import { createGroupDelivery } from './delivery.ts';
import { createFalseGroups } from './false-groups.ts';
import { receiveGroups } from './receivers.ts';
import { createGroupRights } from './rights.ts';

export function createGroups(channel: Channel, messages: Messages, news: Newsroom) {
  const book = createGroupBook(channel, news);
  const delivery = createGroupDelivery(channel, messages, book);
  const rights = createGroupRights(channel, book, news);
  return {
    ...createGroupChanges(channel, messages, book, delivery, news),
    ...createFalseGroups(channel, book),
    receivers: receiveGroups(channel, messages, book, delivery, rights, news),
    sharedWith: book.sharedWith,
    /** To be called when a peer is back. */
    inviteAgain(peerId: string): void {
      delivery.inviteAgain(peerId);
      rights.askAbout(peerId);
    },
    flushGroupsTo: delivery.flushGroupsTo,
    memberChanged: book.memberChanged,
  };
}
export type Groups = ReturnType<typeof createGroups>;
