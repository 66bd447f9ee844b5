import { excerptOf } from '../../shared/messages/excerpt.ts';
import {
  isMissedCall,
  type Message,
  type MessageKind,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import { findChat } from '../state.ts';
import { fmtCallDur, stampOf } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { albumOf, answersTo } from './log.ts';
import { taskChange, taskTitle } from './task-changes.ts';
import { withoutBold } from './timeline/format.ts';

const oneLine = (text: unknown) => excerptOf(String(text ?? '')).replace(/\r\n|[\r\n]/g, ' ');
const ownText = (message: StoredMessage) => withoutBold(oneLine(message.text));
const titleOf = ({ peerId, task }: Message<'task'>) => oneLine(taskTitle(peerId, task.taskId) ?? task.title);
const asSentence = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const PREVIEWS: { [K in MessageKind]: (message: Message<K>) => string } = {
  text: ownText,
  announce: ownText,
  'announce-read': ownText,
  image: () => t('preview.image'),
  file: ({ file }) => t('preview.file', { name: file?.name || t('preview.fileDefault') }),
  voice: ({ file }) =>
    [t('preview.voice'), file?.duration && fmtCallDur(Math.round(file.duration))].filter(Boolean).join(' '),
  task: message => t('preview.task', { title: titleOf(message) || t('preview.taskDefault') }),
  'task-update': update => t('preview.task', { title: asSentence(oneLine(taskChange(update))) }),
  pin: ({ pin }) => t(pin.on ? 'preview.pinnedOn' : 'preview.pinnedOff'),
  poll: ({ poll }) => t('preview.poll', { question: oneLine(poll.question) || t('preview.pollDefault') }),
  'poll-vote': () => t('preview.pollVote'),
  event: ({ event }) => t('preview.event', { title: oneLine(event.title) || t('preview.eventDefault') }),
  'event-rsvp': ({ eventRsvp }) => t(`preview.rsvp.${eventRsvp.status}`),
  'note-update': () => t('preview.noteUpdate'),
  'note-lock': () => t('preview.noteLock'),
  reaction: () => t('preview.reaction'),
  'call-log': call => t(isMissedCall(call) ? 'preview.callMissed' : 'preview.call'),
};

/**
 * Whoever has seen an event, or has had a task to do, still reads everywhere that it was called off: the notice of it is soon
 * gone.
 */
function wasExpected(message: StoredMessage): message is Message<'event'> | Message<'task'> {
  if (message.kind === 'task') return !!message.wasSeen;
  if (message.kind !== 'event' || message.out) return false;
  const { myStatus } = answersTo(findChat(message.peerId), message.event);
  return myStatus !== 'no' && !!(myStatus || message.wasSeen);
}
export const calledOffText = (message: Message<'event'> | Message<'task'>): string =>
  message.kind === 'task'
    ? t('notify.taskCalledOff', { title: titleOf(message) })
    : t('notify.eventCalledOff', { title: oneLine(message.event.title), time: stampOf(message.event.at) });

/** One line for a message, in lists and quotes; empty for none. */
export function previewText(message: StoredMessage | null | undefined): string {
  if (!message) return '';
  if (message.deleted) return wasExpected(message) ? calledOffText(message) : t('preview.recalled');
  return (PREVIEWS[message.kind] as (message: StoredMessage) => string)(message);
}

/** The same for an answer, which may mean one of several pictures that were sent together. */
export function quoteText(message: StoredMessage): string {
  const text = previewText(message);
  const album = albumOf(findChat(message.peerId), message);
  return album ? `${text} ${album.findIndex(({ id }) => id === message.id) + 1}/${album.length}` : text;
}
