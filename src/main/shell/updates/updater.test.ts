import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { type TestContext, test } from 'node:test';
import { openHttpServer } from '../../../../test/kit/http-server.ts';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import type { UpdateState } from '../../../shared/bridge/shell.ts';
import { createAppUpdater } from './app-updater.ts';
import { retellUpdate, updateOperations } from './update-operations.ts';
import { cmpVer, Updater } from './updater.ts';

const HOUR_MS = 3_600_000;
const newer = { latest: '1.3', url: 'https://talvero.example/get' };

async function published(t: TestContext, answer: RequestListener, flags: Record<string, string> = {}) {
  let requests = 0;
  const server = await openHttpServer(t, (request, response) => {
    requests++;
    answer(request, response);
  });
  const parts = shellParts({ flags });
  const url = `${server}/update/version.json`;
  const updater = new Updater({ version: '1.2.0', flags: parts.flags, fetch, now: parts.now, url });
  return { ...parts, updater, requests: () => requests };
}

test('versions compare part by part', () => {
  for (const [a, b, order] of [
    ['1.2', '1.2.0', 0],
    ['1.10', '1.9', 1],
    ['1.2.3-beta', '1.2.3', 0],
    ['0.9', '1', -1],
    [undefined, '0', 0],
    ['x.1', '0.1', 0],
  ] as const)
    assert.equal(cmpVer(a, b), order, `${a} and ${b}`);
});

test('which manifest is offered', () => {
  for (const [why, manifest, offered, skipped] of [
    ['a newer version', newer, '1.3'],
    ['the running version', { ...newer, latest: '1.2' }],
    ['no address', { latest: '1.3' }],
    ['the recommended one first', { ...newer, recommended: '1.2.5' }, '1.2.5'],
    ['a skipped one', newer, undefined, '1.3'],
    ['one after the skipped one', newer, '1.3', '1.2.9'],
    ['a mandatory one, though skipped', { ...newer, mandatory: true }, '1.3', '1.3'],
    [
      'a new protocol, though skipped and not newer',
      { ...newer, latest: '1.2', minProtocol: 2 },
      '1.2',
      '1.2',
    ],
    ['not an object', 7],
  ] as [string, unknown, string?, string?][]) {
    const { flags } = shellParts({ flags: { 'update.manifest': JSON.stringify(manifest) } });
    const updater = new Updater({ version: '1.2.0', flags, fetch });
    if (skipped) updater.skip(skipped);
    assert.equal(updater.evaluate()?.version, offered, why);
  }
});

test('the manifest is fetched once a day, and a failed attempt counts', async t => {
  let status = 200;
  const { updater, requests, clock } = await published(t, (_, response) =>
    response.writeHead(status).end(JSON.stringify(newer)),
  );
  assert.equal((await updater.check(false))?.version, '1.3');
  clock.now += 23 * HOUR_MS;
  assert.equal((await updater.check(false))?.version, '1.3', 'the remembered one is offered again');
  assert.equal(requests(), 1);
  clock.now += 2 * HOUR_MS;
  status = 404;
  assert.equal((await updater.check(false))?.version, '1.3', 'a failure keeps the remembered one');
  await updater.check(false);
  assert.equal(requests(), 2);
  updater.setEnabled(false);
  assert.equal(await updater.check(false), null);
  assert.equal((await updater.check(true))?.version, '1.3');
  assert.equal(requests(), 3);
});

test('a useless time of the last check counts as none', async t => {
  for (const lastCheck of ['soon', String(Date.now() + 1000 * HOUR_MS)]) {
    const { updater, requests } = await published(t, (_, response) => response.end('{}'), {
      'update.lastCheck': lastCheck,
    });
    await updater.check(false);
    assert.equal(requests(), 1, lastCheck);
  }
});

test('no manifest comes of a damaged, endless or silent answer', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { updater } = await published(t, (_, response) => response.end('<html>'));
  assert.equal(await updater.fetch(), null);
  const long = await published(t, (_, response) => response.end(JSON.stringify('x'.repeat(65_536))));
  assert.equal(await long.updater.fetch(), null);
  const silent = await published(t, (_, response) => {
    response.write('{');
    t.mock.timers.tick(5_000);
  });
  assert.equal(await silent.updater.fetch(), null);
});

test('a new version is downloaded when asked for, then installed when asked for', async () => {
  const states: UpdateState[] = [];
  let installed = 0;
  let isAllowed = false;
  const updater = createAppUpdater({
    toPage: { onUpdateProgress: state => void states.push(state) },
    platform: {
      version: '1.2.0',
      selfUpdate: {
        check: async () => '1.3.0',
        download: async progress => progress(41.6),
        install: async () => isAllowed && !!++installed,
      },
    },
  });
  assert.equal(await updater.install(), false);
  await updater.download();
  assert.deepEqual(states, [
    { status: 'checking' },
    { status: 'downloading', version: '1.3.0', percent: 0 },
    { status: 'downloading', version: '1.3.0', percent: 42 },
    { status: 'ready', version: '1.3.0' },
  ]);
  // Without an administrator's password the program goes on, and may try again.
  assert.deepEqual([await updater.install(), updater.state().status], [false, 'ready']);
  isAllowed = true;
  assert.deepEqual(await Promise.all([updater.install(), updater.install()]), [true, true]);
  assert.equal(installed, 1);
});

test('a page that was loaded anew hears of the offer and of its download', () => {
  for (const [enabled, told] of [
    ['1', ['onUpdateProgress', 'onUpdateAvailable']],
    ['0', []],
  ] as const) {
    const { flags, toPage, events } = shellParts({
      flags: { 'update.manifest': JSON.stringify(newer), 'update.enabled': enabled },
    });
    const updater = new Updater({ version: '1.2.0', flags, fetch });
    retellUpdate({ updater, toPage, appUpdater: { state: () => ({ status: 'ready' }) } });
    assert.deepEqual(
      events.map(([name]) => name),
      told,
    );
  }
});

test('the download page opens when the program cannot update itself', async () => {
  const check = async (version: string | null | Error) => {
    if (version instanceof Error) throw version;
    return version;
  };
  for (const [why, found, mandatory, status, opened] of [
    ['an unpackaged build', undefined, false, 'unsupported', true],
    ['a failed download', new Error('offline'), false, 'error', true],
    ['nothing new in the feed', null, false, 'idle', false],
    ['a mandatory version that the feed lacks', '1.2.0', true, 'idle', true],
  ] as const) {
    const parts = shellParts({ flags: { 'update.manifest': JSON.stringify({ ...newer, mandatory }) } });
    const pages: unknown[] = [];
    const operations = updateOperations({
      updater: new Updater({ version: '1.2.0', flags: parts.flags, fetch }),
      appUpdater: createAppUpdater({
        toPage: parts.toPage,
        platform: {
          version: '1.2.0',
          selfUpdate:
            found === undefined
              ? null
              : { check: () => check(found), download: async () => {}, install: async () => true },
        },
      }),
      platform: { openExternal: url => void pages.push(url) },
      toPage: parts.toPage,
    });
    assert.equal((await operations.downloadUpdate(newer.url)).status, status, why);
    assert.deepEqual(pages, opened ? [newer.url] : [], why);
    assert.equal(await operations.installUpdate(), false);
  }
});
