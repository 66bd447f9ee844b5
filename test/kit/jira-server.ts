/** A small Jira on loopback, whose issues live in memory, and issues as the page gets them. */
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import type { JiraIssue } from '../../src/shared/jira.ts';
import { openHttpServer } from './http-server.ts';

export const jiraIssue = (fields: Partial<JiraIssue> = {}): JiraIssue => ({
  key: 'KT-7',
  summary: 'Sửa hoá đơn',
  status: 'Đang làm',
  statusCat: 'indeterminate',
  priority: 'normal',
  priorityName: 'Medium',
  project: 'KT',
  type: 'Task',
  updated: 0,
  ...fields,
});

export const TOKEN = 'bi-mat';
const ME = { name: 'chau.tran', displayName: 'Trần Minh Châu' };
const STATUSES = [
  { id: '1', name: 'Cần làm', statusCategory: { key: 'new' } },
  { id: '3', name: 'Đang làm', statusCategory: { key: 'indeterminate' } },
  { id: '5', name: 'Xong', statusCategory: { key: 'done' } },
];

interface Raw {
  key: string;
  fields: Record<string, unknown>;
}
interface Request {
  method: string;
  path: string;
  query: URLSearchParams;
  body: any;
}

interface JiraServer {
  url: string;
  /** The token, which is also Châu's password. */
  token: string;
  issues: Map<string, Raw>;
  /** What was asked, oldest first. */
  requests: Request[];
  /** Answers a request in place of the server: a status with a body, or nothing to let it answer. It may take its time. */
  instead: ((request: Request) => Other | Promise<Other>) | null;
}
type Other = { status: number; body?: string; location?: string } | undefined;

const rawIssue = (key: string, summary: string, more: Record<string, unknown> = {}): Raw => ({
  key,
  fields: {
    summary,
    status: STATUSES[0],
    priority: { name: 'Medium' },
    project: { key: key.split('-')[0] },
    issuetype: { name: 'Story', subtask: false },
    updated: '2026-10-01T09:00:00.000+0700',
    assignee: ME,
    labels: [],
    timetracking: {},
    ...more,
  },
});

/** A project KT with a board, an active sprint and four issues. */
export async function startJira(t: TestContext): Promise<JiraServer> {
  const issues = new Map(
    [
      rawIssue('KT-1', 'Đối chiếu công nợ quý 4', {
        duedate: '2026-10-17',
        priority: { name: 'Highest' },
        description: 'Theo bảng của phòng Kinh doanh.',
        customfield_10002: 5,
        timetracking: {
          originalEstimateSeconds: 28_800,
          remainingEstimateSeconds: 25_200,
          timeSpentSeconds: 3_600,
        },
        subtasks: [
          { key: 'KT-3', fields: { summary: 'Lấy sao kê', status: STATUSES[2] } },
          { key: 'KT-4', fields: { summary: 'Gọi khách hàng', status: STATUSES[0] } },
        ],
      }),
      rawIssue('KT-2', 'Sửa mẫu hoá đơn', { status: STATUSES[1], customfield_10002: 3 }),
      rawIssue('KT-3', 'Lấy sao kê', {
        status: STATUSES[2],
        issuetype: { name: 'Sub-task', subtask: true },
        parent: { key: 'KT-1', fields: { summary: 'Đối chiếu công nợ quý 4' } },
      }),
      rawIssue('KT-9', 'Phần việc của mục ở đợt khác', {
        issuetype: { name: 'Sub-task', subtask: true },
        parent: { key: 'KT-8', fields: { summary: 'Mục ở đợt khác' } },
      }),
    ].map(issue => [issue.key, issue]),
  );
  const jira: JiraServer = { url: '', token: TOKEN, issues, requests: [], instead: null };
  const comments: Record<string, object[]> = {};
  const worklogs: Record<string, object[]> = {};
  const steps = STATUSES.map((to, i) => ({ id: String(11 + i), name: to.name, to }));
  const types = [
    { id: '10001', name: 'Story', subtask: false },
    { id: '10003', name: 'Sub-task', subtask: true },
  ];
  const project = { key: 'KT', name: 'Kế toán', lead: ME, projectTypeKey: 'software', issueTypes: types };
  const board = { id: 7, name: 'Bảng Kế toán', location: { projectKey: 'KT' } };
  const sprint = {
    id: 21,
    name: 'Đợt 21',
    state: 'active',
    goal: 'Khoá sổ quý 4',
    startDate: '2026-10-05T09:00:00.000+0700',
    endDate: '2026-10-19T18:00:00.000+0700',
  };
  const entry = { author: ME, created: '2026-10-02T09:00:00.000+0700' };

  function answer({ method, path, query, body }: Request): unknown {
    const [, key = '', part = '', id] =
      /^\/rest\/api\/2\/issue\/([^/]+)(?:\/(\w+)(?:\/(\d+))?)?$/.exec(path) ?? [];
    const issue = issues.get(key);
    if (key && !issue) return undefined;
    const list = (lists: Record<string, object[]>) => (lists[key] ??= []);
    const add = (lists: Record<string, object[]>) => {
      const made = { id: String(100 + list(lists).length), ...entry, ...body };
      list(lists).push(made);
      return made;
    };
    const found = (jql = '') => {
      // Those that are done have their resolution, as in Jira's own workflows.
      const isOpen = ({ fields }: Raw) => fields.status !== STATUSES[2];
      const listed = [...issues.values()].filter(
        jql.includes('resolution = Unresolved') ? isOpen : () => true,
      );
      return { issues: listed, total: listed.length };
    };
    switch (`${method} ${issue ? `issue/${part}` : path}`) {
      case 'GET /rest/api/2/myself':
        return ME;
      case 'GET /rest/api/2/search':
        return query.get('jql')!.includes('text ~') ? { issues: [], total: 0 } : found(query.get('jql')!);
      case 'GET /rest/api/2/project':
        return [project];
      case 'GET /rest/api/2/project/KT':
        return project;
      case 'GET /rest/agile/1.0/board':
        return { values: [board] };
      case 'GET /rest/agile/1.0/board/7':
        return board;
      case 'GET /rest/agile/1.0/board/7/sprint':
        return { values: [sprint] };
      case 'GET /rest/agile/1.0/board/7/configuration':
        return {
          columnConfig: { columns: STATUSES.map(({ id, name }) => ({ name, statuses: [{ id }] })) },
          estimation: { type: 'field', field: { fieldId: 'customfield_10002' } },
        };
      case 'GET /rest/agile/1.0/sprint/21/issue':
        return found();
      case 'POST /rest/api/2/issue': {
        const made = `KT-${issues.size + 10}`;
        issues.set(made, rawIssue(made, body.fields.summary, { description: body.fields.description }));
        return { key: made };
      }
      case 'GET issue/':
        return issue;
      case 'PUT issue/':
        Object.assign(issue!.fields, body.fields);
        return null;
      case 'PUT issue/assignee':
        issue!.fields.assignee = body.name && ME;
        return null;
      case 'GET issue/transitions':
        return { transitions: steps };
      case 'POST issue/transitions':
        issue!.fields.status = steps.find(step => step.id === body.transition.id)!.to;
        return null;
      case 'GET issue/comment':
        return { comments: list(comments) };
      case 'POST issue/comment':
        return add(comments);
      case 'GET issue/worklog':
        return { worklogs: list(worklogs) };
      case 'POST issue/worklog':
        return add(worklogs);
      case 'DELETE issue/worklog':
        worklogs[key] = list(worklogs).filter(one => (one as { id: string }).id !== id);
        return null;
      default:
        return undefined;
    }
  }

  jira.url = await openHttpServer(t, async (incoming, response) => {
    const { pathname: path, searchParams: query } = new URL(incoming.url!, 'http://jira');
    const sent = await text(incoming);
    const request: Request = { method: incoming.method!, path, query, body: sent && JSON.parse(sent) };
    jira.requests.push(request);
    const other = await jira.instead?.(request);
    if (other) {
      response.writeHead(other.status, other.location ? { Location: other.location } : {});
      return response.end(other.body);
    }
    const { authorization = '', 'user-agent': program = '' } = incoming.headers;
    const password = Buffer.from(`${ME.name}:${jira.token}`).toString('base64');
    if (![`Bearer ${jira.token}`, `Basic ${password}`].includes(authorization))
      return response.writeHead(401, { 'X-Seraph-LoginReason': 'AUTHENTICATED_FAILED' }).end();
    // Only its own pages may change anything from a browser, whatever the headers say.
    if (request.method !== 'GET' && program.includes('Mozilla'))
      return response.writeHead(403).end('XSRF check failed');
    const result = answer(request);
    if (result === undefined) return response.writeHead(404).end();
    if (result === null) return response.writeHead(204).end();
    response.end(JSON.stringify(result));
  });
  return jira;
}
