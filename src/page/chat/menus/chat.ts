/** The menus of whole conversations: the header's and that of a row in the chat list. */
import { API, activeChat, type ChatRecord, state } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { type MenuItem, openMenu, type Place } from '../../ui/menu.ts';
import { t } from '../../ui/texts.ts';
import { updateComposerContext } from '../composer.ts';
import { openEventModal } from '../dialogs/event.ts';
import { openPollModal } from '../dialogs/poll.ts';
import { updateHeaderStatus } from '../header.ts';
import { renderChatList } from '../list.ts';
import { answerOf } from '../sent.ts';
import { aiNeeded } from './ai.ts';
import { CHAT_MENU, type ChatEntry, hasChatMenu, shownEntries } from './rules.ts';

/** The header's "more" menu of the open chat, below its button. */
export function openChatMenu(button: HTMLElement) {
  const chat = activeChat();
  if (!hasChatMenu(chat)) return;
  const items: Record<ChatEntry, MenuItem | null> = {
    summary: { icon: 'sparkles', text: t('summary.menu'), disabled: aiNeeded(), run: () => {} },
    poll: { icon: 'chart-bar-big', text: t('poll.createLabel'), run: openPollModal },
    event: { icon: 'calendar-plus', text: t('event.createLabel'), run: () => openEventModal() },
    addMembers: null,
    settings: null,
    leave: { icon: 'log-out', text: t('group.leave'), danger: true, run: () => leaveGroup(chat) },
  };
  openMenu(
    shownEntries(CHAT_MENU, { chat, me: state.me?.deviceId ?? '' }).map(entry => items[entry]),
    button,
  );
}

async function leaveGroup(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('group.leaveConfirmTitle', { name: chat.name }),
    desc: t('group.leaveConfirmDesc'),
  });
  if (!sure) return;
  await API.leaveGroup(chat.id);
  chat.left = true;
  updateHeaderStatus(chat);
  if (activeChat() === chat) updateComposerContext(chat);
  renderChatList();
}

/** The menu of a row in the chat list, by right click or the menu key. */
export function openChatItemMenu(chat: ChatRecord, at: Place) {
  // Notes and the bulletin always stand where they are.
  if (chat.isNote || chat.announce || chat.aiAssistant) return;
  openMenu(
    [
      {
        icon: chat.pinned ? 'pin-off' : 'pin',
        text: t(chat.pinned ? 'chatItem.unpin' : 'chatItem.pin'),
        run: async () => {
          chat.pinned = !chat.pinned;
          renderChatList();
          await answerOf(API.setChatPinned(chat.id, chat.pinned));
        },
      },
    ],
    at,
  );
}
