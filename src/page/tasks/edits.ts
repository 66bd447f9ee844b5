/** Changes of tasks. Each travels as a message in the task's chat, so the others in it see it too. */
import type { TaskChange } from '../../shared/bridge/messages.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { pushSentMessages } from '../chat/sent.ts';
import { hasColleagues } from '../people.ts';
import { API, findChat, quietly } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { allTasksCache } from './all-tasks.ts';
import type { ChatTask } from './hub-task.ts';

export type TaskPatch = Omit<TaskChange, 'taskId'>;

/** Answers how many of the changes were accepted. They go out one after the other, and are shown together. */
export async function updateTasks(tasks: readonly ChatTask[], patch: TaskPatch): Promise<number> {
  const sent: StoredMessage[] = [];
  for (const { chatId, taskId } of tasks) {
    const message = await quietly(API.updateTask(chatId, { taskId, ...patch }));
    if (message) sent.push(message);
  }
  pushSentMessages(sent); // the tasks are read anew with it
  return sent.length;
}

/** Answers whether the change was accepted; the user hears when it wasn't. */
export async function updateTaskFromHub(task: ChatTask, patch: TaskPatch): Promise<boolean> {
  if (await updateTasks([task], patch)) return true;
  appToast(t(findChat(task.chatId)?.left ? 'composer.closedPlaceholder' : 'app.failed'));
  return false;
}

/** The same for what the user may not see change: they hear that it was. */
export async function saveInTask(task: ChatTask | undefined, patch: TaskPatch): Promise<boolean> {
  const isSaved = !!task && (await updateTaskFromHub(task, patch));
  if (isSaved) appToast(t('taskhub.saved'));
  return isSaved;
}

export const toggleDone = (task: ChatTask) =>
  updateTaskFromHub(task, { status: task.status === 'done' ? 'open' : 'done' });

/** A colleague has written this while the user wrote something else there. */
export const confirmOverwrite = (theirs = ''): Promise<boolean> =>
  confirmModal({ title: t('jira.err.changed'), desc: theirs, act: t('fm.edit.overwrite'), destroys: true });

/** Whoever only wants a finished task out of the own list would take it from everybody. */
export async function confirmCancel(
  title: string,
  tasks: readonly ChatTask[],
  finished?: string,
): Promise<boolean> {
  const isShared = tasks.some(({ chatId }) => hasColleagues(findChat(chatId)));
  const about = [finished ?? (tasks.length === 1 && tasks[0]!.title), isShared && t('taskhub.cancelForAll')];
  const isSure = await confirmModal({
    title,
    desc: about.filter(Boolean).join('\n'),
    act: t('taskhub.cancelTask'),
    keep: t('taskhub.keep'), // "Cancel" as the other button would mean both
    destroys: true,
  });
  if (!isSure) return false;
  // While the question was open, a colleague may have done the work that would be gone now.
  const asked = new Map(tasks.map(({ taskId, status }) => [taskId, status]));
  const now = allTasksCache.filter(({ taskId }) => asked.has(taskId));
  const titles = now
    .filter(({ taskId, status }) => status === 'done' && asked.get(taskId) !== 'done')
    .map(task => task.title)
    .join(', ');
  return !titles || confirmCancel(title, now, t('taskhub.justFinished', { titles }));
}
