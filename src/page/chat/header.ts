/** The head of the open chat: who it is, how they are, and what can be done. */
import { CallUI, callOpenChat } from '../calls/calls.ts';
import { avatar, nameWithCake, onlineMembersCount } from '../people.ts';
import { activeChat, type ChatRecord } from '../state.ts';
import { relTime } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { openChatMenu } from './menus/chat.ts';
import { hasChatMenu } from './menus/rules.ts';
import { isPanelOpen, toggleRightPanel } from './panel/panel.ts';
import { toggleMsgSearch } from './search-in-chat.ts';
import './header.css';

interface Status {
  text: string;
  look?: 'online' | 'warning';
}

/** What the line under the name says; a changed key comes before everything else. */
export function statusOf(chat: ChatRecord): Status {
  if (chat.keyChanged) return { text: t('header.keyChanged'), look: 'warning' };
  if (Date.now() < (chat.typingUntil ?? 0))
    return { text: [chat.typingName, t('header.typing')].filter(Boolean).join(' '), look: 'online' };
  if (chat.saved) return { text: t('header.savedNote') };
  const { text, look } = standingOf(chat);
  const online = chat.group && !chat.left && onlineMembersCount(chat);
  if (online) return { text: text + t('header.membersOnline', { count: online }) };
  return { text: chat.ip && (chat.online || chat.lastSeen) ? `${text} · ${chat.ip}` : text, look };
}

/** How somebody or a group is, without what changes from moment to moment. */
export function standingOf(chat: ChatRecord): Status {
  if (chat.saved) return { text: t('notes.defaultSub') };
  if (chat.announce) return { text: t('announce.headerDesc') };
  if (chat.aiAssistant) return { text: t('ai.assistantSub') };
  if (chat.kicked) return { text: t('group.kickedStatus') };
  if (chat.left) return { text: t('header.leftGroup') };
  if (chat.members?.length) return { text: t('header.members', { count: chat.members.length }) };
  if (chat.group) return { text: chat.status ?? t('header.group') };
  if (chat.online) return { text: t('header.online'), look: 'online' };
  if (chat.lastSeen) return { text: t('header.lastSeen', { time: relTime(chat.lastSeen) }) };
  return { text: chat.status ?? t('header.offline') };
}

const element = (id: string) => document.getElementById(id)!;

export function setUpChatHeader() {
  const button = (id: string, sign: IconName, text: string) =>
    html`<button class="icon-button" id="${id}" title="${text}" aria-label="${text}">${icon(sign)}</button>`;
  render(
    element('chatHead'),
    html`
      <div id="chatInfo"></div>
      <div class="chat-tools">
        ${button('callBtn', 'phone', t('chat.callTitle'))}
        ${button('chatSearchBtn', 'search', t('chat.searchTitle'))}
        ${button('chatMenuBtn', 'ellipsis', t('chat.moreTitle'))}
      </div>
    `,
  );
  on(element('chatHead'), 'click', {
    '#chatInfo': () => toggleRightPanel(),
    '#callBtn': callOpenChat,
    '#chatSearchBtn': toggleMsgSearch,
    '#chatMenuBtn': openChatMenu,
  });
}

/** What was said just now, in place of the status line. */
let passing: Status | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Redraws the head, when the chat is the open one. */
export function updateHeaderStatus(chat: ChatRecord) {
  if (chat !== activeChat()) return;
  const { text, look } = passing ?? statusOf(chat);
  render(
    element('chatInfo'),
    html`${avatar({ ...chat, online: false })}
      <div class="chat-title">
        <h1><button class="ellipsis" id="panelToggle" title="${chat.name}" aria-expanded="${String(isPanelOpen())}" aria-controls="rightPanel">${nameWithCake({ ...chat, group: false })}</button></h1>
        <p class="chat-status ellipsis ${look}" id="chStatus" title="${text}">${text}</p>
      </div>`,
  );
  element('chatMenuBtn').hidden = !hasChatMenu(chat);
  CallUI.updateHeaderButton(chat);
}

/** Says something for a while; then the status comes back of the chat which is open by then. */
function sayInPassing(status: Status, ms: number) {
  const show = (now: Status | null) => {
    passing = now;
    const chat = activeChat();
    if (chat) updateHeaderStatus(chat);
  };
  clearTimeout(timer);
  timer = setTimeout(() => show(null), ms);
  show(status);
}
export const showHeaderError = (text: string) => sayInPassing({ text, look: 'warning' }, 4000);
export const showHeaderNotice = (text: string) => sayInPassing({ text }, 3000);
