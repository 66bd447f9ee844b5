/** What of the tasks is shown, and how; most of it is still so after a restart. */

import { fields } from '../../shared/fields.ts';
import { keysOf } from '../../shared/keys.ts';
import { signal } from '../ui/signal.ts';
import { recallValue, remember } from '../ui/storage.ts';

const TASKHUB_FILTERS = ['all', 'today', 'upcoming', 'overdue', 'assigned', 'created', 'done'] as const;
export type Filter = (typeof TASKHUB_FILTERS)[number];

export const SORTS = ['deadline', 'priority', 'newest'] as const;
export type Sort = (typeof SORTS)[number];

/** Where tasks come from: chats, or Jira. */
export type Source = 'all' | 'chat' | 'jira';

/** The list of tasks, or a page of Jira in its place: the sprint board, all projects, or one of them. */
export type Page = 'tasks' | 'sprint' | 'projects' | 'project';

interface Kept {
  filter: Filter;
  source: Source;
  mode: 'list' | 'board';
  sort: Sort;
  page: Page;
  /** Only the issues of this Jira project; empty for everything. */
  project: string;
  /** The sprint board shows only what is the user's. */
  sprintMine: boolean;
  /** The board whose sprints were looked at last. */
  sprintBoard: number | null;
}

const oneOf =
  (values: readonly unknown[]) =>
  (value: unknown): boolean =>
    values.includes(value);

const KNOWN: { [K in keyof Kept]: (value: unknown) => boolean } = {
  filter: oneOf(TASKHUB_FILTERS),
  source: oneOf(['all', 'chat', 'jira']),
  mode: oneOf(['list', 'board']),
  sort: oneOf(SORTS),
  page: oneOf(['tasks', 'sprint', 'projects']),
  project: value => typeof value === 'string' && /^\w{0,40}$/.test(value),
  sprintMine: oneOf([true, false]),
  sprintBoard: Number.isInteger,
};
const KEPT = keysOf(KNOWN);

/** What was kept, as far as it can be understood. */
export function readKept(kept: unknown): Partial<Kept> {
  const found = fields(kept);
  return Object.fromEntries(KEPT.filter(key => KNOWN[key](found[key])).map(key => [key, found[key]]));
}

/** Which project was open isn't kept: all of them are shown after a restart. */
const valueToKeep = (key: keyof Kept) => (key === 'page' && hub.page === 'project' ? 'projects' : hub[key]);

const TASKHUB_UI_KEY = 'talvero.taskhub.ui';

const kept: Kept = {
  filter: 'all',
  source: 'all',
  mode: 'list',
  sort: 'deadline',
  page: 'tasks',
  project: '',
  sprintMine: false,
  sprintBoard: null,
  ...readKept(recallValue(TASKHUB_UI_KEY)),
};

export const hub = {
  ...kept,
  query: '',
  /** Only the tasks of this conversation; empty for all. */
  chat: '',
  /** The key of the Jira project whose page is shown. */
  openProject: '',
  /** The task that the details and the keys are about. */
  selected: null as string | null,
  /** The next drawing scrolls to it. */
  isSought: false,
  /** The details stand beside the list; over the board they come with the first task that is pressed. */
  hasDetails: kept.mode === 'list',
};

/** The user wants to see something else, or in another way. */
export const hubChanged = signal();

export function changeHub(change: Partial<typeof hub>) {
  Object.assign(hub, change);
  if (KEPT.some(key => key in change))
    remember(TASKHUB_UI_KEY, JSON.stringify(Object.fromEntries(KEPT.map(key => [key, valueToKeep(key)]))));
  hubChanged();
}
