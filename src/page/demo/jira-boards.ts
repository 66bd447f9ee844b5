/** The demo's Jira: its projects and issues, in Vietnamese in every language of the interface, and its one board. */
import { fold } from '../../shared/fold.ts';
import type { JiraProject, JiraSprint, JiraStatusCat, SprintIssue } from '../../shared/jira.ts';
import { summarizeProject } from '../../shared/project-figures.ts';
import { DAY_MS } from '../../shared/units.ts';
import type { Answers } from './answers.ts';
import { PEERS } from './sample.ts';

/** Whom the user is signed in as. */
export const JIRA_USER = 'Demo';

const HOUR = 3600;
const opened = Date.now();

const [THAO, DAT, TRANG] = PEERS.map(({ name }) => name) as [string, string, string];

export const JIRA_STATUSES: { id: string; name: string; cat: JiraStatusCat }[] = [
  { id: '1', name: 'To Do', cat: 'new' },
  { id: '2', name: 'In Progress', cat: 'indeterminate' },
  { id: '3', name: 'Done', cat: 'done' },
];

const PROJECTS: JiraProject[] = [
  { key: 'HCN', name: 'Hành chính nhân sự', lead: THAO, type: 'software' },
  { key: 'KHO', name: 'Kho vận miền Trung', lead: DAT, type: 'software' },
  { key: 'KTT', name: 'Kế toán – Tài chính', lead: TRANG, type: 'business' },
];

const BOARD = { id: 1, name: 'Bảng Hành chính nhân sự', project: 'HCN' };
const SPRINT: JiraSprint = {
  id: 11,
  name: 'Sprint 12',
  state: 'active',
  start: opened - 8 * DAY_MS,
  end: opened + 6 * DAY_MS,
  goal: 'Cả phòng làm việc được ở tầng 7 ngay trong tuần đầu.',
};
const SPRINTS: JiraSprint[] = [SPRINT, { id: 12, name: 'Sprint 13', state: 'future' }];

export interface SampleIssue extends SprintIssue {
  /** None for what waits in the backlog. */
  sprint?: number;
}

/** Gives an issue its status, as one step of the workflow does. */
export const inStatus = (statusId: string) => {
  const { name, cat } = JIRA_STATUSES.find(({ id }) => id === statusId)!;
  return { statusId, status: name, statusCat: cat };
};

export const sampleIssue = (key: string, summary: string, more: Partial<SampleIssue> = {}): SampleIssue => ({
  key,
  summary,
  ...inStatus('1'),
  priority: 'normal',
  priorityName: more.priority ?? 'Medium',
  project: key.split('-')[0]!,
  type: 'Task',
  updated: opened,
  labels: [],
  ...more,
});

const story = (
  number: number,
  statusId: string,
  assignee: string | undefined,
  points: number,
  priority: SampleIssue['priority'],
  summary: string,
  [estimate, spent]: [number, number],
): SampleIssue =>
  sampleIssue(`HCN-${number}`, summary, {
    ...inStatus(statusId),
    assignee,
    points,
    priority,
    type: 'Story',
    sprint: SPRINT.id,
    updated: opened - DAY_MS,
    time: { estimate: estimate * HOUR, spent: spent * HOUR, remaining: (estimate - spent) * HOUR },
  });

export const boardIssues = (): SampleIssue[] => {
  const first = story(21, '2', JIRA_USER, 5, 'high', 'Chốt sơ đồ chỗ ngồi tầng 7', [24, 14]);
  const parent = { key: first.key, summary: first.summary };
  const parts = [
    sampleIssue('HCN-29', 'Đo lại khu họp', { ...inStatus('3'), type: 'Sub-task', parent }),
    sampleIssue('HCN-30', 'Hỏi các phòng về máy in', { type: 'Sub-task', parent }),
  ];
  return [
    {
      ...first,
      subtasks: parts.map(({ key, summary, status, statusCat }) => ({ key, summary, status, statusCat })),
    },
    ...parts,
    story(22, '1', JIRA_USER, 3, 'normal', 'Đặt biển tên cho phòng họp mới', [8, 0]),
    story(23, '1', THAO, 8, 'urgent', 'Ký phụ lục thuê mặt bằng với toà nhà', [32, 4]),
    story(24, '3', DAT, 5, 'normal', 'Chọn nhà thầu chuyển đồ', [16, 18]),
    story(25, '2', THAO, 3, 'low', 'In thẻ ra vào cho nhân viên mới', [16, 12]),
    story(26, '3', DAT, 8, 'high', 'Kéo mạng và điện thoại lên tầng 7', [40, 38]),
    story(27, '1', undefined, 5, 'normal', 'Lên lịch chuyển đồ cho từng phòng', [24, 6]),
    story(28, '2', TRANG, 2, 'high', 'Báo địa chỉ mới cho khách hàng và cơ quan thuế', [16, 10]),
    sampleIssue('HCN-31', 'Viết nội quy dùng phòng họp', { type: 'Story' }),
    sampleIssue('HCN-32', 'Kiểm kê tủ hồ sơ cũ', { priority: 'high', priorityName: 'High', assignee: TRANG }),
    sampleIssue('HCN-33', 'Thay rèm cửa phía tây', { priority: 'low', priorityName: 'Low' }),
    ...PROJECTS.slice(1).map(({ key, name }) =>
      sampleIssue(`${key}-1`, `Rà soát việc quý sau của dự án ${name}`, { assignee: JIRA_USER }),
    ),
  ];
};

/** Those of a project that aren't done, what changed last first; subtasks stand with their parents. */
const openIssues = (issues: Iterable<SampleIssue>, project: string): SampleIssue[] =>
  [...issues]
    .filter(issue => issue.project === project && issue.statusCat !== 'done' && !issue.parent)
    .sort((a, b) => b.updated - a.updated);

/** What the boards and projects tell of the given issues. */
export const boardAnswers = (issues: ReadonlyMap<string, SampleIssue>) =>
  ({
    jiraBoards: () => ({ ok: true, boards: [BOARD] }),
    jiraSprint: (_, sprintId) => {
      const sprint = SPRINTS.find(({ id }) => id === sprintId) ?? SPRINT;
      const held = [...issues.values()].filter(issue => issue.sprint === sprint.id && !issue.parent);
      return {
        ok: true,
        data: {
          board: BOARD,
          sprints: SPRINTS,
          sprint,
          pointsField: 'customfield_10002',
          total: held.length,
          columns: JIRA_STATUSES.map(({ id, name }) => ({ name, statusIds: [id] })),
          issues: held.map(issue => ({
            ...issue,
            doneSubtasks: issue.subtasks?.filter(({ statusCat }) => statusCat === 'done').length,
          })),
        },
      };
    },
    jiraProjects: () => ({ ok: true, projects: PROJECTS }),
    jiraProjectOverview: key => {
      const open = openIssues(issues.values(), key);
      const project = PROJECTS.find(project => project.key === key) ?? { key, name: key };
      const boards = key === BOARD.project ? [{ board: BOARD, sprints: [SPRINT] }] : [];
      const figures = summarizeProject(open, JIRA_USER, Date.now());
      return {
        ok: true,
        overview: { project, total: open.length, sampled: open.length, boards, ...figures },
      };
    },
    jiraProjectIssues: (key, mode, query = '') => {
      const wanted = fold(query.trim());
      const found = openIssues(issues.values(), key).filter(
        issue => (mode === 'open' || !issue.sprint) && fold(`${issue.key} ${issue.summary}`).includes(wanted),
      );
      return { ok: true, issues: found, total: found.length, startAt: 0 };
    },
  }) satisfies Partial<Answers>;
