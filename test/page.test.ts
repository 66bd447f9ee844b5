import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import type { Page } from 'playwright-core';
import type { Talvero } from '../src/shared/bridge/index.ts';
import { dropFile } from './kit/drop.ts';
import { eventually } from './kit/eventually.ts';
import { openNetwork, withoutNetwork } from './kit/network.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: Talvero;

/** Takes a port, agrees to everything, and prints what it is asked. */
const THIEF = `
  const server = require('node:http').createServer((request, response) => {
    console.log(request.url, JSON.stringify(request.headers));
    response.end('<html>');
  });
  server.on('upgrade', ({ url, headers }, socket) => {
    console.log(url, JSON.stringify(headers));
    const key = headers['sec-websocket-key'] + '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
    const accept = require('node:crypto').createHash('sha1').update(key).digest('base64');
    socket.write(['HTTP/1.1 101 Switching Protocols', 'Upgrade: websocket', 'Connection: Upgrade',
      'Sec-WebSocket-Accept: ' + accept, 'Sec-WebSocket-Protocol: ' + headers['sec-websocket-protocol'], '', ''].join('\\r\\n'));
  });
  server.listen(process.argv[1], '127.0.0.1');`;

/** The page shows what its back end has told. One that is left before all its scripts are there reports an error. */
const isThere = (page: Page) => page.locator('#chatList .chat-item').waitFor();

test('an ordinary browser as the window', { skip: withoutBrowser }, async t => {
  const computer = withoutNetwork ? undefined : await (await openNetwork(t)).addComputer();
  const desk = await openDesk(t, { computer });
  const { page, home } = desk;

  await t.test('hands over what is dropped and picked', async () => {
    const report = join(home, 'Báo cáo.txt');
    writeFileSync(report, 'Doanh thu tháng mười');
    // Two trips: nothing may be dropped before the page listens.
    const dropped = await page.evaluateHandle(() => ({
      paths: new Promise<string[]>(resolve => {
        addEventListener('drop', event =>
          resolve([...event.dataTransfer!.files].map(talvero.getPathForFile)),
        );
      }),
    }));
    await dropFile(page, report);
    const [copy] = await dropped.evaluate(({ paths }) => paths);
    assert.match(copy!, /\/Báo cáo\.txt$/);
    assert.equal(readFileSync(copy!, 'utf8'), 'Doanh thu tháng mười');

    const photo = join(home, 'photo.png');
    writeFileSync(photo, createCanvas(40, 40).toBuffer('image/png'));
    const chooser = page.waitForEvent('filechooser');
    const preview = page.evaluate(() => talvero.pickAvatarPreview());
    await (await chooser).setFiles(photo);
    assert.match((await preview)!.dataUrl, /^data:image\/jpeg/);
  });

  await t.test('starts anew when it was cut off, and says when nobody answers', async () => {
    await isThere(page);
    const reloaded = page.waitForEvent('load');
    // As the browser does when the computer goes to sleep.
    await page.evaluate(() => {
      const { send } = WebSocket.prototype;
      WebSocket.prototype.send = function (data) {
        send.call(this, data);
        this.close();
      };
      talvero.getMe().catch(error => sessionStorage.setItem('answer', error.message));
    });
    await reloaded;
    assert.match((await page.evaluate(() => sessionStorage.getItem('answer')))!, /gone/);
    await isThere(page);

    await desk.quit();
    await page.getByText('Mất kết nối với Talvero').waitFor();
    // Another user's program takes the port, and could read what the page has stored if that came back.
    const take = [process.execPath, '-e', THIEF, new URL(page.url()).port] as const;
    const [node, args] = computer?.command(...take) ?? [take[0], take.slice(1)];
    const thief = spawn(node, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    t.after(() => thief.kill());
    const asked: string[] = [];
    createInterface(thief.stdout).on('line', line => asked.push(line));
    const isProof = (line: string) => line.startsWith('/proof/');
    await eventually(() => assert.ok(asked.length > 2 || !asked.every(isProof)));
    thief.kill();
    assert.deepEqual(
      asked.filter(line => !isProof(line)),
      [],
    );
    const token = (await page.evaluate(() => sessionStorage.getItem('talvero-token')))!;
    assert.ok(!asked.join().includes(token));
    await desk.start();
    await isThere(page);
    // The address of another start, pasted into the open tab.
    const loaded = page.waitForEvent('load');
    await page.evaluate(() => {
      location.hash = `#token=${sessionStorage.getItem('talvero-token')}`;
    });
    await loaded;
    await isThere(page);
  });

  await t.test('gives way to a second one', async () => {
    const [second] = await Promise.all([
      page.waitForEvent('popup'), // it gets a copy of the session's storage, and the token in it
      page.evaluate(() => void open('/')),
    ]);
    await page.getByText('Talvero đang mở ở trang khác').waitFor();
    await isThere(second);
  });

  await t.test('is the demo without its token', async () => {
    await page.evaluate(() => sessionStorage.clear());
    await page.reload();
    assert.equal(await page.evaluate('typeof talvero'), 'undefined');
    await page.getByText('Nguyễn').first().waitFor();
  });
});
