/** Several tasks of the list are chosen, and changed together. */
import { TASK_PRIORITIES, type TaskPriority } from '../../shared/messages/kinds.ts';
import { priorityLabel, statusLabel } from '../chat/cards/task.ts';
import { state } from '../state.ts';
import { chosenText, fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { type MenuEntry, openMenu } from '../ui/menu.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { confirmCancel, type TaskPatch, updateTasks } from './edits.ts';
import { hub, hubChanged } from './hub.ts';
import { chatTaskOf, shownChatTasks } from './shown.ts';
import { QUICK_DUES, taskDueQuick } from './times.ts';

export const bulk = {
  /** A press on a task chooses it instead of opening it. */
  isOn: false,
  chosen: new Set<string>(),
  /** The task that was pressed last, where a range begins. */
  anchor: null as string | null,
  /** How many tasks are just being changed; with hundreds that takes a while. */
  changing: 0,
};

/** Only the list lets tasks be chosen. They stay so while the board is shown in its place. */
export const isChoosing = (): boolean => bulk.isOn && hub.mode === 'list';

/** The task that the arrow keys go on from. */
export const taskAtCursor = (): string | null => (isChoosing() && bulk.anchor) || hub.selected;

export function endBulk() {
  bulk.isOn = false;
  bulk.chosen.clear();
  bulk.anchor = null;
  hubChanged();
}

/** Chooses a task or leaves it out; a range from the one pressed before only adds. */
export function toggleBulk(taskId: string, isRange = false) {
  if (isRange && bulk.anchor) chooseBetween(bulk.anchor, taskId);
  else if (!bulk.chosen.delete(taskId)) bulk.chosen.add(taskId);
  bulk.anchor = taskId;
  bulk.isOn ||= bulk.chosen.size > 0;
  hubChanged();
}

/** Chooses nothing when one of the two has left the list. */
function chooseBetween(...ends: [string, string]) {
  const ids = shownChatTasks().map(task => task.taskId);
  const [first, last] = ends.map(taskId => ids.indexOf(taskId)).sort((a, b) => a - b);
  if (first! >= 0) for (const id of ids.slice(first, last! + 1)) bulk.chosen.add(id);
}

/** Forgets tasks that were cancelled meanwhile. */
export function dropGone() {
  for (const taskId of bulk.chosen) {
    const task = chatTaskOf(taskId);
    if (!task || task.status === 'cancelled') bulk.chosen.delete(taskId);
  }
}

const chosenTasks = () => [...bulk.chosen].flatMap(taskId => chatTaskOf(taskId) ?? []);

async function bulkApply(patch: TaskPatch) {
  const tasks = chosenTasks();
  if (!tasks.length) return;
  const total = tasks.length;
  bulk.chosen.clear(); // a second press must not send all of it again
  bulk.changing = total;
  hubChanged();
  const ok = await updateTasks(tasks, patch);
  bulk.changing = 0;
  hubChanged();
  appToast(
    ok === total
      ? t('taskhub.bulkDone', { n: fmtCount(ok) })
      : t('taskhub.bulkPartial', { ok: fmtCount(ok), total: fmtCount(total) }),
  );
}

const statusItem = (status: 'done' | 'doing' | 'open', text: string): MenuEntry => ({
  text,
  run: () => bulkApply({ status }),
});
const priorityItem = (priority: TaskPriority): MenuEntry => ({
  text: priorityLabel(priority),
  run: () => bulkApply({ priority }),
});

const MENUS = {
  status: () => [
    statusItem('done', t('taskhub.markDone')),
    statusItem('doing', statusLabel('doing')),
    statusItem('open', t('taskhub.markReopen')),
  ],
  priority: () => TASK_PRIORITIES.map(priorityItem),
  due: () => [
    ...QUICK_DUES.map(({ kind, text }) => ({
      text,
      run: () => bulkApply({ deadline: taskDueQuick(kind) }),
    })),
    { text: t('taskhub.noDue'), run: () => bulkApply({ deadline: null }) },
  ],
};

async function cancelChosen() {
  const title = t('taskhub.bulkCancelConfirm', { n: fmtCount(bulk.chosen.size) });
  if (await confirmCancel(title, chosenTasks())) await bulkApply({ status: 'cancelled' });
}

export const BULK_PRESSES = {
  '#taskBulkAll': () => {
    for (const { taskId } of shownChatTasks()) bulk.chosen.add(taskId);
    hubChanged();
  },
  '[data-bulk-menu]': (button: HTMLElement) =>
    openMenu(MENUS[button.dataset.bulkMenu as keyof typeof MENUS](), button),
  '#taskBulkMine': () => state.me && bulkApply({ assignee: state.me.deviceId }),
  '#taskBulkCancel': cancelChosen,
  '#taskBulkEnd': endBulk,
};

export function bulkBarHtml(): Html {
  const { chosen, changing } = bulk;
  // A search or another view leaves them out of sight, but they are changed with the others.
  const away = chosen.size - shownChatTasks().filter(({ taskId }) => chosen.has(taskId)).length;
  const off = (!chosen.size || changing > 0) && html`disabled`;
  const menu = (name: keyof typeof MENUS, text: string) =>
    html`<button class="button small" data-bulk-menu="${name}" aria-haspopup="menu" ${off}>${text}${icon('chevron-down', 14)}</button>`;
  return html`
    <span class="task-chosen" role="status">${
      changing ? t('taskhub.bulkRunning', { n: fmtCount(changing) }) : chosenText(chosen.size, away)
    }</span>
    <button class="button text small" id="taskBulkAll">${t('taskhub.bulkAll')}</button>
    <button class="button text small" id="taskBulkEnd">${t('taskhub.bulkExit')}</button>
    <span class="task-bulk-acts">
      ${menu('status', t('taskhub.changeStatus'))}
      ${menu('priority', t('taskhub.priority'))}
      ${menu('due', t('taskhub.due'))}
      <button class="button small" id="taskBulkMine" ${off}>${t('taskhub.bulkMine')}</button>
      <button class="button small danger" id="taskBulkCancel" ${off}>${t('taskhub.cancelTask')}</button>
    </span>`;
}
