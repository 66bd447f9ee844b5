/** The projects that the user may see in Jira, and those that are pinned. */
import { isText, list } from '../../../shared/fields.ts';
import type { JiraProject } from '../../../shared/jira.ts';
import { MINUTE_MS } from '../../../shared/units.ts';
import { API } from '../../state.ts';
import { recallValue, remember } from '../../ui/storage.ts';
import { jiraIssues } from './issues.ts';
import { isJiraOn, jiraChanged } from './jira.ts';
import { createReading } from './reading.ts';

const FRESH_MS = 2 * MINUTE_MS;

export const projectState = createReading<{ projects: readonly JiraProject[] }>();

/** Reads the projects, unless they are new enough. */
export async function loadProjects(force = false) {
  if (isJiraOn() && (force || projectState.isOld(FRESH_MS)))
    await projectState.read(() => API.jiraProjects());
}

/** As Jira calls it; the key until that is known. */
export const projectName = (key: string): string =>
  projectState.answer?.projects.find(project => project.key === key)?.name ?? key;

const PINS_KEY = 'talvero.jira.pins';
const MAX_PINS = 50;

/** Keys of projects, those pinned last first. */
let pins: readonly string[] = list(recallValue(PINS_KEY)).filter(isText).slice(0, MAX_PINS);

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
  const known = projectState.answer?.projects;
  if (!known) void loadProjects();
  const counts = new Map<string, number>();
  for (const { project } of jiraIssues()) counts.set(project, (counts.get(project) ?? 0) + 1);
  const projects = known ?? [...counts.keys()].map(key => ({ key, name: key }));
  return projects
    .map(({ key, name }) => ({ key, name, count: counts.get(key) ?? 0, isPinned: isPinned(key) }))
    .sort(
      (a, b) => Number(b.isPinned) - Number(a.isPinned) || b.count - a.count || a.name.localeCompare(b.name),
    );
}
