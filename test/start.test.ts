import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { openBackEnd, peerNamed } from './kit/back-end.ts';
import { colleague } from './kit/desks.ts';
import { type Computer, openNetwork, openTwoComputers, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';
import { createProgram, dataOf, environment } from './kit/program.ts';
import { temporaryFolder } from './kit/temporary-folder.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

const program = () => join(process.env.TALVERO_BUILD!, 'main/index.js');

/** Starts the program once more, and waits for its end. */
function startAgain(home: string, computer?: Computer, ...args: string[]) {
  const node = [program(), ...args];
  const [file, rest] = computer?.command(process.execPath, ...node) ?? [process.execPath, node];
  return spawnSync(file, rest, { env: environment(home, 'en_US'), encoding: 'utf8', timeout: 90_000 });
}

/** In the page: takes the focus away and clicks the next notice. */
function lookAway() {
  document.hasFocus = () => false;
  dispatchEvent(new Event('blur'));
  return new Promise(done => {
    class Notice {
      static requestPermission = async () => 'granted';
      onclick = () => {};
      close() {}
      constructor(title: string, { body }: { body: string }) {
        talvero.onOpenChat(opened => done({ title, body, opened }));
        setTimeout(() => this.onclick());
      }
    }
    Object.assign(globalThis, { Notification: Notice });
  });
}

test('two colleagues meet, write, and part', { skip: withoutBrowser || withoutNetwork }, async t => {
  const computers = await openTwoComputers(t);
  const profile = '--profile=b';
  const [an, binh] = await Promise.all([
    openBackEnd(t, 'An', computers[0]),
    openDesk(t, { computer: computers[1], args: [profile] }),
  ]);
  const { name: username } = await binh.page.evaluate(() => talvero.getMe()); // he has not said his name yet
  const { deviceId: binhId } = await peerNamed(an, username);
  const { deviceId: anId } = await colleague(binh.page, 'An');

  // Bình looks at something else, so a notice tells him; a click on it opens the chat.
  const noticed = binh.page.evaluate(lookAway);
  await binh.page.evaluate(() => talvero.getMe()); // by now the back end knows
  await an.talvero.send(binhId, 'Xin chào');
  assert.deepEqual(await noticed, { title: 'An', body: 'Xin chào', opened: anId });

  // A second start finds the first one and leaves it alone.
  for (const again of [startAgain(an.home, computers[0]), startAgain(binh.home, computers[1], profile)]) {
    assert.equal(again.status, 0, again.stderr);
    assert.doesNotMatch(again.stdout, /lắng nghe/);
  }

  // What was said in the last moment is on the disk, and the others see at once that he left.
  await binh.page.evaluate(chatId => talvero.send(chatId, 'Về đây'), anId);
  const silence = new Promise<number>(done => {
    an.talvero.onPeerUpdated(({ online, lastSeen }) => online || done(Date.now() - lastSeen));
  });
  await binh.quit();
  const stored = JSON.parse(readFileSync(join(dataOf(binh.home, 'b'), 'data.json'), 'utf8'));
  assert.deepEqual(
    stored.messages[anId].map((message: { text: string }) => message.text),
    ['Xin chào', 'Về đây'],
  );
  assert.equal(statSync(dataOf(binh.home, 'b')).mode & 0o777, 0o700, 'nobody else may look into his folder');
  assert.ok((await silence) < 16_000, 'his silence was noticed, not his goodbye');
});

/** A terminal with the program in the foreground; it answers the next printed address. */
async function npmStart(t: TestContext) {
  const computer = await (await openNetwork(t)).addComputer();
  const command = `'${process.execPath}' scripts/start.mjs '${program()}'; :`;
  const shell = spawn(...computer.command('sh', '-c', command), {
    env: environment(temporaryFolder(), 'en_US'),
    detached: true, // a terminal signals a whole group
  });
  const ended = once(shell, 'close'); // its output ends with the last process that writes there
  let hasEnded = false;
  void ended.then(() => {
    hasEnded = true;
  });
  const end = () => hasEnded || process.kill(-shell.pid!, 'SIGKILL');
  t.after(end);
  process.once('exit', end);
  const lines = createInterface(shell.stdout)[Symbol.asyncIterator]();
  const address = async () => {
    for (;;) {
      const { value, done } = await lines.next();
      if (done) throw new Error('the program ended');
      if (value.includes('#token=')) return new URL(value.trim());
    }
  };
  return { shell, computer, ended, address };
}

test('the end of `npm start` ends the program', { skip: withoutNetwork, timeout: 180_000 }, async t => {
  const { shell, ended, address } = await npmStart(t);
  await address();
  shell.kill();
  await ended;
});

test('Ctrl+C ends the program also after it has erased everything', {
  skip: withoutNetwork,
  timeout: 180_000,
}, async t => {
  const { shell, computer, ended, address } = await npmStart(t);
  const { host, origin, hash } = await address();
  const erase = `import { WebSocket } from 'ws';
    const page = new WebSocket('ws://${host}/bridge', '${hash.slice('#token='.length)}', { origin: '${origin}' });
    page.on('open', () => page.send('{"message":{"id":1,"name":"factoryReset","args":[]}}'));`;
  spawn(...computer.command(process.execPath, '--input-type=module', '-e', erase), { stdio: 'inherit' });
  await address();
  process.kill(-shell.pid!, 'SIGINT');
  await ended;
});

test('whatever else has held its port for a while, the window finds what it had stored', {
  skip: withoutNetwork,
}, async t => {
  const computer = await (await openNetwork(t)).addComputer();
  const { start, quit } = createProgram({ computer });
  const origin = async () => {
    const { port } = new URL(await start());
    await quit();
    return port;
  };
  const first = await origin();
  const listening = `net.createServer().listen(${first}, '127.0.0.1', () => console.log('there'))`;
  const other = spawn(...computer.command(process.execPath, '-e', listening));
  t.after(() => other.kill());
  await once(other.stdout, 'data');
  const second = await origin();
  assert.notEqual(second, first);
  assert.equal(await origin(), second, 'also where it stays');
  other.kill();
  await once(other, 'exit');
  assert.equal(await origin(), first);
});

test('a reminder missed while the program was closed waits for the window', {
  skip: withoutBrowser,
}, async t => {
  const { page, home, quit, start } = await openDesk(t);
  await page.evaluate(() => talvero.addReminder({ at: Date.now() + 3_600_000, text: 'Gọi lại cho khách' }));
  await quit();
  const path = join(dataOf(home), 'data.json');
  const data = JSON.parse(readFileSync(path, 'utf8'));
  data.reminders[0].at = 1; // the hour has passed
  writeFileSync(path, JSON.stringify(data));
  await page.addInitScript(() => {
    class Notice {
      static requestPermission = async () => 'granted';
      constructor(_title: string, { body }: { body: string }) {
        document.title = body;
      }
    }
    Object.assign(globalThis, { Notification: Notice });
  });
  await start();
  await page.waitForFunction(() => document.title === 'Gọi lại cho khách');
});

test('a start that fails says why, in the language of the system', () => {
  for (const [reason, spoil] of [
    ['EISDIR', (home: string) => mkdirSync(join(dataOf(home), 'identity.json'), { recursive: true })],
    [
      'E(NOTDIR|NOENT|EXIST)',
      (home: string) => {
        mkdirSync(dirname(dirname(dataOf(home))), { recursive: true });
        writeFileSync(dirname(dataOf(home)), '');
      },
    ],
  ] as const) {
    const home = temporaryFolder();
    spoil(home);
    const { status, stderr } = startAgain(home);
    assert.equal(status, 1);
    assert.match(stderr, new RegExp(`^Talvero could not start: ${reason}`, 'm'));
  }
});
