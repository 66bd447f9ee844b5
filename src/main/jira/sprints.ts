import { fields, list, plainText } from '../../shared/fields.ts';
import type {
  JiraBoard,
  JiraColumn,
  JiraResult,
  JiraSprint,
  SprintData,
  SprintIssue,
} from '../../shared/jira.ts';
import { type Call, failed } from './connection.ts';
import { ISSUE_FIELDS, isAmount, isNumericId, isWhole, mapIssue, mapped, timeOf } from './records.ts';

export const AGILE = '/rest/agile/1.0';

export function mapBoard(entry: unknown): JiraBoard | null {
  const { id, name, location } = fields(entry);
  if (!isWhole(id)) return null;
  return { id, name: plainText(name, 120), project: plainText(fields(location).projectKey, 40) || undefined };
}

export function mapSprint(entry: unknown): JiraSprint | null {
  const { id, name, state, startDate, endDate, goal } = fields(entry);
  if (!isWhole(id) || (state !== 'active' && state !== 'future')) return null;
  return {
    id,
    name: plainText(name, 120),
    state,
    start: timeOf(startDate),
    end: timeOf(endDate),
    goal: plainText(goal, 500) || undefined,
  };
}

function mapColumn(entry: unknown): JiraColumn {
  const { name, statuses } = fields(entry);
  const ids = list(statuses).map(status => fields(status).id);
  return { name: plainText(name, 60), statusIds: ids.filter(isNumericId) };
}

function mapSprintIssue(entry: unknown, pointsField: string | undefined): SprintIssue | null {
  const issue = mapIssue(entry);
  if (!issue) return null;
  const values = fields(fields(entry).fields);
  const { id } = fields(values.status);
  const points = pointsField && values[pointsField];
  return {
    ...issue,
    statusId: isNumericId(id) ? id : '',
    points: isAmount(points) ? points : undefined,
    doneSubtasks: issue.subtasks?.filter(({ statusCat }) => statusCat === 'done').length,
  };
}

/** The parent's card tells how far its subtasks are, so those have none of their own beside it. */
function withoutShownSubtasks(issues: unknown[]): unknown[] {
  const keys = new Set(issues.map(issue => fields(issue).key));
  return issues.filter(issue => {
    const { issuetype, parent } = fields(fields(issue).fields);
    return fields(issuetype).subtask !== true || !keys.has(fields(parent).key);
  });
}

/** The points of stories, where the board estimates by them. */
function pointsFieldOf(estimation: unknown): string | undefined {
  const { type, field } = fields(estimation);
  const id = plainText(fields(field).fieldId);
  return type === 'field' && /^customfield_\d{1,9}$/.test(id) ? id : undefined;
}

/** Boards and their sprints; a Jira without them answers "notFound". */
export const createSprints = (call: Call) => ({
  async boards(): Promise<JiraResult<{ boards: JiraBoard[] }>> {
    const answer = await call('GET', `${AGILE}/board?type=scrum&maxResults=50`);
    if (!answer.ok) return answer;
    const boards = mapped(fields(answer.body).values, mapBoard);
    return boards ? { ok: true, boards } : failed('badResponse');
  },

  async sprintData(boardId: unknown, sprintId: unknown): Promise<JiraResult<{ data: SprintData }>> {
    const id = typeof boardId === 'number' ? String(boardId) : boardId;
    if (!isNumericId(id) || (sprintId != null && !isWhole(sprintId))) return failed('invalidInput');
    const path = `${AGILE}/board/${id}`;
    const [configuration, listed, itself] = await Promise.all([
      call('GET', `${path}/configuration`),
      call('GET', `${path}/sprint?state=active,future&maxResults=20`),
      call('GET', path),
    ]);
    if (!listed.ok) return listed;
    const sprints = mapped(fields(listed.body).values, mapSprint) ?? [];
    sprints.sort((a, b) => a.state.localeCompare(b.state) || (a.start ?? 0) - (b.start ?? 0));
    const { columnConfig, estimation } = fields(configuration.ok ? configuration.body : null);
    const board = {
      board: (itself.ok && mapBoard(itself.body)) || { id: Number(id), name: '' },
      sprints,
      columns: mapped(fields(columnConfig).columns, mapColumn) ?? [],
      pointsField: pointsFieldOf(estimation),
    };
    const sprint = sprints.find(one => one.id === sprintId) ?? sprints[0] ?? null;
    if (!sprint) return { ok: true, data: { ...board, sprint, issues: [], total: 0 } };

    const asked = [ISSUE_FIELDS, board.pointsField].filter(Boolean).join();
    const answer = await call('GET', `${AGILE}/sprint/${sprint.id}/issue?maxResults=200&fields=${asked}`);
    if (!answer.ok) return answer;
    const { issues: found, total } = fields(answer.body);
    if (!Array.isArray(found)) return failed('badResponse');
    const issues = mapped(withoutShownSubtasks(found), issue => mapSprintIssue(issue, board.pointsField))!;
    return { ok: true, data: { ...board, sprint, issues, total: isAmount(total) ? total : found.length } };
  },
});
