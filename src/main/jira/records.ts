/** Jira's answers as small records: whatever is too long is cut, and what is none of its kind left out. */
import { fields, isText, list, plainText } from '../../shared/fields.ts';
import {
  type JiraComment,
  type JiraIssue,
  type JiraStatusCat,
  type JiraSubtask,
  type JiraTransition,
  type JiraWorklog,
  MAX_ISSUE_TEXT,
  MAX_LOG_NOTE,
} from '../../shared/jira.ts';

export const ISSUE_FIELDS =
  'summary,status,priority,duedate,project,issuetype,updated,description,reporter,labels,subtasks,parent,timetracking,assignee';

const DUE_HOUR = 18;
const MAX_NAME = 120;
/** What priorities are called, in the order in which a name is tried: "Highest" is none of the high ones. */
const PRIORITIES: [JiraIssue['priority'], RegExp][] = [
  ['urgent', /highest|blocker|urgent|critical|p0|p1/],
  ['high', /high|major|p2/],
  ['low', /low|minor|trivial|p4|p5/],
];

export const isNumericId = (id: unknown): id is string => isText(id) && /^\d{1,9}$/.test(id);
export const isWorklogId = (id: unknown): id is string => isText(id) && /^\d{1,12}$/.test(id);
/** Such as "ABC-12". */
export const isIssueKey = (key: unknown): key is string =>
  isText(key) && /^[A-Z][A-Z0-9_]{0,39}-\d{1,9}$/.test(key);
export const isProjectKey = (key: unknown): key is string =>
  isText(key) && /^[A-Z][A-Z0-9_]{1,39}$/.test(key);
/** A finite number that isn't negative. */
export const isAmount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;
export const isWhole = (value: unknown): value is number => isAmount(value) && Number.isInteger(value);

/** The records of a list; null when Jira gave none. */
export function mapped<T>(given: unknown, read: (entry: unknown) => T | null): T[] | null {
  return Array.isArray(given) ? given.map(read).filter(record => record !== null) : null;
}

export function personOf(value: unknown): string {
  const { displayName, name } = fields(value);
  return plainText(displayName, MAX_NAME) || plainText(name, MAX_NAME);
}

/** A longer text, with its lines ended as in the fields of the page. */
const linesOf = (value: unknown): string =>
  plainText(value).replaceAll('\r\n', '\n').slice(0, MAX_ISSUE_TEXT);

export function timeOf(value: unknown): number | undefined {
  const time = Date.parse(plainText(value));
  return Number.isNaN(time) ? undefined : time;
}

export const mapPriority = (name: string): JiraIssue['priority'] =>
  PRIORITIES.find(([, words]) => words.test(name.toLowerCase()))?.[0] ?? 'normal';

function categoryOf(status: unknown): JiraStatusCat {
  const { key } = fields(fields(status).statusCategory);
  return key === 'new' || key === 'done' ? key : 'indeterminate';
}

function mapSubtask(entry: unknown): JiraSubtask | null {
  const { key, fields: values } = fields(entry);
  if (!isIssueKey(key)) return null;
  const { summary, status } = fields(values);
  return {
    key,
    summary: plainText(summary, 300),
    status: plainText(fields(status).name, 60),
    statusCat: categoryOf(status),
  };
}

function dueOf(date: unknown): number | undefined {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(plainText(date)) ?? [];
  return year ? new Date(Number(year), Number(month) - 1, Number(day), DUE_HOUR).getTime() : undefined;
}

function spentTime(tracking: unknown): JiraIssue['time'] {
  if (typeof tracking !== 'object' || !tracking) return undefined;
  const times = fields(tracking);
  const seconds = (value: unknown) => (isAmount(value) ? Math.round(value) : undefined);
  return {
    estimate: seconds(times.originalEstimateSeconds),
    remaining: seconds(times.remainingEstimateSeconds),
    spent: seconds(times.timeSpentSeconds),
  };
}

function mapParent(parent: unknown): JiraIssue['parent'] {
  const { key, fields: values } = fields(parent);
  return isIssueKey(key) ? { key, summary: plainText(fields(values).summary, 300) } : undefined;
}

export function mapIssue(entry: unknown): JiraIssue | null {
  const whole = mapSubtask(entry);
  const values = fields(entry).fields;
  if (!whole || typeof values !== 'object' || !values) return null;
  const issue = fields(values);
  const priorityName = plainText(fields(issue.priority).name, 40);
  const subtasks = mapped(list(issue.subtasks).slice(0, 50), mapSubtask);
  return {
    ...whole,
    priority: mapPriority(priorityName),
    priorityName,
    project: plainText(fields(issue.project).key, 40) || whole.key.split('-')[0]!,
    type: plainText(fields(issue.issuetype).name, 40),
    due: dueOf(issue.duedate),
    updated: timeOf(issue.updated) ?? 0,
    description: linesOf(issue.description) || undefined,
    reporter: personOf(issue.reporter) || undefined,
    assignee: personOf(issue.assignee) || undefined,
    time: spentTime(issue.timetracking),
    subtasks: subtasks?.length ? subtasks : undefined,
    parent: mapParent(issue.parent),
    labels: Array.isArray(issue.labels)
      ? issue.labels
          .filter(isText)
          .slice(0, 10)
          .map(label => label.slice(0, 40))
      : undefined,
  };
}

export function mapComment(entry: unknown): JiraComment | null {
  const { id, body, author, created } = fields(entry);
  return typeof body === 'string'
    ? {
        id: String(id ?? '').slice(0, 20),
        author: personOf(author),
        body: linesOf(body),
        created: timeOf(created) ?? 0,
      }
    : null;
}

export function mapTransition(entry: unknown): JiraTransition | null {
  const { id, name, to } = fields(entry);
  if (!isNumericId(id)) return null;
  const target = fields(to);
  return {
    id,
    name: plainText(name, 80),
    toStatus: plainText(target.name, 60) || plainText(name, 60),
    toStatusId: isNumericId(target.id) ? target.id : undefined,
    toCat: categoryOf(to),
  };
}

export function mapWorklog(entry: unknown): JiraWorklog | null {
  const { id: given, timeSpentSeconds: seconds, author, started, comment } = fields(entry);
  const id = String(given);
  if (!isWorklogId(id) || !isAmount(seconds) || seconds === 0) return null;
  return {
    id,
    author: personOf(author),
    seconds: Math.round(seconds),
    started: timeOf(started) ?? 0,
    comment: plainText(comment, MAX_LOG_NOTE),
  };
}
