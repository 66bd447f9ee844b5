/** What is on the screen counts as read. */
import { isWaiting, type StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { hasColleagues } from '../people.ts';
import { isWindowAttended } from '../shell/window.ts';
import { API, type ChatRecord, quietly } from '../state.ts';
import { everyFrame } from '../ui/on.ts';
import { waitingIn } from './records.ts';
import { isEndReached, isInView } from './timeline/scroll.ts';

/** Whether the open conversation is on the screen, and not behind another one. */
export const isChatSeen = (): boolean => document.getElementById('chatView')!.checkVisibility();

/** Until the next frame. Of hundreds that come at once each would have the browser lay out those before it. */
let isTimelineSeen = false;
const lookAgain = everyFrame(() => {
  isTimelineSeen = false;
});
function lookAtTimeline(): boolean {
  isTimelineSeen ||= document.getElementById('messages')!.checkVisibility({ visibilityProperty: true });
  if (isTimelineSeen) lookAgain();
  return isTimelineSeen;
}

/** A document, a photo or a dialog may lie over its messages, and the pictures of a call may cover them. */
export const areMessagesSeen = (): boolean =>
  isWindowAttended() && !document.getElementById('app')!.inert && lookAtTimeline();

/** What came late and was looked at, though what is new at the end may still wait. */
let lookedAt = '';
export const lateIn = ({ late }: ChatRecord): StoredMessage | undefined =>
  late?.id === lookedAt ? undefined : late;

/** Whether the newest message is among the unread ones; they may also have come late, or be a reminder. */
function endsUnread(chat: ChatRecord): boolean {
  const { preview: last, newest, late, again } = chat;
  if (!newest && (late || again)) return false; // an own answer may stand last
  return chat.unread > 0 && !!last && placeTs(last) > (chat.seenTs ?? 0);
}

/** Where the new messages at the end begin, if that is loaded. */
export const firstNewIn = ({ unread, seenTs, messages }: ChatRecord): StoredMessage | undefined =>
  unread && seenTs !== undefined ? messages?.find(message => isWaiting(message, seenTs)) : undefined;

/** The view has yet to come to what brings the user there, and stands at its end as long as older messages load. */
export const opening: { chat: ChatRecord | null } = { chat: null };

/**
 * Nothing waits any more in a chat whose new messages are in the view, and their author hears of it, but for a group.
 * Whoever has come to an old one may not know of those at the end. Nor do they know there of what came late, far above
 * it: that alone waits on. The user may have been led to a message that is gone.
 */
export function markSeen(chat: ChatRecord, ledTo?: string) {
  if (chat === opening.chat || !areMessagesSeen()) return;
  const isKnown = (message: StoredMessage) => message.id === ledTo || isInView(message);
  if (chat.late && isKnown(chat.late)) lookedAt = chat.late.id;
  const { newest, again } = chat;
  const late = lateIn(chat);
  if ((late && !newest) || (endsUnread(chat) && !isEndReached())) return;
  if (again && !isKnown(again)) return;
  const foundId = late ? undefined : (chat.late ?? again)?.id;
  Object.assign(chat, late ? { newest: undefined } : waitingIn({ unread: 0 }));
  if (chat.kind === 'announce') void quietly(API.markAnnounceRead(foundId));
  else if (hasColleagues(chat)) void quietly(API.markRead(chat.id, foundId));
}
