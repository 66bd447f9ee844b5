import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { exceptOnWine } from '../../../test/kit/wine.ts';
import { lockFolder } from './lock.ts';

const skip = exceptOnWine('two servers may listen on one pipe');

test('one process at a time holds a folder', { skip }, async () => {
  const folder = temporaryFolder();
  let told = 0;
  const starts = await Promise.all(Array.from({ length: 5 }, () => lockFolder(folder, () => told++)));
  const held = starts.filter(lock => lock !== null);
  assert.equal(held.length, 1);
  while (told < 4) await new Promise(setImmediate);

  const other = await lockFolder(`${folder}/profiles/binh`, () => {});
  other!.close();
  held[0]!.close();
  const next = await lockFolder(folder, () => {});
  assert.ok(next);
  next.close();
});

const elsewhere = process.platform !== 'linux' && 'there the desktop has a lock of its own';

test('an older version doesn’t work on the folder at the same time', { skip: elsewhere }, async () => {
  const folder = temporaryFolder();
  const address = `\0talvero-${createHash('sha256').update(folder).digest('hex')}`;
  const before = createServer(socket => socket.resume().end()).listen(address);
  await once(before, 'listening');
  const told = once(before, 'connection');
  assert.equal(await lockFolder(folder, () => {}), null);
  await told;
  before.close();
  await once(before, 'close');

  // Nor when it is started again; but anybody could call there.
  const lock = await lockFolder(folder, () => assert.fail('raised'));
  await once(connect(address).resume(), 'close');
  lock!.close();
});

const addresses = (): string[] => readFileSync('/proc/net/unix', 'utf8').match(/(?<=@)talvero-\w+/g) ?? [];

test('nobody raises the window who has only seen the address', { skip: elsewhere }, async () => {
  const folder = temporaryFolder();
  const others = addresses();
  let told = 0;
  const lock = await lockFolder(folder, () => told++);
  for (const address of addresses().filter(one => !others.includes(one))) {
    const caller = connect(`\0${address}`).on('error', () => {});
    caller.write('x'.repeat(64));
    await new Promise(closed => caller.resume().on('close', closed));
  }
  assert.equal(await lockFolder(folder, () => {}), null);
  assert.equal(told, 1);
  lock!.close();
});

test('where the system doesn’t tell whose an address is, a proof does', { skip: elsewhere }, async t => {
  const folder = temporaryFolder();
  // The name of a pipe on Windows is that of a socket here, in the current folder.
  const [{ platform }, current] = [process, process.cwd()];
  Object.defineProperty(process, 'platform', { value: 'win32' });
  process.chdir(folder);
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: platform });
    process.chdir(current);
  });
  let told = 0;
  const first = await lockFolder(folder, () => told++);
  assert.equal(await lockFolder(folder, () => {}), null);
  assert.equal(told, 1);
  const pipe = readdirSync('.').find(name => name.includes('pipe'))!;
  first!.close();
  await once(first!, 'close');
  const thief = createServer(socket => socket.pipe(socket)).listen(pipe);
  await once(thief, 'listening');
  const lock = await lockFolder(folder, () => {});
  assert.ok(lock);
  lock.close();
  thief.close();
});

const ANOTHER = { uid: 65_534, cwd: '/' };
const mayBeAnother = !elsewhere && spawnSync(process.execPath, ['-v'], ANOTHER).status === 0;
const alone = !mayBeAnother && 'only root may start this as another user, and from where that one may read';

test('another user who has seen the address doesn’t keep the program from starting', {
  skip: alone,
}, async t => {
  const folder = temporaryFolder();
  const others = addresses();
  const first = await lockFolder(folder, () => {});
  const seen = addresses().filter(address => !others.includes(address));
  first!.close();
  await once(first!, 'close');
  const take = `for (const address of process.argv.slice(1)) require('node:net').createServer().listen('\\0' + address);
    setImmediate(() => console.log());`;
  const thief = spawn(process.execPath, ['-e', take, ...seen], ANOTHER);
  t.after(() => thief.kill());
  await once(thief.stdout, 'data');
  const lock = await lockFolder(folder, () => {});
  assert.ok(lock);
  assert.equal(await lockFolder(folder, () => {}), null);
  lock.close();
});
