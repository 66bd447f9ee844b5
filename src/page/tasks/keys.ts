/** Single keys for the tasks, unless something is typed or a dialog is open. */
import { state } from '../state.ts';
import { bulk, endBulk, isChoosing, taskAtCursor, toggleBulk } from './bulk.ts';
import { closeDetails } from './detail.ts';
import { toggleDone } from './edits.ts';
import { changeHub, hub } from './hub.ts';
import { isJiraPage, issuesInPage } from './jira/pages.ts';
import { shownList } from './screen.ts';
import { chatTaskOf, goOn, keepPlace, shown } from './shown.ts';
import { createTask } from './visit.ts';

/** Answers false where the key means nothing now, and may do what it always does. */
const KEYS: Record<string, () => unknown> = {
  '/': () => {
    const field = document.querySelector<HTMLElement>(
      isJiraPage() ? '#jiraPage [type="search"]' : '#taskHubSearch',
    );
    field?.focus();
    return !!field;
  },
  n: createTask,
  j: () => move(1),
  ArrowDown: () => move(1),
  k: () => move(-1),
  ArrowUp: () => move(-1),
  Home: () => goFar(-Infinity),
  End: () => goFar(Infinity),
  x: () => {
    const task = chatTaskOf(taskAtCursor());
    const list = shownList();
    if (!task || task.status === 'cancelled' || !list?.contains(document.activeElement)) return false; // it begins a text
    list.focus({ preventScroll: true }); // not in a row, where the pointer has left it
    keepPlace(task);
    void toggleDone(task);
  },
  // Beside a list the details cover nothing. What is chosen there stays so meanwhile.
  Escape: () => (isJiraPage() || hub.mode === 'board' ? closeDetails() : bulk.isOn && endBulk()),
};

export const setUpKeys = () =>
  document.addEventListener('keydown', event => {
    const { key, target, ctrlKey, metaKey, altKey, defaultPrevented } = event;
    const isForTasks = state.railMode === 'tasks' && !document.getElementById('app')!.inert;
    if (!isForTasks || defaultPrevented || ctrlKey || metaKey || altKey || !Object.hasOwn(KEYS, key)) return;
    const isElsewhere = 'input, textarea, select, [contenteditable], #overlays *';
    // A letter that has just closed a menu was for a text.
    if (target instanceof Element && (target.matches(isElsewhere) || !target.isConnected)) return;
    // Who has only just come here by the rail and types means a text.
    if (/^[a-z]$/.test(key) && !isAmongTasks()) return;
    if (KEYS[key]!() !== false) event.preventDefault();
  });

const isAmongTasks = () => !!document.activeElement?.closest('#tasksView');

/** The list scrolls by itself, and the next key would mean a task out of sight. */
const goFar = (step: number) =>
  !isChoosing() && !!shownList()?.contains(document.activeElement) && move(step);

function move(step: number) {
  const isJira = isJiraPage();
  const tasks = isJira ? issuesInPage() : shown.tasks;
  if (!tasks.length) return false;
  const cursor = isJira ? hub.selected : taskAtCursor();
  const at = tasks.findIndex(({ taskId }) => taskId === cursor);
  const last = tasks.length - 1;
  const next = at < 0 && step < 0 ? last : Math.max(0, Math.min(last, at + step));
  const { taskId } = tasks[next]!;
  if (!isAmongTasks()) shownList()?.focus({ preventScroll: true });
  hub.isSought = true;
  if (isChoosing() && chatTaskOf(taskId)) toggleBulk(taskId);
  else changeHub({ selected: taskId });
  goOn();
}
