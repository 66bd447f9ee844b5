import type { WorkItem } from '../../../shared/assistant.ts';
import { SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import { openEventModal } from '../../chat/dialogs/event.ts';
import { openTaskModal, TASK_DUE } from '../../chat/dialogs/task.ts';
import { takesWork } from '../../people.ts';
import { activeChat } from '../../state.ts';
import { fmtDate, fmtTime } from '../../ui/format.ts';
import { readMoment } from '../../ui/moment.ts';
import { runChanged } from './run.ts';

/** Where a document names only the day: a meeting is in the morning, work is due in the evening. */
export const timeOf = ({ at, type }: WorkItem): number | undefined =>
  readMoment(at ?? '', type === 'task' ? TASK_DUE : { kind: 'moment' }) ?? undefined;

const DAY = 'YYYY-MM-DD'.length;

/** Empty where the document tells no time. */
export function whenLabel(item: WorkItem): string {
  const time = timeOf(item);
  if (!time) return '';
  return item.at!.length > DAY ? `${fmtDate(time)} ${fmtTime(time)}` : fmtDate(time);
}

/** The conversation that has the task or event already. */
export const madeIn = new WeakMap<WorkItem, string>();

/** Opens the form with what the document says; nothing is made until the user confirms it. */
export function openWorkItem(item: WorkItem) {
  const { type, title, assignee } = item;
  const at = timeOf(item);
  const created = (_: unknown, chatId: string) => {
    madeIn.set(item, chatId);
    runChanged();
  };
  if (type === 'event') return openEventModal({ title, at, pickChat: true, created });
  const task = { title, at, assignee: assignee ?? undefined };
  const chat = activeChat();
  // The conversation isn't seen from here, so the form shows which one it is.
  if (chat && takesWork(chat)) openTaskModal({ ...task, chatId: chat.id }, null, created);
  else openTaskModal(task, SELF_CHAT_ID, created);
}
