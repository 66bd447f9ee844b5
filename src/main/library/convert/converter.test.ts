import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import type { ConvProgress } from '../../../shared/bridge/library.ts';
import { createLegacyConverter, type LegacyConverterDeps } from './converter.ts';

/** Stands in for an office program, and does what the document says. */
const STAND_IN = `
import { readFileSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
const { TALVERO_CV_SRC: source, TALVERO_CV_DST: target, TALVERO_CV_APP: app, TALVERO_CV_FMT: format } = process.env;
const text = readFileSync(source, 'utf8');
const [order, rest] = text.split(':');
if (order === 'save') writeFileSync(target, 'PK\\x03\\x04' + app + format + (rest || basename(source)));
if (order === 'say') console.log('ERR:' + rest);
if (order === 'exit') process.exitCode = Number(rest);
if (order === 'hang') setInterval(() => {}, 1000);
`;

function withStandIn(deps: Partial<LegacyConverterDeps> = {}) {
  const folder = temporaryFolder();
  const program = join(folder, 'office.mjs');
  writeFileSync(program, STAND_IN);
  const events: ConvProgress[] = [];
  const started: string[] = [];
  const converter = createLegacyConverter({
    cacheDir: join(folder, 'cache'),
    locale: () => 'vi',
    sofficeCandidates: [],
    regQuery: async key => (key.includes('PowerPoint') ? null : 'Word.Application.16'),
    launcher: (_, args) => {
      started.push(args[0]!);
      return [process.execPath, [program]];
    },
    onProgress: event => {
      events.push(event);
      throw new Error('a listener’s fault');
    },
    ...deps,
  });
  const file = (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  };
  const phases = (jobId?: string) =>
    events
      .filter(event => !jobId || event.jobId === jobId)
      .map(event => event.phase)
      .join(' ');
  return { folder, converter, events, started, file, phases };
}

test('each end of an office program has its code', async () => {
  const { converter, file, phases, folder } = withStandIn();
  for (const [name, text, target, code] of [
    ['a.txt', 'save:', 'docx', 'unsupported'],
    ['a.doc', 'save:', 'xlsx', 'unsupported'],
    ['a.ppt', 'save:', 'pptx', 'noEngine'],
    ['busy.doc', 'say:appBusy', 'docx', 'appBusy'],
    ['locked.doc', 'say:800a1520', 'docx', 'protected'],
    ['empty.doc', 'exit:0', 'docx', 'noOutput'],
    ['broken.xls', 'exit:1', 'xlsx', 'engineFailed'],
  ] as const)
    assert.deepEqual(await converter.convert(file(name, text), target), { ok: false, code }, name);
  assert.deepEqual(await converter.convert(join(folder, 'none.doc'), 'docx'), {
    ok: false,
    code: 'notFound',
  });
  assert.equal(phases(), Array(4).fill('queued copy convert error').join(' '));
  assert.deepEqual(readdirSync(join(folder, 'cache/jobs')), []);
});

test('the program finds the document under its own name, which may stand in its text', async () => {
  const { converter, file } = withStandIn();
  for (const [name, seen] of [
    ['Hợp đồng.5.doc', 'Hợp đồng.5.doc'],
    ['Hợp đồng [ký].doc', 'Hợp đồng [ký].doc'],
    [`${'a'.repeat(120)}.doc`, 'input.doc'],
    ['Lương [T12].xls', 'input.xls'],
  ] as const) {
    const result = await converter.convert(file(name, 'save:'), name.endsWith('.xls') ? 'xlsx' : 'docx');
    assert.ok(result.ok && readFileSync(result.path, 'utf8').endsWith(seen));
  }
});

test('a result is kept until the file changes', async () => {
  const { converter, file, phases } = withStandIn();
  const path = file('Báo cáo.xls', 'save:1');
  assert.deepEqual(await converter.convert(path, 'xlsx', { cacheOnly: true }), {
    ok: false,
    code: 'notCached',
  });
  const first = await converter.convert(path, 'xlsx');
  assert.ok(first.ok && !first.cached);
  assert.equal(readFileSync(first.path, 'latin1'), 'PK\x03\x04excel511');
  assert.deepEqual(await converter.convert(path, 'xlsx'), { ...first, cached: true });
  assert.equal(phases(), 'queued copy convert done');
  file('Báo cáo.xls', 'save:22');
  assert.deepEqual(await converter.convert(path, 'xlsx', { cacheOnly: true }), {
    ok: false,
    code: 'notCached',
  });
  const second = await converter.convert(path, 'xlsx');
  assert.ok(second.ok && second.path !== first.path);
});

test('an office program has one job at a time, and a job can be cancelled from its first moment', async () => {
  const { converter, file, phases, started } = withStandIn();
  const [hanging, waiting] = [file('a.doc', 'hang:'), file('b.doc', 'save:')];
  // While the programs are still being looked for:
  const early = converter.convert(waiting, 'docx', { jobId: 'early' });
  assert.deepEqual(await converter.convert(waiting, 'docx', { jobId: 'early' }), {
    ok: false,
    code: 'invalid',
  });
  assert.ok(converter.cancel('early'));
  assert.deepEqual(await early, { ok: false, code: 'cancelled' });

  const reached = async (job: string, phase: string) => {
    while (!phases(job).endsWith(phase)) await new Promise(setImmediate);
  };
  const first = converter.convert(hanging, 'docx', { jobId: 'first' });
  await reached('first', 'convert');
  const second = converter.convert(waiting, 'docx', { jobId: 'second' });
  await reached('second', 'queued');
  assert.equal(converter.running(), 2);
  assert.ok(converter.cancel('second'));
  assert.equal(phases('second'), 'queued');
  converter.dispose();
  assert.deepEqual([await first, await second], Array(2).fill({ ok: false, code: 'cancelled' }));
  assert.equal(`${phases('first')}, ${phases('second')}`, 'queued copy convert cancelled, queued cancelled');
  assert.equal(started.length, 1);
  assert.deepEqual(await converter.convert(waiting, 'docx'), { ok: false, code: 'cancelled' });
  assert.ok(!converter.cancel('first'));
});

test('office processes that a conversion leaves behind are ended, once their whole number is known', async () => {
  const killed: number[] = [];
  const { converter, file } = withStandIn({
    async run(_, __, { onStdout }) {
      for (const text of ['PID:12', '345\r\nPID:', '678\r\nPID:9']) onStdout!(text);
      return { code: null, stdout: '', timedOut: true, aborted: false };
    },
    killPid: pid => killed.push(pid),
  });
  assert.deepEqual(await converter.convert(file('a.doc', ''), 'docx'), { ok: false, code: 'timeout' });
  assert.deepEqual(killed, [12345, 678]);
});

test('old results and the folders of crashed jobs go, the least recently used first', async () => {
  const { converter, folder } = withStandIn({ cacheMaxBytes: 250, now: () => 1e12 });
  const put = (path: string, size: number, ageHours: number) => {
    const whole = join(folder, 'cache', path);
    mkdirSync(join(whole, '..'), { recursive: true });
    if (size) writeFileSync(whole, Buffer.alloc(size));
    else mkdirSync(whole);
    const time = new Date(1e12 - ageHours * 3_600_000);
    utimesSync(whole, time, time);
  };
  put('out/old.docx', 1, 24 * 8);
  put('out/a.docx', 100, 5);
  put('out/b.docx', 100, 4);
  put('out/c.docx', 100, 3);
  put('out/x.docx.abcdef.tmp', 1, 2);
  put('out/y.docx.abcdef.tmp', 1, 0);
  put('jobs/crashed-00000000', 0, 2);
  put('jobs/recent-00000000', 0, 0);
  const passes = [converter.cleanup(), converter.cleanup(), converter.cleanup()];
  assert.equal(passes[1], passes[2]);
  await Promise.all(passes);
  assert.deepEqual(readdirSync(join(folder, 'cache/out')), ['b.docx', 'c.docx', 'y.docx.abcdef.tmp']);
  assert.deepEqual(readdirSync(join(folder, 'cache/jobs')), ['recent-00000000']);
});
