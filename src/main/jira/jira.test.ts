import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { type TestContext, test } from 'node:test';
import { createGzip } from 'node:zlib';
import { eventually } from '../../../test/kit/eventually.ts';
import { openHttpServer } from '../../../test/kit/http-server.ts';
import { jiraIssue, startJira, TOKEN } from '../../../test/kit/jira-server.ts';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { summarizeProject } from '../../shared/project-figures.ts';
import { MIB } from '../../shared/units.ts';
import type { Platform } from '../platform/types.ts';
import { isInsecureHttp, normalizeBaseUrl } from './address.ts';
import { jiraStamp } from './changes.ts';
import { createJira } from './create-jira.ts';
import { jqlSearchClause } from './projects.ts';
import { mapIssue, mapPriority } from './records.ts';

async function connected(t: TestContext) {
  const server = await startJira(t);
  const userData = temporaryFolder();
  const parts = shellParts();
  const protect = async (text: string) => Buffer.from(text).toString('base64');
  const unprotect = async (text: string) => Buffer.from(text, 'base64').toString();
  /** The desktop's requests look like a browser's, unless they say what they are. */
  const fetchAsDesktop = (url: string, request: RequestInit) =>
    fetch(url, { ...request, headers: { 'User-Agent': 'Mozilla/5.0', ...request.headers } });
  const platform = {
    folders: { userData },
    fetch: fetchAsDesktop,
    protect,
    unprotect,
  } as unknown as Platform;
  const { list, operations: jira } = createJira({ ...parts, platform, openWeb: () => {} });
  const login = { baseUrl: `${server.url}/browse/KT-1?x=1`, auth: 'pat', username: '', token: TOKEN };
  return { ...parts, server, jira, list, login, file: join(userData, 'jira.json') };
}

test('what is pasted as the address of a Jira', () => {
  for (const [pasted, address] of [
    [' https://Jira.Cong-Ty.vn/kt/browse/KT-1?focus=1 ', 'https://jira.cong-ty.vn/kt'],
    ['jira:8080/secure/Dashboard.jspa', 'https://jira:8080'],
    ['http://jira/browser/x/', 'http://jira/browser/x'],
    ['https://an:mat-khau@jira', null],
    ['ftp://jira', null],
    ['', null],
  ])
    assert.equal(normalizeBaseUrl(pasted), address, pasted!);
  for (const [address, insecure] of [
    ['http://jira', true],
    ['http://localhost:8080', false],
    ['http://[::1]', false],
    ['https://jira', false],
  ] as const)
    assert.equal(isInsecureHttp(address), insecure, address);
});

test('an answer that fills the memory once it is unpacked is no answer', async t => {
  const { jira, login } = await connected(t);
  const [blanks, zeros] = [Buffer.alloc(MIB, ' '), createGzip()];
  const packed = Readable.from(Array.from({ length: 1000 }, () => blanks)).pipe(zeros);
  let sent = 0;
  const baseUrl = await openHttpServer(t, (_, response) => {
    packed
      .on('data', ({ length }) => (sent += length))
      .pipe(response.writeHead(200, { 'Content-Encoding': 'gzip' }));
  });
  assert.deepEqual(await jira.jiraConnect({ ...login, baseUrl }), { ok: false, error: 'badResponse' });
  assert.ok(sent < 700_000, `${sent} of about a million bytes`); // the system takes some before anybody reads
});

test('a login is kept only when Jira accepts it, and never leaves as a text', async t => {
  const { jira, login, file, server } = await connected(t);
  assert.deepEqual(await jira.jiraIssues(), { ok: false, error: 'notConfigured' });
  assert.equal((await jira.jiraConnect({ ...login, token: '' })).ok, false);
  assert.equal(server.requests.length, 0);
  assert.deepEqual(await jira.jiraConnect({ ...login, token: 'sai' }), {
    ok: false,
    error: 'unauthorized',
    status: 401,
  });
  assert.equal(existsSync(file), false);

  assert.deepEqual(await jira.jiraConnect(login), { ok: true, user: 'Trần Minh Châu' });
  const stored = readFileSync(file, 'utf8');
  assert.ok(!stored.includes(TOKEN));
  assert.deepEqual(await jira.jiraGetConfig(), {
    configured: true,
    baseUrl: server.url,
    auth: 'pat',
    username: '',
    user: 'Trần Minh Châu',
  });
  await jira.jiraConnect({ ...login, token: 'sai' });
  assert.equal(readFileSync(file, 'utf8'), stored);
  assert.equal((await jira.jiraConnect({ ...login, token: '' })).ok, true, 'the stored token serves again');

  await jira.jiraDisconnect();
  assert.equal(existsSync(file), false);
  assert.deepEqual(await jira.jiraDetail('KT-1'), { ok: false, error: 'notConfigured' });
});

test('a password that is old reaches Jira once a day, and when the user wants it', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { jira, login, server } = await connected(t);
  const sent = () => server.requests.splice(0).length;
  await jira.jiraConnect({ ...login, auth: 'basic', username: 'chau.tran' });
  server.instead = ({ method }) => (method === 'PUT' ? { status: 401 } : undefined);
  await jira.jiraAssign('KT-1', 'none'); // which the user may not do
  assert.equal((await jira.jiraDetail('KT-1')).ok, true);

  server.token = 'mat-khau-moi';
  t.mock.timers.tick(5_000);
  sent();
  const read = () => Promise.all([jira.jiraIssues(), ...['KT-1', 'KT-2'].map(jira.jiraDetail)]);
  for (const [next, expected] of [
    [() => {}, 1],
    [() => {}, 0],
    [() => jira.jiraTryAgain(), 1],
    [() => t.mock.timers.tick(23 * 3_600_000), 0],
    [() => t.mock.timers.tick(2 * 3_600_000), 1],
  ] as const) {
    next();
    assert.deepEqual(
      (await read()).map(answer => !answer.ok && answer.error),
      Array(3).fill('unauthorized'),
    );
    assert.equal(sent(), expected);
  }
  await jira.jiraConnect({ ...login, auth: 'basic', username: 'chau.tran', token: server.token });
  assert.equal((await jira.jiraIssues()).ok, true, 'the user has signed in again');
});

test('a Jira that is still being tested is not connected any more once the user has left it', async t => {
  const { jira, login, file } = await connected(t);
  const connecting = jira.jiraConnect(login);
  await jira.jiraCancelConnect();
  assert.equal((await connecting).ok, false);
  assert.equal(existsSync(file), false);
});

test('the user reads and changes issues, and every list follows', async t => {
  const { jira, login, list, server } = await connected(t);
  await jira.jiraConnect(login);
  const issues = await jira.jiraIssues();
  assert.deepEqual(issues.ok && issues.issues.map(({ key }) => key), ['KT-1', 'KT-2', 'KT-9']);

  const summary = '  Đối chiếu \n công nợ ';
  assert.deepEqual(await jira.jiraUpdateIssue('KT-1', { summary, dueDate: null, status: 'x' }), { ok: true });
  assert.deepEqual(server.requests.find(({ method }) => method === 'PUT')?.body, {
    fields: { summary: 'Đối chiếu công nợ', duedate: null },
  });
  await jira.jiraTransition('KT-1', '13');
  await jira.jiraAssign('KT-1', 'none');
  await eventually(() => assert.equal(list.issues()[0]?.key, 'KT-2'));
  await jira.jiraComment('KT-1', ' Xong rồi ');
  await jira.jiraAddWorklog('KT-1', 3_600, Date.now(), '  ');
  const detail = await jira.jiraDetail('KT-1');
  assert.ok(detail.ok);
  assert.deepEqual(
    [detail.comments[0]?.body, detail.transitions.length, detail.issue.assignee, detail.issue.time?.spent],
    ['Xong rồi', 3, undefined, 3_600],
  );

  const created = await jira.jiraCreateSubtask('KT-1', 'Kiểm tra lại');
  assert.ok(created.ok);
  const before = server.requests.length;
  await jira.jiraCreateSubtask('KT-1', 'Gửi sếp');
  const asked = server.requests.slice(before).filter(({ path }) => path.includes('project'));
  assert.deepEqual(asked, [], 'the type of subtasks is known by now');

  for (const refused of [
    jira.jiraUpdateIssue('KT-1', {}),
    jira.jiraUpdateIssue('KT-1', { summary: ' ' }),
    jira.jiraUpdateIssue('KT-1', { dueDate: '2026-02-30' }),
    jira.jiraUpdateIssue('../../x', { summary: 'x' }),
    jira.jiraAddWorklog('KT-1', 59, Date.now(), ''),
    jira.jiraAddWorklog('KT-1', 60, Date.now() - 91 * 86_400_000, ''),
    jira.jiraDeleteWorklog('KT-1', 100),
    jira.jiraSprint(1.5, null),
    jira.jiraProjectIssues('KT"', 'open', '', 0),
  ])
    assert.deepEqual(await refused, { ok: false, error: 'invalidInput' });
});

test("a text that was written upon an old one doesn't take a colleague's place unasked", async t => {
  const { jira, login, server } = await connected(t);
  await jira.jiraConnect(login);
  const issue = server.issues.get('KT-1')!.fields;
  const from = { description: String(issue.description) };
  issue.description = 'Của Bình';
  const changed = { ok: false, error: 'changed' };
  assert.deepEqual(await jira.jiraUpdateIssue('KT-1', { description: 'Của An' }, from), changed);
  assert.equal(issue.description, 'Của Bình');
  for (const [description, known] of [
    ['Của Bình\nvà An', [{ description: 'Của Bình' }]],
    ['Của An', []],
  ] as const) {
    assert.deepEqual(await jira.jiraUpdateIssue('KT-1', { description }, ...known), { ok: true });
    assert.equal(issue.description, description);
  }
});

test('a change that was not made is never reported as made', async t => {
  const { jira, login, server } = await connected(t);
  await jira.jiraConnect(login);
  const errors = { errorMessages: ['Thiếu trường'], errors: { duedate: 'bắt buộc', x: 1 } };
  for (const [why, answer, error, message] of [
    ['sent to a page for signing in', { status: 302, location: '/login' }, 'notFound'],
    ['a page for signing in', { status: 200, body: '<html>' }, 'badResponse'],
    ['rejected', { status: 400, body: JSON.stringify(errors) }, 'invalidInput', 'Thiếu trường; bắt buộc'],
    ['a proxy in trouble', { status: 502, body: 'x' }, 'server'],
  ] as const) {
    server.instead = () => answer;
    const result = await jira.jiraUpdateIssue('KT-1', { summary: 'x' });
    assert.ok(!result.ok, why);
    assert.deepEqual([result.error, result.message], [error, message], why);
  }
});

test('what Jira is slow to add is added once, however often it is sent', async t => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  const { jira, login, server } = await connected(t);
  await jira.jiraConnect(login);
  const started = Date.now();
  const posts = () => server.requests.filter(({ method }) => method === 'POST').length;
  for (const add of [
    () => jira.jiraCreateIssue('KT', '10001', 'Đối chiếu công nợ', ''),
    () => jira.jiraCreateSubtask('KT-1', 'Gửi sếp'),
    () => jira.jiraComment('KT-1', 'Xong rồi'),
    () => jira.jiraAddWorklog('KT-1', 3_600, started, ''),
  ]) {
    const before = posts();
    const asked = new Promise<() => void>(tell => {
      const slowly = () => new Promise<undefined>(answer => tell(() => answer(undefined)));
      server.instead = ({ method }) => (method === 'POST' ? slowly() : undefined);
    });
    const first = add();
    const goOn = await asked;
    t.mock.timers.tick(15_000);
    assert.equal((await first).ok, false);
    const second = add();
    goOn();
    assert.equal((await second).ok, true);
    assert.equal(posts(), before + 1);
    server.instead = null;
    assert.equal((await add()).ok, true);
    assert.equal(posts(), before + 2, 'the same is wanted once more');
  }
});

test('an issue that was created although no answer came is found, and not created again', async t => {
  const { jira, login, server } = await connected(t);
  await jira.jiraConnect(login);
  const create = () => jira.jiraCreateSubtask('KT-1', 'Gửi sếp');
  server.instead = ({ method }) => (method === 'POST' ? { status: 504 } : undefined);
  assert.deepEqual(await create(), { ok: false, error: 'unsure' });
  server.instead = null;
  assert.deepEqual(await create(), { ok: true, key: 'KT-14' }, 'it was not there');

  // This time the answer gets lost on its way back.
  server.instead = ({ method, body }) => {
    if (method !== 'POST') return undefined;
    server.issues.set('KT-50', { key: 'KT-50', fields: body.fields });
    return { status: 504 };
  };
  assert.equal((await create()).ok, false);
  const count = server.issues.size;
  assert.deepEqual(await create(), { ok: true, key: 'KT-50' });
  assert.equal(server.issues.size, count);
});

test('a sprint shows each piece of work once, with its points', async t => {
  const { jira, login } = await connected(t);
  await jira.jiraConnect(login);
  const sprint = await jira.jiraSprint(7, 99);
  assert.ok(sprint.ok);
  const { issues, columns, pointsField, total } = sprint.data;
  assert.deepEqual(
    issues.map(({ key, points, doneSubtasks, statusId }) => [key, points, doneSubtasks, statusId]),
    [
      ['KT-1', 5, 1, '1'],
      ['KT-2', 3, undefined, '3'],
      ['KT-9', undefined, undefined, '1'],
    ],
  );
  assert.deepEqual([columns.length, pointsField, total], [3, 'customfield_10002', 4]);
  const overview = await jira.jiraProjectOverview('KT');
  assert.ok(overview.ok);
  assert.deepEqual([overview.overview.mine, overview.overview.boards[0]?.sprints[0]?.name], [3, 'Đợt 21']);
});

test('Jira is read with care, and asked without its own signs', () => {
  for (const [name, priority] of Object.entries({
    Highest: 'urgent',
    Blocker: 'urgent',
    Major: 'high',
    Lowest: 'low',
    P3: 'normal',
    '': 'normal',
  }))
    assert.equal(mapPriority(name), priority, name);
  assert.equal(mapIssue({ key: 'kt-1', fields: {} }), null);
  assert.equal(mapIssue({ key: 'KT-1' }), null);
  const fields = { duedate: '2026-10-17', labels: [1, 'a'], subtasks: [{}], updated: 'x', timetracking: {} };
  const issue = mapIssue({ key: 'KT-1', fields })!;
  assert.deepEqual(
    [issue.due, issue.labels, issue.subtasks, issue.updated, issue.project],
    [new Date(2026, 9, 17, 18).getTime(), ['a'], undefined, 0, 'KT'],
  );
  for (const [typed, clause] of [
    ['abc-123', ' AND key = "ABC-123"'],
    ['phòng "họp" OR re-open', ' AND text ~ "phòng họp OR re open"'],
    ['ที่ประชุม', ' AND text ~ "ที่ประชุม"'],
    ['"] - (', ''],
  ] as const)
    assert.equal(jqlSearchClause(typed), clause, typed);
  assert.match(jiraStamp(Date.UTC(2026, 9, 17)), /^2026-10-1[67]T\d\d:\d\d:00\.000[+-]\d{4}$/);

  const figures = summarizeProject(
    [jiraIssue({ due: 5, time: { spent: 60 } }), jiraIssue({ assignee: 'An', statusCat: 'done', due: 5 })],
    'An',
    10,
  );
  assert.deepEqual(
    [figures.overdue, figures.unassigned, figures.mine, figures.byAssignee],
    [
      1,
      1,
      1,
      [
        { name: '', count: 1, spent: 60 },
        { name: 'An', count: 1, spent: 0 },
      ],
    ],
  );
});
