/** What of the tasks is shown, and how; most of it is still so after a restart. */
import { fields } from '../../shared/fields.ts';
import { signal } from '../ui/signal.ts';
import { recallValue, remember } from '../ui/storage.ts';

export const TASKHUB_FILTERS = [
  'all',
  'today',
  'upcoming',
  'overdue',
  'assigned',
  'created',
  'done',
] as const;
export type Filter = (typeof TASKHUB_FILTERS)[number];

export const SORTS = ['deadline', 'priority', 'newest'] as const;
export type Sort = (typeof SORTS)[number];

/** Where tasks come from: chats, or Jira. */
export type Source = 'all' | 'chat' | 'jira';

interface Kept {
  filter: Filter;
  source: Source;
  mode: 'list' | 'board';
  sort: Sort;
}

const KNOWN: { [K in keyof Kept]: readonly Kept[K][] } = {
  filter: TASKHUB_FILTERS,
  source: ['all', 'chat', 'jira'],
  mode: ['list', 'board'],
  sort: SORTS,
};

/** What was kept, as far as it can be understood. */
export const readKept = (kept: unknown): Partial<Kept> =>
  Object.fromEntries(
    Object.entries(fields(kept)).filter(([key, value]) =>
      (KNOWN as Record<string, readonly unknown[]>)[key]?.includes(value),
    ),
  );

const TASKHUB_UI_KEY = 'talvero.taskhub.ui';

const kept: Kept = {
  filter: 'all',
  source: 'all',
  mode: 'list',
  sort: 'deadline',
  ...readKept(recallValue(TASKHUB_UI_KEY)),
};

export const hub = {
  ...kept,
  query: '',
  /** Only the tasks of this conversation; empty for all. */
  chat: '',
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
  if (Object.keys(KNOWN).some(key => key in change)) {
    const { filter, source, mode, sort } = hub;
    remember(TASKHUB_UI_KEY, JSON.stringify({ filter, source, mode, sort } satisfies Kept));
  }
  hubChanged();
}
