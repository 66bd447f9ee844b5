/** The tasks of every chat in one place, with the user's issues in Jira. */
import { isOverdue } from '../../shared/messages/tasks.ts';
import { MINUTE_MS } from '../../shared/units.ts';
import { listen } from '../shell/events.ts';
import { addScreen, type Badge, tellUnsaved } from '../shell/modes.ts';
import { API, state } from '../state.ts';
import { on } from '../ui/on.ts';
import { watchAim } from '../ui/rows.ts';
import { followTasks, tasksChanged, tasksRead } from './all-tasks.ts';
import { setUpDrafts } from './drafts.ts';
import { type Field, isTyped } from './fields.ts';
import { hubChanged } from './hub.ts';
import { hubTasks, isWaitingForMe } from './hub-task.ts';
import { applyIssues, jiraIssues, loadOldIssues, ownIssues } from './jira/issues.ts';
import { loadJiraConfig } from './jira/jira.ts';
import { setUpKeys } from './keys.ts';
import { drawTasks, setUpScreen } from './screen.ts';
import { TEXT_FIELDS, textsSent } from './texts.ts';
import { openJiraIssue, openTasks } from './visit.ts';

const MISSED_MS = 10 * MINUTE_MS;

export function setUpTasks() {
  setUpScreen();
  setUpKeys();
  addScreen('tasks', { badge: waiting, show, hide });
  listen(API.onOpenTasks, openTasks);
  listen(API.onJiraUpdated, applyIssues);
  // Keys of issues stand in messages, and wherever else their text is shown.
  on(document, 'click', { '[data-jira-key]': ({ dataset }) => openJiraIssue(dataset.jiraKey!) });
  addEventListener('pagehide', hide);
  setUpDrafts(); // behind `hide`: what that has sent isn't kept
  listen(API.onWindowShown, isShown => isShown || hide()); // closed for the day, while the program goes on
  addEventListener('blur', () => tellUnsent(isUnsent()));
  addEventListener('focus', () => tellUnsent(false));
  followTasks(watchAim(document.getElementById('tasksView')!, tasksRead));
  // The back end reads the list every few minutes. When it grows old all the same, the user is told why.
  tasksChanged.on(() => {
    if (state.railMode === 'tasks' && !ownIssues.error) void loadOldIssues(MISSED_MS);
  });
  void loadJiraConfig();
}

function show() {
  hubChanged(); // the details of an issue may be old by now
  drawTasks();
  void loadOldIssues();
}

/** What is being written in the details counts once its field is left. */
function hide(): Promise<unknown> {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.closest('#tasksView')) activeElement.blur();
  tellUnsent(false);
  return textsSent();
}

const isUnsent = () => {
  const field = document.activeElement;
  return !!field?.matches(`#taskDue, ${TEXT_FIELDS}`) && isTyped(field as Field);
};

/** From another window the program may be ended: then it asks this one first, which leaves the field. */
const tellUnsent = (value: boolean) => tellUnsaved('task', value);

/** The user's own open tasks; late as soon as one of them is overdue. */
function waiting(): Badge {
  const mine = hubTasks(jiraIssues()).filter(isWaitingForMe);
  return { count: String(mine.length || ''), isLate: mine.some(task => isOverdue(task)) };
}
