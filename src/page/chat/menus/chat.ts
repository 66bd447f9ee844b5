/** The menus of whole conversations: the header's and that of a row in the chat list. */
import { codesOfNamesakes, hasColleagues, nameWithCode } from '../../people.ts';
import { aiCloudBadge, aiNeeded, aiUsable } from '../../shell/ai-readiness.ts';
import { API, activeChat, type ChatRecord, changeChat, state } from '../../state.ts';
import { type MenuItem, menuTitle, openMenu, type Place } from '../../ui/menu.ts';
import { t } from '../../ui/texts.ts';
import { assistance } from '../assistance.ts';
import { openEventModal } from '../dialogs/event.ts';
import { openPollModal } from '../dialogs/poll.ts';
import { leaveGroup } from '../groups/change.ts';
import { openGroupModal } from '../groups/members.ts';
import { openGroupSettings } from '../groups/settings.ts';
import { CHAT_MENU, type ChatEntry, shownEntries } from './rules.ts';

/** The header's "more" menu of the open chat, below its button. */
export function openChatMenu(button: HTMLElement) {
  const chat = activeChat()!;
  const items: Record<ChatEntry, MenuItem> = {
    summary: {
      icon: 'sparkles',
      text: t('summary.menu'),
      disabled: !aiUsable('gen') && aiNeeded(),
      after: aiCloudBadge() || null,
      run: () => assistance.summarize!(),
    },
    poll: { icon: 'chart-bar-big', text: t('poll.createLabel'), run: openPollModal },
    event: { icon: 'calendar-plus', text: t('event.createLabel'), run: () => openEventModal() },
    addMembers: { icon: 'user-plus', text: t('group.addMembers'), run: () => openGroupModal(chat) },
    settings: { icon: 'pencil', text: t('group.settings'), run: () => openGroupSettings(chat) },
    leave: { icon: 'log-out', text: t('group.leave'), danger: true, run: () => leaveGroup(chat) },
  };
  openMenu(
    shownEntries(CHAT_MENU, { chat, me: state.me?.deviceId ?? '' }).map(entry => items[entry]),
    button,
  );
}

/** The menu of a row in the chat list, by right click or the menu key. */
export function openChatItemMenu(chat: ChatRecord, at: Place) {
  // Notes and the bulletin always stand where they are.
  if (!hasColleagues(chat)) return;
  openMenu(
    [
      menuTitle(nameWithCode(chat, codesOfNamesakes())), // the list may move below it
      {
        icon: chat.pinned ? 'pin-off' : 'pin',
        text: t(chat.pinned ? 'chatItem.unpin' : 'chatItem.pin'),
        run: async () => {
          const pinned = !chat.pinned;
          await API.setChatPinned(chat.id, pinned);
          changeChat(chat.id, { pinned });
        },
      },
    ],
    at,
  );
}
