import { two } from '../../shared/clock.ts';
import { type Fields, fields, list, plainText } from '../../shared/fields.ts';
import {
  type JiraComment,
  type JiraResult,
  type JiraWorklog,
  MAX_COMMENT,
  MAX_ISSUE_TEXT,
  MAX_LOG_NOTE,
  MAX_LOG_SEC,
  MAX_SUMMARY,
  MIN_LOG_SEC,
} from '../../shared/jira.ts';
import { DAY_MS, MINUTE_MS } from '../../shared/units.ts';
import { createAdding } from './adding.ts';
import { API, accountOf, type Call, type Connection, failed, MYSELF } from './connection.ts';
import { search } from './issues.ts';
import {
  isIssueKey,
  isNumericId,
  isProjectKey,
  isWorklogId,
  mapComment,
  mapIssue,
  mapWorklog,
} from './records.ts';

const MAX_TYPES = 30;

interface NewIssue {
  project: { key: string };
  parent?: { key: string };
  summary: string;
  description?: string;
  issuetype: { id: string };
}

const summaryOf = (value: unknown) =>
  plainText(value).replace(/\s+/g, ' ').trim().slice(0, MAX_SUMMARY).trim();

/** "YYYY-MM-DD" of a day that exists. */
function isDate(text: unknown): text is string {
  if (typeof text !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(text) || text < '0100') return false;
  const day = new Date(`${text}T00:00:00Z`);
  return !Number.isNaN(day.getTime()) && day.toISOString().startsWith(text);
}

/** A time with its local offset, which Jira wants without a colon: "2026-10-17T09:30:00.000+0700". */
export function jiraStamp(time: number): string {
  const offset = -new Date(time).getTimezoneOffset();
  const local = new Date(time + offset * MINUTE_MS).toISOString().slice(0, -1);
  const minutes = Math.abs(offset);
  return `${local}${offset < 0 ? '-' : '+'}${two(Math.trunc(minutes / 60))}${two(minutes % 60)}`;
}

/** Takes only what was asked for and is allowed; null when nothing is left, or something is wrong. */
function patchOf(given: unknown): object | null {
  const { summary: newSummary, description, dueDate } = fields(given);
  const patch: Record<string, unknown> = {};
  if (newSummary !== undefined) {
    patch.summary = summaryOf(newSummary);
    if (!patch.summary) return null;
  }
  if (description !== undefined) {
    if (typeof description !== 'string') return null;
    patch.description = description.slice(0, MAX_ISSUE_TEXT);
  }
  if (dueDate !== undefined) {
    if (dueDate !== null && !isDate(dueDate)) return null;
    patch.duedate = dueDate;
  }
  return Object.keys(patch).length ? patch : null;
}

/** Whether an issue has other texts than these. Fields on the page lose an empty line at the start. */
function isOther(issue: unknown, { summary, description }: Fields): boolean {
  const now = mapIssue(issue);
  const differs = (text = '', known: unknown) =>
    known !== undefined && text.trim() !== plainText(known).trim();
  return differs(now?.summary, summary) || differs(now?.description, description);
}

/** What the user does with issues. Nothing is sent that Jira couldn't take. */
export function createChanges({ call, account, baseUrl }: Pick<Connection, 'call' | 'account' | 'baseUrl'>) {
  const add = createAdding({ call, baseUrl });
  /** The type of subtasks, by Jira and project. */
  const subtaskTypes = new Map<string, string>();

  async function done(change: ReturnType<Call>): Promise<JiraResult> {
    const answer = await change;
    return answer.ok ? { ok: true } : answer;
  }

  async function typesOf(project: string): Promise<JiraResult<{ types: ReturnType<typeof fields>[] }>> {
    const answer = await call('GET', `${API}/project/${project}`);
    if (!answer.ok) return answer;
    const { issueTypes } = fields(answer.body);
    const types = list(issueTypes).map(fields);
    return { ok: true, types: types.filter(({ id }) => isNumericId(id)) };
  }

  async function create(issue: NewIssue): Promise<JiraResult<{ key: string }>> {
    const answer = await add(`${API}/issue`, { fields: issue }, since => findMade(issue, since));
    // A proxy gives up before Jira does.
    if (!answer.ok) return answer.error === 'timeout' || answer.status === 504 ? failed('unsure') : answer;
    const { key } = fields(answer.body);
    return isIssueKey(key) ? { ok: true, key } : failed('badResponse');
  }

  /** The same issue, made by the user since then. Jira counts the minutes by its own clock. */
  async function findMade({ project, parent, summary }: NewIssue, since: number): ReturnType<Call> {
    const minutes = Math.ceil((Date.now() - since) / MINUTE_MS) + 1;
    const recent = `project = "${project.key}" AND creator = currentUser() AND created >= -${minutes}m`;
    const found = await search(call, recent, 'maxResults=50');
    if (!found.ok) return found;
    const made = found.issues.find(one => one.summary === summary && one.parent?.key === parent?.key);
    return { ok: true, body: made ?? null };
  }

  return {
    async updateIssue(key: unknown, given: unknown, from?: unknown): Promise<JiraResult> {
      const patch = patchOf(given);
      if (!isIssueKey(key) || !patch) return failed('invalidInput');
      if (from !== undefined) {
        const known = await call('GET', `${API}/issue/${key}?fields=summary,description`);
        if (!known.ok) return known;
        if (isOther(known.body, fields(from))) return failed('changed');
      }
      return done(call('PUT', `${API}/issue/${key}`, { fields: patch }));
    },

    /** Jira's own servers assign by login name. */
    async assign(key: unknown, who: unknown): Promise<JiraResult> {
      if (!isIssueKey(key) || (who !== 'me' && who !== 'none')) return failed('invalidInput');
      let name = who === 'none' ? null : account();
      if (name === undefined) {
        const myself = await call('GET', MYSELF);
        if (!myself.ok) return myself;
        name = accountOf(myself.body);
        if (!name) return failed('invalidInput');
      }
      return done(call('PUT', `${API}/issue/${key}/assignee`, { name }));
    },

    async addWorklog(
      key: unknown,
      seconds: unknown,
      started: unknown,
      note: unknown,
    ): Promise<JiraResult<{ worklog: JiraWorklog | null }>> {
      const length = Number.isInteger(seconds) ? (seconds as number) : 0;
      const age = typeof started === 'number' ? Date.now() - started : Number.NaN;
      const isRecent = age <= 90 * DAY_MS && age >= -DAY_MS;
      if (!isIssueKey(key) || length < MIN_LOG_SEC || length > MAX_LOG_SEC || !isRecent)
        return failed('invalidInput');
      const answer = await add(`${API}/issue/${key}/worklog`, {
        timeSpentSeconds: length,
        started: jiraStamp(started as number),
        comment: plainText(note).trim().slice(0, MAX_LOG_NOTE) || undefined,
      });
      return answer.ok ? { ok: true, worklog: mapWorklog(answer.body) } : answer;
    },

    async deleteWorklog(key: unknown, id: unknown): Promise<JiraResult> {
      if (!isIssueKey(key) || !isWorklogId(id)) return failed('invalidInput');
      return done(call('DELETE', `${API}/issue/${key}/worklog/${id}`));
    },

    async transition(key: unknown, id: unknown): Promise<JiraResult> {
      if (!isIssueKey(key) || !isNumericId(id)) return failed('invalidInput');
      return done(call('POST', `${API}/issue/${key}/transitions`, { transition: { id } }));
    },

    async addComment(key: unknown, text: unknown): Promise<JiraResult<{ comment: JiraComment | null }>> {
      const body = plainText(text).trim().slice(0, MAX_COMMENT);
      if (!isIssueKey(key) || !body) return failed('invalidInput');
      const answer = await add(`${API}/issue/${key}/comment`, { body });
      return answer.ok ? { ok: true, comment: mapComment(answer.body) } : answer;
    },

    /** Subtasks are made from their parent. */
    async issueTypes(project: unknown): Promise<JiraResult<{ types: { id: string; name: string }[] }>> {
      if (!isProjectKey(project)) return failed('invalidInput');
      const found = await typesOf(project);
      if (!found.ok) return found;
      const types = found.types.filter(({ subtask }) => subtask !== true).slice(0, MAX_TYPES);
      return {
        ok: true,
        types: types.map(({ id, name }) => ({ id: id as string, name: plainText(name, 60) })),
      };
    },

    async createIssue(
      project: unknown,
      typeId: unknown,
      given: unknown,
      description: unknown,
    ): Promise<JiraResult<{ key: string }>> {
      const summary = summaryOf(given);
      if (!isProjectKey(project) || !isNumericId(typeId) || !summary) return failed('invalidInput');
      const details = plainText(description, MAX_ISSUE_TEXT);
      return create({
        project: { key: project },
        issuetype: { id: typeId },
        summary,
        description: details.trim() ? details : undefined,
      });
    },

    async createSubtask(parentKey: unknown, given: unknown): Promise<JiraResult<{ key: string }>> {
      const summary = summaryOf(given);
      if (!isIssueKey(parentKey) || !summary) return failed('invalidInput');
      const project = parentKey.split('-')[0]!;
      const place = `${baseUrl()} ${project}`;
      let id = subtaskTypes.get(place);
      if (!id) {
        const found = await typesOf(project);
        if (!found.ok) return found;
        id = found.types.find(({ subtask }) => subtask === true)?.id as string | undefined;
        if (!id) return failed('invalidInput', { message: 'no-subtask-type' });
        subtaskTypes.set(place, id);
      }
      return create({ project: { key: project }, parent: { key: parentKey }, summary, issuetype: { id } });
    },
  };
}
