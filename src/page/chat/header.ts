/** The head of the open chat: who it is, how they are, and what can be done. */
import { avatar, codeMark, hasColleagues, nameWithCake, nameWithCode } from '../people.ts';
import { activeChat, drawWithState } from '../state.ts';
import { html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { element, render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { openChatMenu } from './menus/chat.ts';
import { closeByKey, isPanelOpen, toggleRightPanel } from './panel/panel.ts';
import { statusNow } from './standing.ts';
import { openMsgSearch, toggleMsgSearch } from './timeline/search-in-chat.ts';
import './header.css';

export function setUpChatHeader() {
  render(
    element('chatHead'),
    html`
      <div id="chatInfo"></div>
      <div class="chat-tools">
        ${iconButton('phone', t('chat.callTitle'), html`id="callBtn"`)}
        ${iconButton('search', t('chat.searchTitle'), html`id="chatSearchBtn"`)}
        ${iconButton('ellipsis', t('chat.moreTitle'), html`id="chatMenuBtn"`)}
      </div>
    `,
  );
  on(element('chatHead'), 'click', {
    '#chatInfo': () => toggleRightPanel(),
    '#chatSearchBtn': toggleMsgSearch,
    '#chatMenuBtn': openChatMenu,
  });
  on(element('chatHead'), 'keydown', { '#panelToggle': (_, event) => closeByKey(event) });
  document.addEventListener('keydown', event => {
    const isForPage = !event.defaultPrevented && !element('app').inert;
    if (isForPage && (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'f' && search())
      event.preventDefault();
  });
  drawWithState(draw);
}

/** A browser would look only at what is loaded. Where no chat is open, the screen's own field searches all there is. */
function search(): boolean {
  const isInChat = element('chatSearchBtn').checkVisibility();
  const fields = [...document.querySelectorAll<HTMLInputElement>('#app [type="search"]')];
  const field = fields.find(field => field.checkVisibility());
  if (isInChat) openMsgSearch();
  else {
    field?.focus();
    field?.select();
  }
  return isInChat || !!field;
}

function draw() {
  const chat = activeChat();
  if (!chat) return;
  const { text, look } = statusNow(chat);
  render(
    element('chatInfo'),
    html`${avatar({ ...chat, online: false })}
      <div class="chat-title">
        <h1><button class="ellipsis" id="panelToggle" title="${nameWithCode(chat)}" aria-expanded="${String(isPanelOpen())}" aria-controls="rightPanel">${nameWithCake({ name: chat.name, bday: chat.bday })} ${codeMark(chat.id)}</button></h1>
        <p class="chat-status ellipsis ${look}" id="chStatus" title="${text}">${text}</p>
      </div>`,
  );
  element('chatMenuBtn').hidden = !hasColleagues(chat);
}
