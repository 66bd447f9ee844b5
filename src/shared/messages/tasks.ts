/** Tasks and their changes, and what of a received one is kept. */

import { type Fields, fields, isId, isText, isTime, list } from '../fields.ts';
import { keysOf } from '../keys.ts';
import { followText } from './lines.ts';
import { inOrder } from './log.ts';

export const TASK_PRIORITIES = ['low', 'normal', 'high', 'urgent'] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];
const TASK_STATUSES = ['open', 'doing', 'done', 'cancelled'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];
export const MAX_TITLE = 300;
export const MAX_DESCRIPTION = 4000;
export const MAX_CHECKLIST = 30;
export const MAX_CHECKLIST_TEXT = 200;
const CHECKLIST_ID_RE = /^[A-Za-z0-9_-]{1,40}$/;

export interface ChecklistItem {
  id: string;
  text: string;
  done: boolean;
}

/** What a task says. Whatever reads, changes or stores one goes by `FIELDS`, which asks for each of these. */
export interface TaskDetails {
  title: string;
  assignee?: string;
  assigneeName?: string;
  /** Milliseconds since the epoch, as every time in a message. */
  deadline?: number;
  description?: string;
  priority?: TaskPriority;
  checklist?: ChecklistItem[];
}

interface Field<T> {
  /** What is kept of a value from outside, within its limits; undefined for one that makes no sense. */
  read: (value: unknown) => T | undefined;
  /** Null or an empty value takes it from the task; else they change nothing. */
  canGo: boolean;
  /** A change with a wrong value is refused whole: it must not pass as one that leaves this alone. */
  isStrict?: true;
}
const text = (max: number) => (value: unknown) => (isText(value) ? value.slice(0, max) : undefined);

const FIELDS: { [F in keyof TaskDetails]-?: Field<NonNullable<TaskDetails[F]>> } = {
  title: { read: value => (isText(value) ? value.trim().slice(0, MAX_TITLE) : undefined), canGo: false },
  assignee: { read: text(128), canGo: true, isStrict: true },
  assigneeName: { read: text(200), canGo: true, isStrict: true },
  deadline: { read: value => (isTime(value) && value >= 0 ? value : undefined), canGo: true, isStrict: true },
  description: { read: text(MAX_DESCRIPTION), canGo: true },
  priority: { read: value => TASK_PRIORITIES.find(priority => priority === value), canGo: false },
  checklist: { read: value => (Array.isArray(value) ? sanitizeChecklist(value) : undefined), canGo: true },
};
const FIELD_NAMES = keysOf(FIELDS);

export interface TaskBody extends TaskDetails {
  taskId: string;
}

/** A field that is present changes the task, null clears it, an absent one leaves it. */
export type TaskChanges = {
  [F in keyof TaskDetails]?: TaskDetails[F] | (undefined extends TaskDetails[F] ? null : never);
};

export interface TaskUpdate extends TaskChanges {
  taskId: string;
  status: TaskStatus;
  /** The status is only what its author knew; older versions can't do without one. See `changesStatus`. */
  keepsStatus?: boolean;
  /** The ids of the items that this changes; the others are only what its author knew. Older versions don't send it. */
  steps?: string[];
  /** The lines of the description that this adds or takes away. Older versions don't send them. */
  lines?: string[];
}

export const isStatus = (value: unknown): value is TaskStatus => TASK_STATUSES.includes(value as TaskStatus);
const isEmpty = (value: unknown) =>
  value === null || (isText(value) && !value.trim()) || (Array.isArray(value) && !value.length);

/** Keeps the known fields within their limits and drops wrong optional ones; null without an id or a title. */
export function sanitizeTask(received: Fields): TaskBody | null {
  const title = FIELDS.title.read(received.title);
  if (!isText(received.taskId) || title === undefined) return null;
  const task: TaskBody = { taskId: received.taskId.slice(0, 128), title };
  for (const name of FIELD_NAMES) {
    const value = FIELDS[name].read(received[name]);
    if (value !== undefined && !isEmpty(value)) put(task, name, value);
  }
  return task;
}

/** One field, whichever it is. */
function put<F extends keyof TaskDetails>(task: TaskChanges, name: F, value: TaskChanges[F]) {
  task[name] = value;
}

export function sanitizeChecklist(received: unknown): ChecklistItem[] {
  const items = new Map<string, ChecklistItem>();
  for (const element of list(received)) {
    const { id, text, done } = fields(element);
    if (typeof id !== 'string' || typeof text !== 'string') continue;
    if (!CHECKLIST_ID_RE.test(id) || items.has(id)) continue;
    const line = text.replace(/\s+/g, ' ').trim().slice(0, MAX_CHECKLIST_TEXT);
    if (line) items.set(id, { id, text: line, done: done === true });
    if (items.size === MAX_CHECKLIST) break;
  }
  return [...items.values()];
}

/**
 * The fields that are there, changed. A wrong value is passed over or refuses them all; `isWhole` refuses for each, as
 * suits what is typed here.
 */
export function readChanges(given: Fields, isWhole = false): TaskChanges | null {
  const changes: TaskChanges = {};
  for (const name of FIELD_NAMES) {
    if (given[name] === undefined) continue;
    const { read, canGo, isStrict } = FIELDS[name];
    const value = canGo && given[name] === null ? null : read(given[name]);
    if (value !== undefined && (canGo || !isEmpty(value))) put(changes, name, value);
    else if (isStrict || isWhole) return null;
  }
  if (changes.assignee === undefined) delete changes.assigneeName; // it only says who that is
  return changes;
}

export function readTaskUpdate(received: Fields): TaskUpdate | null {
  const { taskId, status, keepsStatus, steps, lines } = received;
  const changes = readChanges(received);
  if (!isText(taskId) || !isStatus(status) || !changes) return null;
  const update: TaskUpdate = { taskId: taskId.slice(0, 128), status, ...changes };
  if (typeof keepsStatus === 'boolean') update.keepsStatus = keepsStatus;
  if (Array.isArray(steps)) update.steps = steps.slice(0, 2 * MAX_CHECKLIST).filter(isId);
  if (Array.isArray(lines)) update.lines = lines.slice(0, 2 * MAX_DESCRIPTION).filter(isText);
  return update;
}

export interface TaskState extends TaskBody {
  status: TaskStatus;
}

/** Somebody has it still to do. */
export const isOpenTask = ({ status }: Pick<TaskState, 'status'>): boolean =>
  status === 'open' || status === 'doing';
export const isOverdue = (task: Pick<TaskState, 'status' | 'deadline'>, now = Date.now()): boolean =>
  isOpenTask(task) && !!task.deadline && task.deadline < now;

/** Older versions don't tell, but there a change of anything else never was one of the status, too. */
export const changesStatus = (update: TaskUpdate): boolean =>
  !(update.keepsStatus ?? FIELD_NAMES.some(name => update[name] !== undefined));

/** It only ticks steps, or adds or drops some. */
export const changesOnlySteps = (update: TaskUpdate): boolean =>
  !changesStatus(update) &&
  !!update.checklist &&
  FIELD_NAMES.every(name => name === 'checklist' || update[name] === undefined);

/** The task as it stands after its updates: the newest value of each field counts. */
export function taskAfter(
  task: TaskBody,
  updates: readonly { id: string; ts: number; taskUpdate: TaskUpdate }[],
): TaskState {
  // A spread that is followed by further fields takes ten times as long, and the store folds thousands.
  const now: TaskState = Object.assign({}, task, { status: 'open' as const });
  const describe = followText(task.description);
  /** Two people may tick items of one list, or write upon one description, without knowing of each other. */
  const valueAfter = (change: TaskUpdate, name: keyof TaskDetails) => {
    if (name === 'checklist') return checklistAfter(now, change);
    if (name !== 'description' || change.description === undefined) return change[name];
    return describe(change.description ?? '', change.lines);
  };
  for (const { taskUpdate: change } of [...updates].sort(inOrder)) {
    if (change.status && changesStatus(change)) now.status = change.status;
    if (change.assignee !== undefined) now.assigneeName = undefined;
    for (const name of FIELD_NAMES) {
      const value = valueAfter(change, name);
      if (value === undefined) continue;
      if (!isEmpty(value)) put(now, name, value);
      else if (FIELDS[name].canGo) put(now, name, undefined);
    }
  }
  return now;
}

/** What a search looks through. */
export const wordsOfTask = ({ title, description }: TaskDetails): string =>
  description ? `${title}\n${description}` : title;

/** The ids of the items that are new, other or gone. */
export function changedSteps(before: ChecklistItem[] = [], after: ChecklistItem[]): string[] {
  const texts = (items: ChecklistItem[]) => new Map(items.map(item => [item.id, JSON.stringify(item)]));
  const [old, now] = [texts(before), texts(after)];
  return [...new Set([...old.keys(), ...now.keys()])].filter(id => old.get(id) !== now.get(id));
}

export function checklistAfter({ checklist: known = [] }: TaskState, { checklist, steps }: TaskUpdate) {
  if (!checklist || !steps) return checklist;
  const items = new Map(known.map(item => [item.id, item]));
  for (const id of steps) {
    const item = checklist.find(one => one.id === id);
    if (item) items.set(id, item);
    else items.delete(id);
  }
  return [...items.values()].slice(0, MAX_CHECKLIST);
}
