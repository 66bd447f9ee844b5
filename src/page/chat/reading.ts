/** What is on the screen counts as read. */
import { hasColleagues } from '../people.ts';
import { isWindowShown } from '../shell/window.ts';
import { API, type ChatRecord, quietly } from '../state.ts';
import { everyFrame } from '../ui/on.ts';
import { isInView } from './timeline/scroll.ts';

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

/**
 * A document, a photo or a dialog may lie over its messages, and the pictures of a call may cover them. The window may
 * be minimised, or lie behind another one, which Electron doesn't tell: without the focus a notice tells of each message.
 */
export const areMessagesSeen = (): boolean =>
  isWindowShown() && document.hasFocus() && !document.getElementById('app')!.inert && lookAtTimeline();

/**
 * Nothing waits any more in a chat whose messages can be seen, and their author hears of it, but for a group. What came
 * late, far above the end, has to be looked at first.
 */
export function markSeen(chat: ChatRecord) {
  if (!areMessagesSeen() || (chat.late && !isInView(chat.late))) return;
  chat.late = undefined;
  chat.unread = 0;
  chat.mentionFlag = false;
  chat.hasChanged = false;
  if (chat.kind === 'announce') void quietly(API.markAnnounceRead());
  else if (hasColleagues(chat)) void quietly(API.markRead(chat.id));
}
