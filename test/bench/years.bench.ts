/** Ten years of a busy office: 1,000,000 messages. Each measurement has a process of its own, as a start has. */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { Store } from '../../src/main/store/store.ts';
import { longestBlock } from '../kit/measure.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';
import { write } from './office.ts';

const MESSAGES = 1_000_000;
const ROUNDS = 3;

/** Milliseconds until the messages are there. */
function start(read: () => unknown): number {
  const begin = performance.now();
  read();
  return performance.now() - begin;
}

/** While one more message is saved, and before that while nothing happens. */
async function save(folder: string): Promise<string> {
  const store = new Store(folder);
  await pause(500);
  const end = performance.now() + 1000;
  const idle = await longestBlock(() => performance.now() > end);
  const { ino } = statSync(join(folder, 'data.json'));
  store.addMessage(write(MESSAGES));
  return `${await longestBlock(() => statSync(join(folder, 'data.json')).ino !== ino)} ${idle}`;
}

function measure(): void {
  const folder = temporaryFolder();
  const path = join(folder, 'data.json');
  const chats = new Map<string, string[]>();
  for (let i = 0; i < MESSAGES; i++) {
    const message = write(i);
    const chat = chats.get(message.peerId);
    if (chat) chat.push(JSON.stringify(message));
    else chats.set(message.peerId, [JSON.stringify(message)]);
  }
  let before = '{"messages":{';
  for (const [chatId, messages] of chats) {
    appendFileSync(path, `${before}${JSON.stringify(chatId)}:[${messages.join(',')}]`);
    before = ',';
  }
  appendFileSync(path, '}}');
  chats.clear();

  const ask = (what: string): number[] =>
    String(execFileSync(process.execPath, [fileURLToPath(import.meta.url), what, folder]))
      .split(' ')
      .map(Number);
  /** In turns, and the best of each, since whatever else the machine does only adds. */
  const rounds = Array.from({ length: ROUNDS }, () => [ask('bare'), ask('start'), ask('save')]);
  const best = (i: number) => rounds.map(round => round[i]!).sort((a, b) => a[0]! - b[0]!)[0]!;
  const [[bare = 0], [begun = 0], [saved = 0, idle = 0]] = [best(0), best(1), best(2)];
  const show = (what: string, ours: number, goal: string, baseline: string) =>
    console.log(`${what.padEnd(44)}${ours.toFixed(1).padStart(8)} ms   goal ${goal.padEnd(14)}${baseline}`);
  console.log(`${MESSAGES} stored messages, ${(statSync(path).size / 1e6).toFixed()} MB`);
  show('Start', begun, `<= ${(1.2 * bare).toFixed()} ms`, `bare JSON.parse ${bare.toFixed()} ms`);
  show('Saving one more message blocks', saved, '<= 10 ms', `idle ${idle.toFixed(1)} ms`);
}

const [what, folder = ''] = process.argv.slice(2);
if (what === 'bare') console.log(start(() => JSON.parse(readFileSync(join(folder, 'data.json'), 'utf8'))));
else if (what === 'start') console.log(start(() => new Store(folder)));
else if (what === 'save') console.log(await save(folder));
else measure();
process.exit();
