import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Store } from '../../src/main/store/store.ts';
import type { StoredMessage } from '../../src/shared/messages/kinds.ts';
import { longestBlock, median } from '../kit/measure.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';
import { groupsOf, write } from './office.ts';

const MESSAGES = 100_000;
const folder = temporaryFolder();
const path = join(folder, 'data.json');

const timed = (work: () => unknown) => {
  const start = performance.now();
  work();
  return performance.now() - start;
};
/** The best of nine, since whatever else the machine does only adds. */
const fastest = (...works: (() => unknown)[]): number[] => {
  const times = works.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < 9; round++)
    for (const [i, work] of works.entries()) times[i] = Math.min(times[i]!, timed(work));
  return times;
};

const show = (what: string, ours: number, goal: string, baseline: string) =>
  console.log(`${what.padEnd(44)}${ours.toFixed(2).padStart(8)} ms   goal ${goal.padEnd(14)}${baseline}`);

function writeFile(): void {
  const messages: Record<string, StoredMessage[]> = {};
  for (let i = 0; i < MESSAGES; i++) {
    const message = write(i);
    messages[message.peerId] ??= [];
    messages[message.peerId]!.push(message);
  }
  writeFileSync(path, JSON.stringify({ messages }));
}
writeFile();
console.log(`${MESSAGES} stored messages, ${(statSync(path).size / 1e6).toFixed(0)} MB`);

{
  const parse = () => JSON.parse(readFileSync(path, 'utf8'));
  const [start, bare] = fastest(() => new Store(folder), parse) as [number, number];
  show('Start', start, `<= ${(1.5 * bare).toFixed()} ms`, `bare JSON.parse of the file ${bare.toFixed()} ms`);
}

{
  const plain = JSON.parse(readFileSync(path, 'utf8'));
  const [rewrite] = fastest(() => writeFileSync(join(folder, 'plain.json'), JSON.stringify(plain)));
  const store = new Store(folder);
  const changed = (change: () => unknown) => {
    const { ino } = statSync(path);
    change();
    return longestBlock(() => statSync(path).ino !== ino);
  };
  const idle: number[] = [];
  const blocks: number[] = [];
  for (let round = 0; round < 5; round++) {
    const end = performance.now() + 350;
    idle.push(await longestBlock(() => performance.now() > end));
    const sent = { peerId: 'device-1', out: true, state: 'sending' };
    const message = { ...write(MESSAGES + round), ...sent } as StoredMessage;
    blocks.push(await changed(() => store.addMessage(message)));
    blocks.push(await changed(() => store.setState(message.id, 'delivered')));
  }
  const baseline = `plain way ${rewrite!.toFixed()} ms, idle ${median(idle).toFixed(1)} ms`;
  show('Saving a message or acknowledgement blocks', median(blocks), '<= 10 ms', baseline);
}

{
  const store = new Store(folder);
  const all = (Object.values(JSON.parse(readFileSync(path, 'utf8')).messages) as StoredMessage[][]).flat();
  const ask = (what: string, question: () => unknown, takes: (message: StoredMessage) => unknown) => {
    const [ours, walk] = fastest(question, () => all.filter(takes)) as [number, number];
    show(what, ours, '<= 20 ms', `walk through all ${walk.toFixed(2)} ms`);
  };
  const finds = (words: string) => (m: StoredMessage) => m.text.toLowerCase().includes(words);

  ask('Search of words that are nowhere', () => store.searchMessages('Biên bản'), finds('biên bản'));
  ask('Search of words that are everywhere', () => store.searchMessages('họp'), finds('họp'));
  ask('Search of words that stand apart', () => store.searchMessages('thanh khách'), finds('họp'));
  ask(
    'getTasks after a change',
    () => {
      store.setMuted('an', true);
      store.getTasks();
    },
    m => m.kind === 'task' || m.kind === 'task-update',
  );
  ask(
    'getEvents',
    () => store.getEvents(),
    m => m.kind === 'event',
  );
  const busiest = 'group-0';
  const before = store.getMessages(busiest).at(-500)!.id;
  ask(
    'A page of history',
    () => store.getMessagesPage(busiest, { before }),
    m => m.peerId === busiest,
  );
  ask(
    'getSummary',
    () => store.getSummary(),
    m => m.peerId,
  );
  ask(
    'What 500 returning peers lack',
    () => {
      for (let i = 0; i < 500; i++) {
        const peer = i % 200;
        store.getPending(`device-${peer}`);
        store.newestReceivedTs(`device-${peer}`);
        for (const group of groupsOf(peer)) store.getPending(`group-${group}`, `device-${peer}`);
      }
    },
    m => m.out && !m.delivery?.an,
  );
  store.flush();
}

{
  const store = new Store(mkdtempSync(join(folder, 'meaning-')));
  const vector = () => Array.from({ length: 1024 }, () => Math.random() - 0.5);
  const vectors = Array.from({ length: 10_000 }, vector);
  for (const [i, each] of vectors.entries()) {
    const message = write(i);
    store.addMessage({ ...message, kind: 'text', text: 'x' } as StoredMessage);
    store.embeddings.set(message.id, each);
  }
  const query = vector();
  const dot = (each: number[]) => each.reduce((sum, value, i) => sum + value * query[i]!, 0);
  const [ours, plain] = fastest(
    () => store.embeddings.search(query).map(({ m }) => m),
    () => vectors.map(dot),
  ) as [number, number];
  show('Search by meaning in 10,000 texts', ours, '<= 50 ms', `plain sums ${plain.toFixed()} ms`);
}

{
  const store = new Store(mkdtempSync(join(folder, 'grows-')));
  let held = 0;
  const next = (count: number) => Array.from({ length: count }, () => write(held++));
  const add = (messages: StoredMessage[]) => {
    for (const message of messages) store.addMessage(message);
  };
  const cost = () => {
    const batches = Array.from({ length: 9 }, () => next(1000));
    return fastest(() => add(batches.pop()!))[0]!;
  };
  cost();
  const few = cost();
  while (held < 1_000_000) add(next(1000));
  const many = cost();
  show('1000 new messages to 1,000,000', many, 'the same', `to 10,000 ${few.toFixed(2)} ms`);
  store.flush();
}
