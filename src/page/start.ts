/** The page's start: listens first, then reads what there is, then applies what has happened meanwhile. */
import { followMessages } from './chat/live/messages.ts';
import { followPeople } from './chat/live/people.ts';
import { closeChat, openChat } from './chat/open.ts';
import { followAiChats } from './chat/own-chats.ts';
import {
  aiChatOf,
  announceChat,
  groupToChat,
  noteToChat,
  peerToChat,
  takeChat,
  waitingIn,
} from './chat/records.ts';
import { askFirstName } from './settings/me.ts';
import { applyEvents, listen } from './shell/events.ts';
import { leaveScreen, setRail, setRailNow } from './shell/modes.ts';
import { API, activeChat, quietly, state, stateChanged } from './state.ts';
import { sendLeft } from './tasks/texts.ts';

export async function initReal() {
  setRailNow('today');
  followPeople();
  followMessages();
  followRequests();

  state.me = await API.getMe();
  if (state.me.version) document.getElementById('appVersion')!.textContent = `v${state.me.version}`;
  stateChanged();

  const [peers, groups, aiChats, notes, summary, mutes, pinned] = await Promise.all([
    API.getPeers(),
    API.getGroups(),
    API.listAiChats(),
    API.listNotes(),
    API.getSummary(),
    API.getMutes(),
    API.getPinnedChats(),
  ]);
  const known = new Map(summary.map(row => [row.peerId, row]));
  takeChat(announceChat());
  peers.map(peerToChat).forEach(takeChat);
  groups.map(groupToChat).forEach(takeChat);
  aiChats.map(aiChatOf).forEach(takeChat);
  notes.map(noteToChat).forEach(takeChat);
  for (const chat of state.chats) {
    const { last = null, ...waiting } = known.get(chat.id) ?? { unread: 0 };
    Object.assign(chat, { preview: last, ...waitingIn(waiting) });
    chat.muted = Object.hasOwn(mutes, chat.id);
    chat.pinned ||= Object.hasOwn(pinned, chat.id);
  }
  state.isListed = true;
  stateChanged();

  applyEvents();
  void sendLeft();
  await askFirstName();
}

/** What a clicked notice, the quick-capture key or the end of the program asks of the window. */
function followRequests() {
  listen(API.onOpenChat, id => openChat(id));
  listen(API.onOpenToday, () => setRail('today'));
  let isAsking = false;
  listen(API.onQuitting, async () => {
    if (isAsking) return; // the question is there
    isAsking = true;
    try {
      if (await leaveScreen()) await quietly(API.quit()); // nobody may be left to answer
    } finally {
      isAsking = false;
    }
  });
  listen(API.onAiChatsChanged, list => {
    followAiChats(list);
    if (!activeChat() && state.activeId?.startsWith('ai:')) closeChat();
  });
}
