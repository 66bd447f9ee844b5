/**
 * Groups without a server: every member keeps its own copy of the record, a message goes from its author to each other
 * member, and a change travels as the whole new record.
 */
import { createGroupBook } from './group-book.ts';
import { createGroupChanges } from './group-changes.ts';
import { createGroupDelivery } from './group-delivery.ts';
import { createFarewells } from './group-farewells.ts';
import { receiveGroups } from './group-packets.ts';
import type { Messages } from './messages.ts';
import type { Channel } from './packets.ts';

export function createGroups(channel: Channel, messages: Messages) {
  const book = createGroupBook(channel);
  const delivery = createGroupDelivery(channel, book);
  const farewells = createFarewells(channel, messages, { ...book, ...delivery });
  return {
    receivers: receiveGroups(channel, messages, book, delivery, farewells),
    operations: createGroupChanges(channel, messages, book, delivery, farewells),
    sharedWith: book.sharedWith,
    inviteAgain: delivery.inviteAgain,
    sayAgain: farewells.sayAgain,
    flushGroupsTo: delivery.flushGroupsTo,
    renameMember: book.renameMember,
  };
}
export type Groups = ReturnType<typeof createGroups>;
