/** The fixed parts of the chat screen; each feature draws into its own region. */
import { addScreen } from '../shell/modes.ts';
import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { setUpChatHeader } from './header.ts';
import { setUpChatList } from './list.ts';
import { seeChat } from './open.ts';
import { setUpPinBar } from './pins.ts';
import { setUpTimeline } from './timeline.ts';
import './screen.css';

export function setUpChatScreen() {
  render(
    document.getElementById('chatColumn')!,
    html`
      <div class="tabs" id="chatFilterTabs" role="tablist"></div>
      <div class="chat-scroll">
        <nav id="chatList" aria-label="${t('chat.listLabel')}"></nav>
        <p class="meta" id="chatListEmpty" hidden>${t('chat.listEmpty')}</p>
        <div id="msgResults" hidden></div>
      </div>
    `,
  );
  render(
    document.getElementById('chatView')!,
    html`
      <header id="chatHead"></header>
      <div id="pinBar" hidden></div>
      <div id="msgSearch" hidden></div>
      <div id="messages" role="log" aria-live="off" aria-label="${t('chat.timelineLabel')}" tabindex="0"></div>
      <div class="unseen" id="newestMessage" role="status"></div>
      <div id="chatComposer"></div>
    `,
  );
  setUpChatList();
  setUpChatHeader();
  setUpPinBar();
  setUpTimeline();
  addScreen('chat', { show: seeChat });
}
