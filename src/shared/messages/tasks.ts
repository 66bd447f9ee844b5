/** Tasks and their changes, and what of a received one is kept. */
import { type Fields, fields, isId, isText, isTime, list } from '../fields.ts';

export const TASK_PRIORITIES = ['low', 'normal', 'high', 'urgent'] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];
export const TASK_STATUSES = ['open', 'doing', 'done', 'cancelled'] as const;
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

export interface TaskBody {
  taskId: string;
  title: string;
  assignee?: string;
  assigneeName?: string;
  /** Milliseconds since the epoch, as every time in a message. */
  deadline?: number;
  description?: string;
  priority?: TaskPriority;
  checklist?: ChecklistItem[];
}

/** A field that is present changes the task, null clears it, an absent one leaves it. */
export interface TaskUpdate {
  taskId: string;
  status: TaskStatus;
  /** The status is only what its author knew; versions before can't do without one. */
  keepsStatus?: true;
  /** The ids of the items that this changes; the others are only what its author knew. Versions before don't send it. */
  steps?: string[];
  deadline?: number | null;
  assignee?: string | null;
  assigneeName?: string | null;
  title?: string;
  description?: string | null;
  priority?: TaskPriority;
  checklist?: ChecklistItem[];
}

const isTextOrNull = (value: unknown): value is string | null => value === null || isText(value);
const isDeadline = (value: unknown): value is number => isTime(value) && value >= 0;
export const isPriority = (value: unknown): value is TaskPriority =>
  TASK_PRIORITIES.includes(value as TaskPriority);
export const isStatus = (value: unknown): value is TaskStatus => TASK_STATUSES.includes(value as TaskStatus);

/** Keeps the known fields within their limits and drops wrong optional ones; null without an id or a title. */
export function sanitizeTask(received: Fields): TaskBody | null {
  const { taskId, title, assignee, assigneeName, deadline, description, priority } = received;
  if (typeof taskId !== 'string' || typeof title !== 'string') return null;
  const task: TaskBody = { taskId: taskId.slice(0, 128), title: title.slice(0, MAX_TITLE) };
  if (typeof assignee === 'string') task.assignee = assignee.slice(0, 128);
  if (typeof assigneeName === 'string') task.assigneeName = assigneeName.slice(0, 200);
  if (isDeadline(deadline)) task.deadline = deadline;
  if (typeof description === 'string' && description)
    task.description = description.slice(0, MAX_DESCRIPTION);
  if (isPriority(priority)) task.priority = priority;
  const checklist = sanitizeChecklist(received.checklist);
  if (checklist.length) task.checklist = checklist;
  return task;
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

/** Null rejects the update: a deadline or assignee that can't be understood must not pass as unchanged. */
export function readTaskUpdate(received: Fields): TaskUpdate | null {
  const { taskId, status, deadline, assignee, assigneeName, title, description, priority } = received;
  if (typeof taskId !== 'string' || !isStatus(status)) return null;
  const update: TaskUpdate = { taskId: taskId.slice(0, 128), status };
  if (received.keepsStatus === true) update.keepsStatus = true;
  if (deadline !== undefined) {
    if (deadline !== null && !isDeadline(deadline)) return null;
    update.deadline = deadline;
  }
  if (assignee !== undefined) {
    if (!isTextOrNull(assignee) || !(assigneeName === undefined || isTextOrNull(assigneeName))) return null;
    update.assignee = assignee;
    if (assigneeName !== undefined) update.assigneeName = assigneeName;
  }
  if (typeof title === 'string' && title.trim()) update.title = title.trim().slice(0, MAX_TITLE);
  if (typeof description === 'string') update.description = description.slice(0, MAX_DESCRIPTION);
  else if (description === null) update.description = null;
  if (isPriority(priority)) update.priority = priority;
  if (Array.isArray(received.checklist)) update.checklist = sanitizeChecklist(received.checklist);
  if (Array.isArray(received.steps)) update.steps = received.steps.slice(0, 2 * MAX_CHECKLIST).filter(isId);
  return update;
}

export interface TaskState extends TaskBody {
  status: TaskStatus;
}

/** Somebody has it still to do. */
export const isOpenTask = ({ status }: Pick<TaskState, 'status'>): boolean =>
  status === 'open' || status === 'doing';

/** The task as it stands after its updates: the newest value of each field counts, at equal times the later one. */
export function taskAfter(
  task: TaskBody,
  updates: readonly { ts: number; taskUpdate: TaskUpdate }[],
): TaskState {
  // A spread that is followed by further fields takes ten times as long, and the store folds thousands.
  const now: TaskState = Object.assign({}, task, { status: 'open' as const });
  for (const { taskUpdate: change } of [...updates].sort((a, b) => a.ts - b.ts)) {
    if (change.status && !change.keepsStatus) now.status = change.status;
    if (change.title) now.title = change.title;
    if (change.priority) now.priority = change.priority;
    if (change.deadline !== undefined) now.deadline = change.deadline ?? undefined;
    if (change.description !== undefined) now.description = change.description || undefined;
    if (change.assignee !== undefined) {
      now.assignee = change.assignee || undefined;
      now.assigneeName = change.assigneeName || undefined;
    }
    if (change.checklist) {
      const items = change.steps
        ? withSteps(now.checklist, change.checklist, change.steps)
        : change.checklist;
      now.checklist = items.length ? items : undefined;
    }
  }
  return now;
}

/** The ids of the items that are new, other or gone. */
export function changedSteps(before: ChecklistItem[] = [], after: ChecklistItem[]): string[] {
  const texts = (items: ChecklistItem[]) => new Map(items.map(item => [item.id, JSON.stringify(item)]));
  const [old, now] = [texts(before), texts(after)];
  return [...new Set([...old.keys(), ...now.keys()])].filter(id => old.get(id) !== now.get(id));
}

/** Two people may tick items of one list without knowing of each other. */
function withSteps(known: ChecklistItem[] = [], given: ChecklistItem[], steps: string[]): ChecklistItem[] {
  const items = new Map(known.map(item => [item.id, item]));
  for (const id of steps) {
    const item = given.find(one => one.id === id);
    if (item) items.set(id, item);
    else items.delete(id);
  }
  return [...items.values()].slice(0, MAX_CHECKLIST);
}
