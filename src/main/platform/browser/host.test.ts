import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { after, before, mock, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { eventually } from '../../../../test/kit/eventually.ts';
import { until } from '../../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { WITH_FOLDER } from '../../../shared/bridge/drop.ts';
import type { AppWindow, Platform } from '../types.ts';
import { findBrowser } from './chrome.ts';
import type { BrowserWindow } from './window.ts';

const home = temporaryFolder();
const userData = join(home, '.config/Talvero');
const installed = findBrowser();
const skip =
  process.platform === 'win32'
    ? 'its stand-ins for programs are scripts of a Unix shell'
    : !installed && !process.env.CI && 'no Chromium, Chrome or Edge is installed';
let platform: Platform;
let window: AppWindow;
let page: Page;
let debug: Browser;
const remembered: unknown[] = [];

/** The host's own browser without a display, and with a second debugger for this test. */
function installBrowser() {
  const folder = join(home, 'bin');
  mkdirSync(folder);
  writeFileSync(
    join(folder, 'chromium'),
    `#!/bin/sh\nexec '${installed}' --headless=new --remote-debugging-port=0 "$@"\n`,
  );
  chmodSync(join(folder, 'chromium'), 0o755);
  delete process.env.XDG_DATA_HOME;
  Object.assign(process.env, { HOME: home, PATH: `${folder}:${process.env.PATH}`, DISPLAY: ':none' });
}

/** A desktop that clicks on each notice at once, unless it shows none: its bytes are those of a real message bus. */
function openBus(folder: string, hear: (text: string) => void) {
  const path = join(folder, 'bus');
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${path},guid=0`;
  const bytes = (text: string) => Buffer.from(text.replace(/[^\w]/g, ''), 'hex');
  const answerTo = (call: number) =>
    bytes(
      `6c020101 04000000 09000000 0f000000 05017500 ${call.toString(16).padStart(2, '0')}000000 08016700 017500 00 07000000`,
    );
  const refusal = (call: number) =>
    bytes(`6c030101 00000000 09000000 08000000 05017500 ${call.toString(16).padStart(2, '0')}000000`);
  const clicked = Buffer.concat([
    bytes('6c040001 10000000 0a000000 16000000 03017300 0d000000'),
    Buffer.from('ActionInvoked\0\0\0'),
    bytes('07000000 07000000'),
    Buffer.from('default\0'),
  ]);
  const bus = createServer(socket => {
    socket.unref().write('OK 0\r\n');
    socket.on('data', data => {
      hear(data.toString());
      const call = data.lastIndexOf(bytes('6c010001'));
      if (!data.includes('Notify')) return;
      if (data.includes('refused')) return void socket.write(refusal(data[call + 8]!));
      // Another program says that something was clicked, but not what.
      const senseless = Buffer.concat([clicked.subarray(0, 4), Buffer.alloc(4), clicked.subarray(8, 40)]);
      socket.write(Buffer.concat([answerTo(data[call + 8]!), clicked, senseless]));
    });
  });
  bus.listen(path).unref();
}

before(async () => {
  if (skip) return;
  installBrowser();
  const root = join(home, 'page');
  for (const folder of [root, userData]) mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(root, 'index.html'),
    '<html><head></head><body><script src="/page.js"></script></body></html>',
  );
  writeFileSync(
    join(root, 'page.js'),
    `globalThis.chats = [];
     globalThis.notices = [];
     globalThis.Notification = class { // there is no desktop here that would show it
       static requestPermission = async () => 'granted';
       constructor(title) {
         notices.push(title);
         setTimeout(() => this.onclick());
       }
       close() {}
     };
     setTimeout(() => talvero.onOpenChat(id => chats.push(id)), 50); // a page needs time for its first screen
     addEventListener('pagehide', () => talvero.remember('draft', 'last words'));
     addEventListener('dragover', event => event.preventDefault());
     addEventListener('drop', event => {
       globalThis.dropped = [...event.dataTransfer.files].map(talvero.getPathForFile);
       globalThis.types = event.dataTransfer.types;
     });`,
  );
  const { browserPlatform } = await import('./host.ts');
  platform = browserPlatform({ version: '1.0.0', profile: '', application: process.env.TALVERO_BUILD! });
  // The browser asks for its page long before the back end is there.
  await platform.prepareWindow({ width: 900, height: 600 });
  window = platform.openWindow(
    {
      title: 'Talvero',
      icon: '',
      width: 900,
      height: 600,
      minWidth: 1,
      minHeight: 1,
      root,
      colors: { overlay: '', symbols: '', background: '' },
      hidden: true,
      localeData: () => ({ locale: 'vi', dicts: {} }),
      editTexts: () => ({ cut: '', copy: '', paste: '', selectAll: '' }),
      media: () => null,
    },
    { getMe: () => ({ name: 'An' }), remember: (_, value) => void remembered.push(value) },
  );
  await window.show();
  await attach();
});
after(async () => {
  if (skip) return;
  const exit = new Promise(resolve => mock.method(process, 'exit', resolve));
  const log = mock.method(console, 'log', () => {});
  let stops = 0;
  platform.onQuit(() => void stops++);
  platform.askBeforeQuit(() => false);
  process.emit('SIGINT');
  process.emit('SIGHUP');
  const waits = 'Ctrl+C and a closed terminal wait for a decision about unsaved edits';
  assert.deepEqual([log.mock.callCount(), stops], [1, 0], waits);
  process.emit('SIGINT');
  remembered.length = 0;
  platform.quit();
  assert.equal(await exit, 0);
  assert.deepEqual(remembered, ['last words']);
  mock.restoreAll();
  assert.equal(stops, 1);
});

async function attach() {
  const port = join(userData, 'browser/DevToolsActivePort');
  await until(() => existsSync(port) && readFileSync(port, 'utf8').includes('\n'));
  debug = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(port, 'utf8').split('\n')[0]}`);
  page = debug.contexts()[0]!.pages()[0]!;
}

const holds = (condition: string) =>
  eventually(async () => assert.ok(await page.evaluate(condition), condition));

test('the page hears what follows the opening, and nothing lies behind it', { skip }, async () => {
  assert.equal(await page.evaluate('history.length'), 1);
  window.send('onOpenChat', 'an');
  assert.deepEqual(await page.evaluate('talvero.getMe().then(me => [me.name, chats])'), ['An', ['an']]);
});

test('the keys and the menu of the browser do nothing in its window', { skip }, async () => {
  await page.evaluate(`document.body.append(document.createElement('input'));
    globalThis.isLeft = (type, target, init) =>
      target.dispatchEvent(new globalThis[type](init.type, { bubbles: true, cancelable: true, ...init }))`);
  for (const [type, target, init, isLeft] of [
    ['KeyboardEvent', 'body', { type: 'keydown', key: 'r', ctrlKey: true }, false],
    ['KeyboardEvent', 'body', { type: 'keydown', key: 'F5' }, false],
    ['KeyboardEvent', 'body', { type: 'keydown', key: 'r' }, true],
    ['KeyboardEvent', 'body', { type: 'keydown', key: 'v', ctrlKey: true }, true],
    ['MouseEvent', 'body', { type: 'contextmenu' }, false],
    ['MouseEvent', 'input', { type: 'contextmenu' }, true],
  ] as const) {
    const left = await page.evaluate(
      `isLeft('${type}', document.querySelector('${target}'), ${JSON.stringify(init)})`,
    );
    assert.equal(left, isLeft, JSON.stringify(init));
  }
});

test('a document without scripts leaves to the program what it has no use for', { skip }, async () => {
  await page.evaluate(`globalThis.heard = [];
    for (const type of ['keydown', 'keyup'])
      addEventListener(type, ({ key, target }) => heard.push(target.localName + ' ' + type + ' ' + key));
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', '');
    frame.src = URL.createObjectURL(new Blob(['<p>An'], { type: 'text/html' }));
    document.body.append(frame)`);
  await page.frameLocator('iframe').locator('p').dblclick();
  for (const key of ['Control+c', 'ArrowDown', 'Space', 'F11', 'Control+f', 'Escape', 'x'])
    await page.keyboard.press(key);
  // As the right Alt key of many keyboards does.
  for (const way of ['down', 'up'] as const)
    for (const key of ['Control', 'Alt']) await page.keyboard[way](key);
  await eventually(async () =>
    assert.deepEqual(await page.evaluate('heard'), [
      // Whoever holds Control turns the wheel to enlarge the document, and not the window.
      'iframe keydown Control',
      'iframe keyup Control',
      'iframe keydown Control',
      'iframe keydown f',
      'iframe keyup f',
      'iframe keyup Control',
      'iframe keydown Escape',
      'iframe keyup Escape',
      'iframe keydown x',
      'iframe keyup x',
      'iframe keydown Control',
      'iframe keyup Control',
    ]),
  );
  assert.equal(await page.evaluate('navigator.clipboard.readText()'), 'An');
  const text = page.frameLocator('iframe').locator('p');
  for (const [keys, why] of [
    [{ key: 'แ', code: 'KeyC', ctrlKey: true }, 'a Thai keyboard copies, too'],
    [{ key: 'F4', code: 'F4', altKey: true }, 'Alt+F4 closes the window'],
  ] as const) {
    const isLeft = await text.evaluate(
      (text, keys) =>
        text.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true })),
      keys,
    );
    assert.ok(isLeft, why);
  }
  await page.evaluate("document.querySelector('input').focus(); document.querySelector('iframe').remove()");
});

test('a long block of bytes keeps its place among what comes before and after it', { skip }, async () => {
  await page.evaluate('chats.length = 0');
  for (const payload of ['before', { bytes: Buffer.alloc(5e6, 7) }, 'after'])
    window.send('onOpenChat', payload);
  await holds('chats.length === 3');
  assert.deepEqual(
    await page.evaluate('[chats[0], chats[1].bytes.length, chats[1].bytes[4999999], chats[2]]'),
    ['before', 5e6, 7, 'after'],
  );
});

test('a window comes to the front in its size', { skip }, async () => {
  const hand = await page.context().newCDPSession(page);
  for (const [windowState, shown] of [
    ['maximized', 'maximized'],
    ['minimized', 'normal'],
  ] as const) {
    const { windowId } = await hand.send('Browser.getWindowForTarget');
    await hand.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    await window.show();
    const { bounds } = await hand.send('Browser.getWindowBounds', { windowId });
    assert.equal(bounds.windowState, shown);
  }
});

test('a minimized window is not attended', { skip }, async () => {
  // The test's debugger keeps the page from noticing by itself.
  for (const state of ['hidden', 'visible']) {
    await page.evaluate(`Object.defineProperty(document, 'visibilityState', { value: '${state}', configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));`);
    await until(() => window.attended === (state === 'visible'));
  }
});

test('dropped and picked files keep their own paths', { skip }, async () => {
  const files = ['Báo cáo.txt', 'Ảnh'].map(name => join(home, name));
  writeFileSync(files[0]!, 'x');
  mkdirSync(files[1]!);
  const hand = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await hand.send('Input.dispatchDragEvent', {
      type: type as 'drop',
      x: 100,
      y: 100,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  await holds('globalThis.dropped');
  assert.deepEqual(await page.evaluate('dropped'), files);
  assert.ok(((await page.evaluate('types')) as string[]).includes(WITH_FOLDER));

  await hand.send('Page.enable');
  await hand.send('Page.setInterceptFileChooserDialog', { enabled: true });
  // Somebody asks twice, and the browser shows one of the two dialogs.
  await page.evaluate(`const { click } = HTMLInputElement.prototype;
    HTMLInputElement.prototype.click = function () {
      globalThis.asked = (globalThis.asked ?? 0) + 1;
      click.call(this);
    };`);
  const opened: (number | undefined)[] = [];
  hand.on('Page.fileChooserOpened', ({ backendNodeId }) => opened.push(backendNodeId));
  const options = { multiple: true, filter: { name: '', extensions: ['txt'] } };
  // A page may ask for files only within seconds of what its user does.
  await page.mouse.click(100, 100);
  const picked = [platform.pickFiles(options), platform.pickFiles(options)];
  await until(() => opened.length === 1);
  await holds('globalThis.asked === 2');
  await hand.send('DOM.setFileInputFiles', { backendNodeId: opened[0]!, files: [files[0]!] });
  assert.deepEqual(await Promise.all(picked), [[files[0]], []]);
});

test('zoom, theme and notices work in the page', { skip }, async () => {
  window.setZoom(1.25);
  await holds('document.documentElement.style.zoom === "1.25"');

  const themes: boolean[] = [];
  platform.theme.onChange(dark => themes.push(dark));
  await page.emulateMedia({ colorScheme: 'dark' });
  await until(() => platform.theme.dark);
  platform.theme.setSource('light');
  platform.theme.setSource('system');
  assert.deepEqual(themes, [true, false, true]);

  await new Promise<void>(click =>
    platform.notify({ title: 'An', body: 'Chào', icon: '', silent: false, click }),
  );
});

test('a file goes to the trash, and a missing one is an error', { skip }, async () => {
  const file = join(home, 'Cũ.txt');
  writeFileSync(file, 'x');
  await platform.trash(file);
  assert.equal(existsSync(file), false);
  const [kept] = readdirSync(join(home, '.local/share/Trash/files'));
  assert.equal(readFileSync(join(home, '.local/share/Trash/files', kept!), 'utf8'), 'x');
  await assert.rejects(platform.trash(file));
  assert.notEqual(await platform.openPath(file), '');
});

test('a crashed page comes back', { skip }, async () => {
  const crashed = page.waitForEvent('crash');
  page.goto('chrome://crash').catch(() => {});
  await crashed;
  await until(() => !window.attended);
  await until(() => window.attended);
});

test('with the window closed the desktop shows notices, or else the window once it opens', {
  skip,
}, async () => {
  await page.close();
  await until(() => !(window as BrowserWindow).connected);

  const later = { body: '', icon: '', silent: false };
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${join(home, 'none')}`;
  platform.notify({ ...later, title: 'Gọi thợ', isOutdated: () => false });
  platform.notify({ ...later, title: 'Họp hôm qua', isOutdated: () => true });
  platform.notify({ ...later, title: 'Tin của Bình', about: 'binh' });
  await pause(100); // nobody tells that there is no bus
  const told = await new Promise<string>(clicked => {
    let heard = '';
    openBus(home, text => (heard += text));
    platform.notify({ ...later, title: 'refused' });
    const notice = { title: 'An', body: 'C:\\new <b>', icon: '', silent: false };
    platform.notify({ ...notice, click: () => clicked(heard) });
  });
  delete process.env.DBUS_SESSION_BUS_ADDRESS; // the browser would wait for its answers
  assert.match(told, /\0An\0.*C:\\new &#60;b&#62;/s);

  await Promise.all([window.show(), window.show()]);
  await debug.close();
  await attach();
  window.send('onOpenChat', 'binh');
  assert.deepEqual(await page.evaluate('chats'), ['binh']);
  await holds('notices.length');
  assert.deepEqual(await page.evaluate('notices'), ['Gọi thợ', 'refused']);
});
