import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { MIB } from '../../../shared/units.ts';
import {
  candidateTest,
  chosenOf,
  equalFiles,
  firstOf,
  keepLastCopies,
  keptOf,
  type ListTab,
  sentTimes,
  spareBytes,
} from './candidates.ts';
import { CLEAN_TABS, type CleanTab, USUAL_THRESHOLDS } from './cleaning.ts';

const NOW = 1_790_000_000_000;
const daysAgo = (days: number) => NOW - days * 86_400_000;
const file = (id: string, more: Partial<FmFile> = {}) =>
  ({ id, name: id, size: 10, mtimeMs: daysAgo(400), ...more }) as FmFile;
const received = (days: number) => ({ direction: 'in', ts: daysAgo(days) }) as FmFile['source'];

test('what is large, old, or came from a chat long ago could go', () => {
  const sent = { ...received(10)!, direction: 'out' } as const;
  const files = [
    file('old'),
    file('original', { size: 7, mtimeMs: 1e12 }),
    file('its copy in the chat', { size: 7, mtimeMs: 1e12 - 1, source: sent }),
    file('used', { source: received(400) }),
    file('new', { mtimeMs: daysAgo(300), size: 50 * MIB }),
    file('large', { mtimeMs: NOW, size: 50 * MIB + 1 }),
    file('received', { source: received(100) }),
    file('received lately', { source: received(80) }),
    file('fetched lately', { source: { ...received(400)!, fetchedTs: NOW } }),
    file('kept', { source: { ...received(200)!, isKept: true } }),
    file('sent', { size: 8, source: { ...sent, ts: daysAgo(380) } }),
  ];
  const uses = { opened: new Map([['used', { ts: daysAgo(10) }]]), sent: sentTimes(files) };
  const found = (tab: ListTab) =>
    files.filter(candidateTest(tab, USUAL_THRESHOLDS, uses, NOW)).map(({ id }) => id);
  assert.deepEqual(found('big'), ['large']);
  assert.deepEqual(found('old'), ['old', 'sent']);
  assert.deepEqual(found('recv'), ['received']);
  const first = (tab: ListTab, count: number) => firstOf(tab, files, uses, count).map(({ id }) => id);
  assert.deepEqual(first('big', 2), ['large', 'new']);
  assert.deepEqual(first('old', 3), ['old', 'sent', 'new']);
  assert.equal(first('old', 10).at(-1), 'large');
});

test('what was chosen goes only while it is found', () => {
  const [a, b, c] = ['a', 'b', 'c'].map(id => file(id)) as [FmFile, FmFile, FmFile];
  const chosen = new Set(['a', 'c']);
  const found = { dups: [[a, b]], big: [c], old: [], recv: [] };
  const going = (tab: CleanTab) => chosenOf(found, tab, chosen).map(({ id }) => id);
  assert.deepEqual(CLEAN_TABS.map(going), [['a'], ['c'], [], []]);
});

test('one copy of each document stays: the newest, of two alike the first', () => {
  const loaded = (id: string, more = {}) => file(id, { rootId: 'downloads', ...more });
  const [a, b, c, d] = [loaded('a'), loaded('b', { mtimeMs: NOW }), loaded('c'), loaded('d')];
  const files = new Map([a, b, c, d].map(one => [one.id, one]));
  const groups = equalFiles(
    {
      groups: [
        [a, b],
        [c, d],
        [a, file('gone')],
        [a, { ...d, mtimeMs: NOW }],
      ],
      reclaimable: 0,
    },
    files,
  );
  const nobody = () => false;
  assert.deepEqual(
    groups.map(group => spareBytes(group, nobody)),
    [10, 10],
  );
  assert.deepEqual(keepLastCopies([a, b, c], groups, nobody), [a, c]);
  assert.deepEqual(keepLastCopies([d, c, b], groups, nobody), [d, b]);
});

test('whatever was filed stays, however new its copies are', () => {
  const filed = (id: string, dir: string, more = {}) => file(id, { dir, rootId: 'documents', ...more });
  const [contract, archived] = [filed('a.txt', 'contracts'), filed('a.txt', 'archive')];
  // Windows gives a copy the time of its original, others give it a new one.
  const copies = ['a - Copy.txt', 'a (1).txt', 'a (bản sao).txt', 'a - Sao chép (2).txt'].map((name, i) =>
    filed(name, 'contracts', i ? { mtimeMs: NOW } : {}),
  );
  const ofChat = filed('a.txt', 'letters', { source: { ...received(0)!, isKept: true } });
  const renamed = filed('b.txt', 'contracts', { mtimeMs: NOW });
  const numbered = ['2026', '2027', '01', '02'].map(number => filed(`Budget (${number}).xlsx`, 'plans'));
  const [old, downloaded] = [0, 1].map(mtimeMs => file('d', { dir: 'd', rootId: 'downloads', mtimeMs }));
  const sent = file('sent', { dir: 'chat', mtimeMs: NOW, source: { ...received(0)!, direction: 'out' } });
  for (const [group, kept, marked] of [
    [
      [downloaded, contract, sent, archived],
      [contract, archived],
    ],
    [[...copies, contract], [contract]],
    [
      [contract, renamed],
      [renamed, contract],
    ],
    [numbered, numbered],
    [[contract, copies[0]], [copies[0]], copies[0]],
    [[old, contract], [old, contract], old],
    [[old, downloaded], [downloaded]],
    [[downloaded, ofChat], [ofChat]],
  ] as [FmFile[], FmFile[], FmFile?][])
    assert.deepEqual(
      keptOf(group, one => one === marked),
      kept,
    );
  assert.equal(
    spareBytes([contract, archived], () => false),
    0,
  );
});
