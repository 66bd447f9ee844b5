/** Ways to a task: from a notice, from a key in a chat, and from the dialog that has made it. */
import { openTaskModal } from '../chat/dialogs/task.ts';
import { setRail } from '../shell/modes.ts';
import { API } from '../state.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { tasksRead } from './all-tasks.ts';
import { hub, hubChanged } from './hub.ts';
import { jiraAsTask, jiraKeyOf } from './hub-task.ts';
import { jiraIssueOf, reloadJiraDetail } from './jira/details.ts';
import { isListed } from './shown.ts';

/** Lists everything, so that whatever is looked for is there. What the user has chosen is back after a restart. */
const listAll = () =>
  Object.assign(hub, { page: 'tasks', filter: 'all', source: 'all', project: '', chat: '', query: '' });

function goTo(taskId: string) {
  Object.assign(hub, { selected: taskId, isSought: true });
  hubChanged();
}

/** Switches the window to the tasks, and to one of them where its id is given. */
export async function openTasks(taskId?: string) {
  const key = jiraKeyOf(taskId ?? null);
  if (key) return openJiraIssue(key);
  await tasksRead();
  listAll();
  hub.hasDetails ||= !!taskId;
  if (taskId) goTo(taskId);
  await setRail('tasks');
}

/** Switches to what the user has to do for colleagues, or in Jira. */
export async function openOwnTasks(source: 'chat' | 'jira') {
  await tasksRead();
  listAll();
  Object.assign(hub, { filter: 'assigned', source });
  await setRail('tasks');
}

/** After this long without an answer, the user hears what is waited for. */
const SLOW_MS = 700;
let wantedKey = '';
const FIELDS = 'input, textarea, [contenteditable]';

/** Shows any issue among the tasks, whoever has it. One that Jira doesn't tell us about opens in the browser. */
export async function openJiraIssue(key: string) {
  wantedKey = key;
  if (!jiraIssueOf(key)) {
    const pressed = document.activeElement;
    const slow = setTimeout(() => appToast(t('jira.loading')), SLOW_MS);
    await reloadJiraDetail(key);
    clearTimeout(slow);
    const isWriting = document.activeElement !== pressed && document.activeElement?.matches(FIELDS);
    // Another one was pressed meanwhile, or the user has begun to write; then another press opens it at once.
    if (wantedKey !== key || isWriting) return;
    if (!jiraIssueOf(key)) return void (await API.jiraOpen(key));
  }
  listAll();
  hub.hasDetails = true;
  goTo(jiraAsTask(jiraIssueOf(key)!).taskId);
  await setRail('tasks');
}

/** The chat whose tasks are listed is chosen already. */
export const createTask = () =>
  openTaskModal({ chatId: (hub.page === 'tasks' && hub.chat) || undefined }, null, async message => {
    if (message.kind !== 'task') return;
    const { taskId } = message.task;
    await tasksRead();
    hub.page = 'tasks';
    if (!isListed(taskId)) listAll();
    goTo(taskId);
  });
