/** From the start of the process to a page that answers, beside the same browser opening an empty page. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const ROUNDS = 7;
const home = temporaryFolder();
const bin = join(home, 'bin');
const browser = join(bin, 'chromium');
mkdirSync(bin);
writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' --headless=new --remote-debugging-port=0 "$@"\n`);
chmodSync(browser, 0o755);
const env = {
  ...process.env,
  HOME: home,
  PATH: `${bin}:${process.env.PATH}`,
  DISPLAY: ':none',
  XDG_CONFIG_HOME: '',
};

/** Starts a program that opens the browser with this profile, and waits for its page. */
async function timeToPage(profile: string, isLive: string, program: string, ...args: string[]) {
  const port = join(profile, 'DevToolsActivePort');
  rmSync(port, { force: true });
  const start = performance.now();
  const child = spawn(program, args, { env, stdio: 'ignore' });
  while (!existsSync(port) || !readFileSync(port, 'utf8').includes('\n')) await pause(2);
  const debug = await chromium.connectOverCDP(
    `http://127.0.0.1:${readFileSync(port, 'utf8').split('\n')[0]}`,
  );
  const page = debug.contexts()[0]!.pages()[0] ?? (await debug.contexts()[0]!.waitForEvent('page'));
  while (!(await page.evaluate(isLive).catch(() => false))); // it may be on its way to the page
  const time = performance.now() - start;
  await debug.close();
  child.kill();
  await once(child, 'exit');
  return time;
}

const server = createServer((_request, response) => {
  response.writeHead(200, { 'Content-Type': 'text/html' }).end('<title>Empty</title>');
});
await once(server.listen(0, '127.0.0.1'), 'listening');
const empty = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const ours: number[] = [];
const theirs: number[] = [];
const median = (times: number[]) => times.slice(1).sort((a, b) => a - b)[(times.length - 1) >> 1]!; // the first warms up
for (let round = 0; round <= ROUNDS; round++) {
  const program = join(process.env.TALVERO_BUILD!, 'main/index.js');
  const isLive = `globalThis.talvero?.getMe().then(me => !!me.name && document.body.childElementCount > 0)`;
  ours.push(await timeToPage(join(home, '.config/Talvero/browser'), isLive, process.execPath, program));
  const profile = join(home, 'empty');
  const flags = [`--app=${empty}`, `--user-data-dir=${profile}`, '--no-sandbox', '--no-first-run'];
  theirs.push(await timeToPage(profile, 'document.title === "Empty"', browser, ...flags));
}
const more = median(ours) - median(theirs);
console.log(
  `Start to live page: ${median(ours).toFixed()} ms, the browser with an empty page ${median(theirs).toFixed()} ms, ${more.toFixed()} more (at most 500)`,
);
server.close().closeAllConnections();
