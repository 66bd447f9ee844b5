/** The pages of Jira that the hub shows in place of its tasks. */
import { modeChanged } from '../../shell/modes.ts';
import type { Html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { hub, type Page } from '../hub.ts';
import { isJiraOn } from './jira.ts';
import { visitProject } from './project.ts';
import { loadProjects } from './project-list.ts';
import { drawIssues, projectPage, setUpProject } from './project-page.ts';
import { projectsPage, setUpProjects } from './projects.ts';
import { loadSprint } from './sprint.ts';
import { setUpSprint, sprintPage } from './sprint-board.ts';
import { drawCards } from './sprint-lanes.ts';

interface JiraPage {
  draw: () => Html;
  /** Draws the issues into it: only those that have changed are touched. */
  fill?: () => void;
  /** The user comes to the page: it was opened, or is seen again after another part of the window. */
  visit: (isOpened: boolean) => unknown;
}

const PAGES: Record<Exclude<Page, 'tasks'>, JiraPage> = {
  sprint: { draw: sprintPage, fill: drawCards, visit: () => loadSprint() },
  projects: { draw: projectsPage, visit: () => loadProjects() },
  project: { draw: projectPage, fill: drawIssues, visit: visitProject },
};

const rootElement = () => document.getElementById('jiraPage')!;

/** Which page the user sees, and of which project. */
let seen = '';
let isBack = false;

export function setUpJiraPages() {
  for (const setUp of [setUpSprint, setUpProjects, setUpProject]) setUp(rootElement());
  modeChanged.on(() => {
    isBack = true;
  });
}

export const isJiraPage = (): boolean => isJiraOn() && hub.page !== 'tasks';

/** The issues that stand there, in their order. */
export const issuesInPage = (): { taskId: string }[] =>
  [...rootElement().querySelectorAll<HTMLElement>('[role="option"]')].map(({ dataset }) => ({
    taskId: dataset.key!,
  }));

/** Answers false where the tasks themselves are shown. The details stand beside a page as soon as an issue is chosen. */
export function drawJiraPage(): boolean {
  const page = isJiraOn() && hub.page !== 'tasks' && PAGES[hub.page];
  const now = page ? `${hub.page} ${hub.openProject}` : '';
  const isOpened = now !== seen;
  if (page && (isOpened || isBack)) page.visit(isOpened);
  seen = now;
  isBack = false;
  if (!page) return false;
  render(rootElement(), page.draw());
  page.fill?.();
  return true;
}

let chosen: string | null = null;

/** Keeps an issue that was just chosen in view: its details have taken room from the page. */
export function seekIssue() {
  hub.isSought = false;
  if (hub.selected === chosen) return;
  chosen = hub.selected;
  document.getElementById(`issue-${chosen}`)?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
