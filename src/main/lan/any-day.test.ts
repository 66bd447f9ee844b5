import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { eventually } from '../../../test/kit/eventually.ts';
import { type Colleague, openOffice } from '../../../test/kit/peers.ts';
import { createRandom } from '../../../test/kit/random.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';

const ACTIONS = 300;

/** Real devices on real sockets: what each does is the same for a seed, what comes first is nearly so. */
test('whatever colleagues do, everybody has the same group and messages in the end', async t => {
  await Promise.all([2, 7, 9].map(seed => spendDay(t, seed)));
});

async function spendDay(t: TestContext, seed: number): Promise<void> {
  const { random, pick } = createRandom(seed);
  const { an, ...others } = await openOffice(t, 'an', 'binh', 'chi');
  const office = [an, ...Object.values(others)];
  const ids = office.map(({ id }) => id);
  const { groupId } = an.chat.createGroup('Kế toán', ids.slice(1));
  const away = new Set<Colleague>();

  const isIn = ({ store }: Colleague) => store.getGroups().some(({ left }) => !left);
  const write = (who: Colleague, text: string) => isIn(who) && who.chat.sendGroupRich(groupId, 'text', text);
  const pickText = ({ store }: Colleague, chatIds: string[], isOwn: boolean): string | undefined => {
    const texts = chatIds.flatMap(chatId => store.getOfKind(chatId, 'text'));
    return pick(texts.filter(({ out, deleted }) => !deleted && (out || !isOwn)))?.id;
  };
  const pickOwn = (who: Colleague) => pickText(who, [groupId, ...ids], true) ?? '';
  const mark = (who: Colleague, kind: 'reaction' | 'pin') => {
    const refId = pickText(who, [groupId], false);
    const payload = { refId, emoji: '👍', on: random(2) === 0 };
    if (refId && isIn(who)) who.chat.sendGroupRich(groupId, kind, '', { [kind]: payload });
  };
  const actions: ((who: Colleague, text: string) => unknown)[] = [
    write,
    write,
    (who, text) => who.send(pick(ids.filter(id => id !== who.id)), text),
    (who, text) => who.chat.editMessage(pickOwn(who), text),
    who => who.chat.recall(pickOwn(who)),
    who => mark(who, 'reaction'),
    who => mark(who, 'pin'),
    () => away.has(an) || an.chat.addMembers(groupId, [pick(ids)]),
    () => away.has(an) || an.chat.removeMember(groupId, pick(ids)),
    who => who !== an && isIn(who) && who.chat.leaveGroup(groupId),
    who => away.add(who) && who.stop(),
  ];
  for (let step = 0; step < ACTIONS; step++) {
    const who = pick(office);
    if (!away.has(who)) await pick(actions)(who, `${step}`);
    else if (random(3) === 0 && away.delete(who)) await who.start();
    await pause(random(5));
  }
  for (const who of away) await who.start();

  await eventually(() => {
    // Whoever is out is let in again, also when it is heard only now that they have left.
    if (an.store.getGroup(groupId)!.members.length < ids.length) an.chat.addMembers(groupId, ids);
    const differences = office.flatMap(who => office.flatMap(author => [...compare(who, author)]));
    assert.deepEqual({ seed, differences }, { seed, differences: [] });
  });

  /** What one of them lacks that another one has written, or has otherwise. */
  function* compare(reader: Colleague, author: Colleague): Generator<string> {
    const between = (held: string, written: string) =>
      held === written ? [] : [`${held} at ${reader.identity.name}, ${written} at ${author.identity.name}`];
    yield* between(membersAt(reader), membersAt(author));
    for (const message of [groupId, reader.id].flatMap(chatId => author.store.getMessages(chatId)))
      if (message.out) yield* between(contentOf(reader.store.getById(message.id)), contentOf(message));
  }
  function membersAt({ store }: Colleague): string {
    const names = store.getGroup(groupId)?.members.map(({ name }) => name);
    return `members ${names?.sort()}`;
  }
}

const contentOf = (message?: StoredMessage) =>
  message && !message.deleted
    ? `${message.kind} ${message.text}${message.pinned ? ' pinned' : ''}`
    : 'nothing';
