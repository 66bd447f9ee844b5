/** Lines in the middle of the timeline that tell what happened. */
import { plainText } from '../../../shared/fields.ts';
import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { isMissedCall, type Message } from '../../../shared/messages/kinds.ts';
import { nameApart, senderOf } from '../../people.ts';
import { findChat } from '../../state.ts';
import { fmtCallDur, fmtTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messageById } from '../log.ts';
import { previewText } from '../preview.ts';
import { taskChange } from '../task-changes.ts';
import { withoutBold } from '../timeline/format.ts';

export type ServiceMessage = Message<'pin'> | Message<'task-update'> | Message<'call-log'>;

const CALLS = {
  ended: ['call.logOutgoing', 'call.logIncoming'],
  rejected: ['call.logRejectedOut', 'call.logRejectedIn'],
  busy: ['call.logBusyOut', 'call.logBusyIn'],
  missed: ['call.logNoAnswer', 'call.logMissed'],
} as const;
const LOST_CALLS = {
  ...CALLS,
  ended: ['call.logLostOutgoing', 'call.logLostIncoming'],
  missed: ['call.logUnreached', 'call.logMissed'],
} as const;

export function callLogLabel({ callLog, out }: Pick<Message<'call-log'>, 'callLog' | 'out'>): string {
  const { status, duration = 0, lost } = callLog;
  const labels = lost ? LOST_CALLS : CALLS;
  return t((labels[status] ?? labels.missed)[out ? 0 : 1], { duration: fmtCallDur(duration) });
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
    : (senderOf(message) ?? (chat && chat.kind !== 'group' ? nameApart(chat) : t('service.someone')));
  if (message.kind === 'task-update') return { icon: 'square-check', text: `${who} ${taskChange(message)}` };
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
