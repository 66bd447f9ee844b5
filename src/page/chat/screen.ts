/** The fixed parts of the chat screen; each feature draws into its own region. */
import { addScreen } from '../shell/modes.ts';
import { windowChanged } from '../shell/window.ts';
import { state } from '../state.ts';
import { html } from '../ui/html.ts';
import { openMenu } from '../ui/menu.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { setUpFileDrop } from './composer/attachments.ts';
import { setUpComposer } from './composer/composer.ts';
import { focusComposer } from './composer/writing.ts';
import { followDetails } from './details.ts';
import { openGroupModal } from './groups/members.ts';
import { setUpChatHeader } from './header.ts';
import { connectByIp } from './list/connect-by-ip.ts';
import { setUpEmptyChat } from './list/empty-chat.ts';
import { openFirstChat, searchChats, setUpChatList } from './list/list.ts';
import { openFirstHit, setUpSearch, updateGlobalSearch } from './list/search.ts';
import { setUpMessageMenu } from './menus/message.ts';
import { setUpNotebook } from './notebook.ts';
import { hearReminder, rememberChat, resumeChat, seeChat } from './open.ts';
import { setUpRightPanel } from './panel/panel.ts';
import { setUpPinBar } from './pins.ts';
import { setUpCardActions } from './timeline/actions.ts';
import { setUpMsgSearch } from './timeline/search-in-chat.ts';
import { setUpTimeline } from './timeline/timeline.ts';
import './screen.css';

export function setUpChatScreen() {
  render(
    document.getElementById('chatColumn')!,
    html`
      <div class="tabs" id="chatFilterTabs" role="tablist" aria-label="${t('rail.chatTitle')}"></div>
      <div class="chat-scroll">
        <nav id="chatList" aria-label="${t('chat.listLabel')}"></nav>
        <p class="meta" id="chatListEmpty" hidden></p>
        <div id="msgResults" hidden></div>
      </div>
    `,
  );
  render(
    document.getElementById('chatView')!,
    html`
      <header class="bar" id="chatHead"></header>
      <div class="bar" id="aiBar" hidden></div>
      <div class="bar" id="pinBar" hidden></div>
      <div class="bar" id="msgSearch" hidden></div>
      <div id="messages" role="log" aria-live="off" aria-label="${t('chat.timelineLabel')}" tabindex="0"></div>
      <div class="unseen" id="newestMessage" role="status"></div>
      <div id="chatComposer"></div>
    `,
  );
  followDetails();
  setUpChatList();
  setUpChatHeader();
  setUpPinBar();
  setUpTimeline();
  setUpEmptyChat();
  setUpComposer();
  setUpFileDrop();
  setUpCardActions();
  setUpMessageMenu();
  setUpSearch();
  setUpMsgSearch();
  setUpRightPanel();
  setUpNotebook();
  for (const deed of ['click', 'keydown']) document.addEventListener(deed, hearReminder);
  windowChanged.on(seeChat);
  document.getElementById('messages')!.addEventListener('scrollend', seeChat);
  // Something lay over the messages.
  new MutationObserver(seeChat).observe(document.getElementById('app')!, { attributeFilter: ['inert'] });
  addScreen('chat', {
    show: resumeChat,
    hide: () => rememberChat('chat'),
    goOn: focusComposer,
    badge: unread,
    list: {
      searchHint: t('sidebar.searchPlaceholder'),
      search(text) {
        searchChats(text);
        updateGlobalSearch(text);
      },
      openFirst: () => openFirstChat() || openFirstHit(),
      createHint: t('sidebar.newTitle'),
      create: openNewMenu,
    },
  });
}

function unread() {
  const count = state.chats.reduce((sum, chat) => sum + chat.unread, 0);
  return { count: count > 99 ? '99+' : String(count || '') };
}

const openNewMenu = (button: HTMLElement) =>
  openMenu(
    [
      { icon: 'users', text: t('menu.newGroup'), run: () => openGroupModal() },
      { icon: 'network', text: t('scan.title'), run: connectByIp },
    ],
    button,
  );
