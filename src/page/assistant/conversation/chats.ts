/** The chats with the assistant: their own list, a new one, and what can be done with one as a whole. */
import { AI_ASSISTANT_PEER } from '../../../shared/messages/chats.ts';
import { focusComposer } from '../../chat/composer/writing.ts';
import { closeChat, openChat } from '../../chat/open.ts';
import { followAiChats } from '../../chat/own-chats.ts';
import { lostWith } from '../../chat/panel/clear-history.ts';
import { lastActivity } from '../../people.ts';
import { addScreen, screenOf } from '../../shell/modes.ts';
import { clearSearch } from '../../shell/sidebar.ts';
import { API, activeChat, type ChatRecord, findChat, isDemo, messageChanged, state } from '../../state.ts';
import { askModal, confirmModal } from '../../ui/dialogs.ts';
import { emptyState } from '../../ui/empty.ts';
import { html } from '../../ui/html.ts';
import { menuPlace, openMenu, type Place } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { openAiConfig } from '../settings/dialog.ts';
import { stopAnswer } from './question.ts';
import './chats.css';

export function setUpAiChats() {
  addScreen('assistant', {
    show: openNewest,
    goOn: focusComposer,
    list: {
      ...screenOf('chat')!.list!,
      createHint: t('ai.newChat'),
      create: newAiChat,
      settings: isDemo ? undefined : { hint: t('ai.cfgTitle'), open: () => openAiConfig() },
    },
  });
  const view = document.getElementById('assistantView')!;
  render(
    view,
    isDemo
      ? emptyState({ icon: 'sparkles', title: t('rail.assistantTitle'), text: t('app.notInDemo') })
      : emptyState({
          icon: 'sparkles',
          title: t('ai.welcomeTitle'),
          text: t('ai.assistantSub'),
          button: html`<button class="button solid" id="newAiChat">${t('ai.newChat')}</button>`,
        }),
  );
  on(view, 'click', { '#newAiChat': newAiChat });
  on(document.getElementById('chatList')!, 'contextmenu', {
    '[data-chat^="ai:"]': (row, event) => {
      event.preventDefault();
      openChatMenu(findChat(row.dataset.chat)!, menuPlace(event, row));
    },
  });
}

/** Whoever comes to the assistant goes on with the latest chat, unless one is open. */
async function openNewest() {
  if (isDemo || activeChat()?.kind === 'assistant') return;
  followAiChats(await API.listAiChats());
  if (state.railMode !== 'assistant' || activeChat()?.kind === 'assistant') return;
  const chats = state.chats.filter(({ kind }) => kind === 'assistant');
  const [newest] = chats.sort((a, b) => lastActivity(b) - lastActivity(a));
  if (newest) await openChat(newest.id);
  else await newAiChat();
}

async function newAiChat() {
  const { id } = await API.createAiChat();
  followAiChats(await API.listAiChats());
  clearSearch();
  await openChat(id);
}

const openChatMenu = (chat: ChatRecord, at: Place) =>
  openMenu(
    [
      // The only chat of older versions has no name of its own.
      chat.id !== AI_ASSISTANT_PEER && {
        icon: 'pencil',
        text: t('notes.rename'),
        run: () => renameChat(chat),
      },
      { icon: 'trash-2', text: t('notes.delete'), danger: true, run: () => deleteChat(chat) },
    ],
    at,
  );

async function renameChat({ id, name, aiUnnamed }: ChatRecord) {
  const value = aiUnnamed ? '' : name;
  const wanted = await askModal({ title: t('notes.rename'), value, act: t('modal.save') });
  if (wanted) followAiChats(await API.renameAiChat(id, wanted));
}

async function deleteChat(chat: ChatRecord) {
  const isSure = await confirmModal({
    title: chat.name,
    desc: t('ai.deleteConfirm') + (await lostWith(chat)),
    act: t('notes.delete'),
    destroys: true,
  });
  if (!isSure) return;
  await stopAnswer(chat.id); // or it would come into a chat that is gone
  const left = await API.deleteAiChat(chat.id);
  if (chat === activeChat()) closeChat();
  followAiChats(left);
  messageChanged({ peerId: chat.id }); // its tasks are gone with it
}
