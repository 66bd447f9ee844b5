import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type GroupInfo, isGroupAdmin } from '../../../shared/people.ts';
import { combined, dated, isPutOut, readGroup } from './records.ts';

const listed = (...ids: string[]) => ids.map(deviceId => ({ deviceId, name: deviceId }));
const created: GroupInfo = {
  groupId: 'g',
  name: 'Kế toán',
  createdBy: 'an',
  createdTs: 1,
  members: listed('an', 'binh', 'chi'),
  changes: [],
};
const change = (group: GroupInfo, changedTs: number, changes: Partial<GroupInfo>): GroupInfo =>
  dated(group, { ...group, ...changes, changedTs });
/** An older version keeps the times that it finds in its file, whatever it hears or changes, and sends them along. */
const changeBefore = (group: GroupInfo, changedTs: number, changes: Partial<GroupInfo>): GroupInfo => ({
  ...group,
  changes: created.changes,
  changesTs: created.changesTs,
  ...changes,
  changedTs,
});
const hear = (held: GroupInfo, sent: GroupInfo): GroupInfo => {
  const received = readGroup(JSON.parse(JSON.stringify(sent)))!;
  return { ...held, ...combined(held, received) };
};
const membersOf = ({ members }: GroupInfo) => members.map(({ deviceId }) => deviceId).sort();

test('what an administrator changes who has gone back to the version before counts for everybody', () => {
  const renamed = change(created, 2, { name: 'Của Bình', members: listed('an', 'binh') });
  const changed = changeBefore(renamed, 3, { name: 'Của An', members: listed('an', 'binh', 'chi') });
  const heard = hear(renamed, changed);
  assert.deepEqual([heard.name, membersOf(heard)], ['Của An', ['an', 'binh', 'chi']]);

  // After the update the others' older record undoes nothing, and what was added since is added here.
  const updated = hear(changed, renamed);
  assert.deepEqual([updated.name, membersOf(updated)], ['Của An', ['an', 'binh', 'chi']]);
  const apart = change(renamed, 4, { admins: ['binh'] });
  for (const group of [hear(changed, apart), hear(apart, hear(changed, apart))])
    assert.deepEqual([group.name, isGroupAdmin(group, 'binh')], ['Của An', true]);
});

test('who was put out, let in again and has left by themselves may finish', () => {
  const without = listed('an', 'binh');
  const out = change(created, 2, { members: without, putOut: ['chi'] });
  assert.ok(isPutOut(out, 'chi'));
  const left = change(change(out, 3, { members: created.members }), 4, { members: without });
  for (const group of [left, hear(out, left), hear(left, out)]) assert.ok(!isPutOut(group, 'chi'));
});
