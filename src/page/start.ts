/** The page's start: listens first, then reads what there is, then applies what has happened meanwhile. */
import { isNoteChat } from '../shared/messages/chats.ts';
import type { AiChatInfo } from '../shared/messages/views.ts';
import { followChats } from './chat/chat-events.ts';
import { drawEmptyChat } from './chat/empty-chat.ts';
import { updateHeaderStatus } from './chat/header.ts';
import { renderChatList } from './chat/list.ts';
import { startLiveUpdates } from './chat/live.ts';
import { closeChat, openChat } from './chat/open.ts';
import { aiChatOf, announceChat, groupToChat, peerToChat } from './people.ts';
import { applyMe } from './settings/drawer.ts';
import { applyEvents, listen } from './shell/events.ts';
import { screenOf, setRail, setRailNow } from './shell/modes.ts';
import { refreshTasks } from './shell/rail.ts';
import { API, activeChat, findChat, state } from './state.ts';

export async function initReal() {
  startLiveUpdates();
  followChats();
  followRequests();

  state.me = await API.getMe();
  if (state.me.version) document.getElementById('appVersion')!.textContent = `v${state.me.version}`;
  applyMe();

  const [peers, groups, summary, mutes, pinned] = await Promise.all([
    API.getPeers(),
    API.getGroups(),
    API.getSummary(),
    API.getMutes(),
    API.getPinnedChats(),
  ]);
  const newest = new Map(summary.map(row => [row.peerId, row.last]));
  state.chats = [announceChat(), ...peers.map(peerToChat), ...groups.map(groupToChat)];
  for (const chat of state.chats) {
    chat.preview = newest.get(chat.id) ?? null;
    chat.muted = Object.hasOwn(mutes, chat.id);
    chat.pinned ||= Object.hasOwn(pinned, chat.id);
  }
  syncAiChats(await API.listAiChats());

  drawEmptyChat();
  // The Today page comes first as soon as there is one.
  setRailNow(screenOf('today') ? 'today' : 'chat');
  applyEvents();
  void refreshTasks();
}

/** What a clicked notice or the quick-capture key asks of the window. */
function followRequests() {
  listen(API.onOpenChat, async id => {
    // Behind another screen the chat would count as read unseen. A note has no record before it is opened.
    const isNote = isNoteChat(id);
    if ((isNote || findChat(id)) && (await setRail(isNote ? 'notes' : 'chat'))) await openChat(id);
  });
  listen(API.onOpenToday, () => setRail('today'));
  listen(API.onOpenTasks, () => setRail('tasks'));
  listen(API.onAiChatsChanged, syncAiChats);
}

/** Takes over the assistant chats as the back end lists them: new ones, new names, and those that are gone. */
function syncAiChats(list: AiChatInfo[]) {
  const listed = new Map(list.map(info => [info.id, aiChatOf(info)]));
  state.chats = state.chats.filter(chat => !chat.aiAssistant || listed.has(chat.id));
  for (const [id, fresh] of listed) {
    const chat = findChat(id);
    if (chat) Object.assign(chat, { name: fresh.name, aiUnnamed: fresh.aiUnnamed });
    else state.chats.push(fresh);
  }
  renderChatList();
  const open = activeChat();
  if (!open && state.activeId?.startsWith('ai:')) closeChat();
  else if (open?.aiAssistant) updateHeaderStatus(open);
}
