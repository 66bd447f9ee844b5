/** The projects that the user may see in Jira, and those that are pinned. */
import type { JiraError, JiraProject } from '../../../shared/jira.ts';
import { API } from '../../state.ts';
import { recallValue, remember } from '../../ui/storage.ts';
import { isJiraOn, jiraAnswer, jiraChanged, jiraLeft, jiraState } from './issues.ts';

const FRESH_MS = 120_000;

const nothing = () => ({
  /** Null until they came for the first time. */
  list: null as readonly JiraProject[] | null,
  busy: false,
  /** Why the last load has failed. */
  error: null as JiraError | null,
  /** When the list came. */
  at: 0,
});
export const projectState = nothing();
jiraLeft.on(() => Object.assign(projectState, nothing()));

/** Reads the projects, unless they are new enough. */
export async function loadProjects(force = false) {
  const { list, busy, at } = projectState;
  if (!isJiraOn() || busy || (!force && list && Date.now() - at < FRESH_MS)) return;
  const { config } = jiraState;
  Object.assign(projectState, { busy: true, error: null });
  jiraChanged();
  const result = await jiraAnswer(API.jiraProjects());
  if (jiraState.config !== config) return; // from a Jira that was left meanwhile
  Object.assign(
    projectState,
    { busy: false },
    result.ok ? { list: result.projects, at: Date.now() } : { error: result.error },
  );
  jiraChanged();
}

/** As Jira calls it; the key until that is known. */
export const projectName = (key: string): string =>
  projectState.list?.find(project => project.key === key)?.name ?? key;

const PINS_KEY = 'talvero.jira.pins';
const MAX_PINS = 50;

const kept = recallValue(PINS_KEY);
/** Keys of projects, those pinned last first. */
let pins: readonly string[] = Array.isArray(kept)
  ? kept.filter(key => typeof key === 'string').slice(0, MAX_PINS)
  : [];

export const isPinned = (key: string): boolean => pins.includes(key);

export function togglePin(key: string) {
  pins = isPinned(key) ? pins.filter(pin => pin !== key) : [key, ...pins].slice(0, MAX_PINS);
  remember(PINS_KEY, JSON.stringify(pins));
  jiraChanged();
}

export interface ProjectGroup {
  key: string;
  name: string;
  /** The user's own issues there. */
  count: number;
  isPinned: boolean;
}

/** Pinned projects first, then those with most of the user's issues. Until the list is there, only those are known. */
export function projectGroups(): ProjectGroup[] {
  const { list, busy, error } = projectState;
  if (!list && !busy && !error) void loadProjects();
  const counts = new Map<string, number>();
  for (const { project } of jiraState.issues) counts.set(project, (counts.get(project) ?? 0) + 1);
  const projects = list ?? [...counts.keys()].map(key => ({ key, name: key }));
  return projects
    .map(({ key, name }) => ({ key, name, count: counts.get(key) ?? 0, isPinned: isPinned(key) }))
    .sort(
      (a, b) => Number(b.isPinned) - Number(a.isPinned) || b.count - a.count || a.name.localeCompare(b.name),
    );
}
