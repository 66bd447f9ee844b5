/** Lines in the middle of the timeline that tell what happened. */
import { plainText } from '../../../shared/fields.ts';
import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { isMissedCall, type Message } from '../../../shared/messages/kinds.ts';
import { changesOnlySteps, changesStatus } from '../../../shared/messages/tasks.ts';
import { nameNow, senderOf } from '../../people.ts';
import { findChat, state } from '../../state.ts';
import { fmtCallDur, fmtDateTime, fmtTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messageById, subjectMessage } from '../log.ts';
import { previewText } from '../preview.ts';
import { withoutBold } from '../timeline/format.ts';
import { taskUpdates } from './task.ts';

export type ServiceMessage = Message<'pin'> | Message<'task-update'> | Message<'call-log'>;

const CALLS = {
  ended: ['call.logOutgoing', 'call.logIncoming'],
  rejected: ['call.logRejectedOut', 'call.logRejectedIn'],
  busy: ['call.logBusyOut', 'call.logBusyIn'],
  missed: ['call.logNoAnswer', 'call.logMissed'],
} as const;

const callLogLabel = ({ callLog, out }: Message<'call-log'>): string =>
  t((CALLS[callLog.status] ?? CALLS.missed)[out ? 0 : 1], { duration: fmtCallDur(callLog.duration ?? 0) });

const VERBS = {
  open: 'service.taskVerbOpen',
  doing: 'service.taskVerbMoved',
  done: 'service.taskVerbDone',
  cancelled: 'service.taskVerbCancelled',
} as const;

/** What a change means for the others. Of one that leaves the status alone they want to know whose the task is, and till when. */
function verbOf({ taskUpdate, out, from, peerId }: Message<'task-update'>, isSame: boolean): string {
  const { status, assignee, assigneeName, deadline, checklist } = taskUpdate;
  const author = out ? state.me?.deviceId : (from ?? peerId);
  if (assignee && assignee === author && (isSame || status === 'doing')) return t('service.taskVerbDoing');
  if (!isSame) return t(VERBS[status] ?? 'service.taskVerbDefault');
  if (checklist?.length && changesOnlySteps(taskUpdate)) {
    const done = checklist.filter(step => step.done).length;
    return t('service.taskVerbSteps', { done, total: checklist.length });
  }
  const name = assignee && nameNow(assignee, assigneeName ?? undefined);
  if (name) return t('service.taskVerbGiven', { name });
  return deadline ? t('service.taskVerbDue', { time: fmtDateTime(deadline) }) : t('service.taskVerbEdited');
}

/** Fills in what isn't loaded here: a task may have been given months ago. */
export const allTasks: { titleOf?: (taskId: string) => string | undefined } = {};

function taskLabel(message: Message<'task-update'>, who: string): string {
  const { taskId, status } = message.taskUpdate;
  const before = taskUpdates(message.peerId, taskId)
    .filter(update => update !== message && update.ts <= message.ts)
    .reduce<Message<'task-update'> | null>(
      (last, update) => (last && last.ts > update.ts ? last : update),
      null,
    );
  const isSame = !changesStatus(message.taskUpdate) || status === (before?.taskUpdate.status ?? 'open');
  const task = subjectMessage(findChat(message.peerId), taskId);
  const title = task ? task.kind === 'task' && !task.deleted && task.task.title : allTasks.titleOf?.(taskId);
  return `${who} ${verbOf(message, isSame)}${title ? `: “${title}”` : ''}`;
}

/** As with answers, the message speaks for itself where it is here. */
function pinnedText({ peerId, pin: { refId, refText } }: Message<'pin'>): string {
  const original = messageById(findChat(peerId), refId);
  if (original) return previewText(original);
  return withoutBold(excerptOf(plainText(refText))) || t('preview.recalled');
}

function describe(message: ServiceMessage): { icon: IconName; text: string; missed?: boolean } {
  if (message.kind === 'call-log') {
    const missed = isMissedCall(message);
    const text = `${callLogLabel(message)} · ${fmtTime(message.ts)}`;
    return { icon: missed ? 'phone-missed' : 'phone', text, missed };
  }
  const chat = findChat(message.peerId);
  const who = message.out
    ? t('service.you')
    : (senderOf(message) ?? (chat && chat.kind !== 'group' ? chat.name : t('service.someone')));
  if (message.kind === 'task-update') return { icon: 'square-check', text: taskLabel(message, who) };
  const text = pinnedText(message);
  if (!message.pin.on) return { icon: 'pin', text: `${t('service.unpinned', { who })}: “${text}”` };
  return { icon: 'pin', text: t('service.pinned', { who, text }) };
}

export function serviceHtml(message: ServiceMessage): Html {
  const line = describe(message);
  return html`<div class="msg-row service" tabindex="-1" id="m:${message.id}" data-id="${message.id}"><span class="service-line ${line.missed && 'missed'}">${icon(
    line.icon,
    14,
  )}<span title="${line.text}">${line.text}</span></span></div>`;
}
