/** The demo's Jira, connected from the start. What is changed there lasts as long as the page. */
import type { JiraComment, JiraConfig, JiraList, JiraWorklog } from '../../shared/jira.ts';
import { HOUR_MS } from '../../shared/units.ts';
import type { Answers, Emit } from './answers.ts';
import {
  boardAnswers,
  boardIssues,
  inStatus,
  JIRA_STATUSES,
  JIRA_USER,
  type SampleIssue,
  sampleIssue,
} from './jira-boards.ts';
import { PEERS } from './sample.ts';

const opened = Date.now();
const DUE_HOUR = 18;
const dueOn = (day: Date): number => day.setHours(DUE_HOUR, 0, 0, 0);
const dueIn = (days: number): number => dueOn(new Date(opened + days * 24 * HOUR_MS));

const CONFIG: JiraConfig = {
  configured: true,
  baseUrl: 'https://jira.example.com',
  auth: 'pat',
  username: '',
  user: JIRA_USER,
};
const TYPES = ['Task', 'Bug', 'Story'].map((name, i) => ({ id: String(i + 1), name }));

const mine = (number: number, summary: string, more: Partial<SampleIssue>) =>
  sampleIssue(`HCN-${number}`, summary, {
    assignee: JIRA_USER,
    reporter: PEERS[0]!.name,
    labels: ['demo'],
    updated: opened - 2 * HOUR_MS,
    time: { estimate: 28_800, spent: 0, remaining: 28_800 },
    ...more,
  });

function ownIssues(): SampleIssue[] {
  const parent = { key: 'HCN-101', summary: 'Cập nhật định mức văn phòng phẩm quý sau' };
  const part = (number: number, statusId: string, summary: string) =>
    sampleIssue(`HCN-${number}`, summary, {
      ...inStatus(statusId),
      type: 'Sub-task',
      parent,
      updated: opened - HOUR_MS,
    });
  return [
    mine(101, parent.summary, {
      ...inStatus('2'),
      priority: 'high',
      priorityName: 'High',
      due: dueIn(1),
      description: 'Lấy số đã dùng của từng phòng trong quý này.\nPhòng nào vượt thì hỏi lại trưởng phòng.',
      time: { estimate: 28_800, spent: 5400, remaining: 23_400 },
    }),
    part(104, '3', 'Xuất số liệu từ kho'),
    part(105, '2', 'So với định mức cũ'),
    part(106, '1', 'Gửi các phòng xác nhận'),
    mine(102, 'Gia hạn hợp đồng bảo trì thang máy', { due: dueIn(3) }),
    mine(103, 'Nộp báo cáo sử dụng lao động', {
      priority: 'urgent',
      priorityName: 'Highest',
      due: dueIn(-1),
      description: 'Nộp trực tuyến, rồi lưu biên nhận vào tủ hồ sơ.',
    }),
  ];
}

const COMMENT: JiraComment = {
  id: '1',
  author: PEERS[1]!.name,
  body: 'Phòng Kho đã gửi số, còn thiếu phòng Kinh doanh.',
  created: opened - 5 * HOUR_MS,
};
const WORKLOG: JiraWorklog = {
  id: '1',
  author: JIRA_USER,
  seconds: 5400,
  started: opened - 20 * HOUR_MS,
  comment: 'Tổng hợp số liệu',
};

export function jiraAnswers(emit: Pick<Emit, 'onJiraUpdated'>) {
  let config = CONFIG;
  const issues = new Map([...ownIssues(), ...boardIssues()].map(issue => [issue.key, issue]));
  const comments = new Map([['HCN-101', [COMMENT]]]);
  const worklogs = new Map([['HCN-101', [WORKLOG]]]);

  let lastId = 100;
  const newId = () => String(++lastId);
  const ok = { ok: true } as const;
  const notFound = { ok: false, error: 'notFound' } as const;

  function myIssues(): JiraList {
    const list = [...issues.values()].filter(
      ({ assignee, statusCat }) => assignee === JIRA_USER && statusCat !== 'done',
    );
    return { issues: list, total: list.length };
  }

  /** An issue tells of its subtasks, too. */
  function tellParent({ parent }: SampleIssue) {
    const whole = issues.get(parent?.key ?? '');
    if (!whole) return;
    whole.subtasks = [...issues.values()]
      .filter(part => part.parent?.key === whole.key)
      .map(({ key, summary, status, statusCat }) => ({ key, summary, status, statusCat }));
  }
  for (const issue of issues.values()) tellParent(issue);

  /** Takes a new or changed issue; the user's list follows. */
  function put(issue: SampleIssue) {
    issues.set(issue.key, { ...issue, updated: Date.now() });
    tellParent(issue);
    setTimeout(() => emit.onJiraUpdated(myIssues()));
  }
  function change(key: string, news: Partial<SampleIssue>) {
    const issue = issues.get(key);
    if (!issue) return notFound;
    put({ ...issue, ...news });
    return ok;
  }
  function spend(key: string, seconds: number) {
    const { estimate = 0, spent = 0 } = issues.get(key)?.time ?? {};
    const sum = spent + seconds;
    return change(key, { time: { estimate, spent: sum, remaining: Math.max(0, estimate - sum) } });
  }

  const steps = ({ statusId }: SampleIssue) =>
    JIRA_STATUSES.filter(({ id }) => id !== statusId).map(({ id, name, cat }) => ({
      id,
      name,
      toStatus: name,
      toStatusId: id,
      toCat: cat,
    }));

  return {
    ...boardAnswers(issues),
    jiraGetConfig: () => config,
    jiraConnect: () => {
      config = CONFIG;
      return { ...ok, user: JIRA_USER };
    },
    jiraCancelConnect: () => undefined,
    jiraDisconnect: () => {
      config = { configured: false, baseUrl: '', auth: 'pat', username: '' };
      return config;
    },
    jiraTryAgain: () => undefined,
    jiraIssues: () => ({ ...ok, ...myIssues() }),
    jiraDetail: key => {
      const issue = issues.get(key);
      if (!issue) return notFound;
      return {
        ...ok,
        issue: { time: {}, ...issue },
        transitions: steps(issue),
        comments: comments.get(key) ?? [],
        worklogs: worklogs.get(key) ?? [],
      };
    },
    jiraTransitions: key => {
      const issue = issues.get(key);
      return issue ? { ...ok, transitions: steps(issue) } : notFound;
    },
    jiraTransition: (key, id) => change(key, inStatus(id)),
    jiraUpdateIssue: (key, { dueDate, ...texts }) =>
      change(key, {
        ...texts,
        ...(dueDate !== undefined && { due: dueDate ? dueOn(new Date(`${dueDate}T00:00`)) : undefined }),
      }),
    jiraAssign: (key, who) => change(key, { assignee: who === 'me' ? JIRA_USER : undefined }),
    jiraComment: (key, text) => {
      const comment = { id: newId(), author: JIRA_USER, body: text.trim(), created: Date.now() };
      comments.set(key, [...(comments.get(key) ?? []), comment]);
      return { ...ok, comment };
    },
    jiraAddWorklog: (key, seconds, started, comment = '') => {
      const worklog = { id: newId(), author: JIRA_USER, seconds, started, comment };
      worklogs.set(key, [worklog, ...(worklogs.get(key) ?? [])]);
      spend(key, seconds);
      return { ...ok, worklog };
    },
    jiraDeleteWorklog: (key, id) => {
      const list = worklogs.get(key) ?? [];
      worklogs.set(
        key,
        list.filter(log => log.id !== id),
      );
      return spend(key, -(list.find(log => log.id === id)?.seconds ?? 0));
    },
    jiraIssueTypes: () => ({ ...ok, types: TYPES }),
    jiraCreateIssue: (projectKey, typeId, summary, description) => {
      const key = `${projectKey}-${300 + Number(newId())}`;
      put(sampleIssue(key, summary, { description, type: TYPES.find(({ id }) => id === typeId)?.name }));
      return { ...ok, key };
    },
    jiraCreateSubtask: (parentKey, summary) => {
      const parent = issues.get(parentKey);
      if (!parent) return notFound;
      const key = `${parent.project}-${300 + Number(newId())}`;
      put(
        sampleIssue(key, summary, { type: 'Sub-task', parent: { key: parentKey, summary: parent.summary } }),
      );
      return { ...ok, key };
    },
  } satisfies Partial<Answers>;
}
