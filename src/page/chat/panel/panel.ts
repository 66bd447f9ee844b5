/** The third column: who or what the open conversation is, and what has gathered in it. */
import { avatar, nameApart } from '../../people.ts';
import { API, activeChat, type ChatRecord, changeChat, drawWithState, stateChanged } from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { element, render } from '../../ui/render.ts';
import { passFocusOn } from '../../ui/rows.ts';
import { recall, remember } from '../../ui/storage.ts';
import { t } from '../../ui/texts.ts';
import { leaveGroup } from '../groups/change.ts';
import { openMemberMenu } from '../menus/member.ts';
import { notebookSection, openNoteEditor } from '../notebook.ts';
import { openChat } from '../open.ts';
import { isChatSeen } from '../reading.ts';
import { standingOf } from '../standing.ts';
import { findMessage } from '../timeline/jump.ts';
import { clearHistory } from './clear-history.ts';
import { factsSection, securitySection, titleOf } from './facts.ts';
import { membersSection } from './members.ts';
import { recentSection } from './note.ts';
import { dangerSection, notifySection, pinsSection } from './sections.ts';
import { drawTabs, setUpTabs } from './tabs.ts';
import './panel.css';

/** Below the tabs, from top to bottom. A section without content isn't there. */
const SECTIONS: Record<string, (chat: ChatRecord) => Html | false> = {
  rpInfo: factsSection,
  rpRecent: recentSection,
  rpNotify: notifySection,
  rpSecurity: securitySection,
  rpPins: pinsSection,
  rpNotes: notebookSection,
  rpMembers: membersSection,
  rpDanger: dangerSection,
};

const OPEN = 'talvero-rp';
export const isPanelOpen = (): boolean => recall(OPEN) === '1';

export function setUpRightPanel() {
  const panel = element('rightPanel');
  panel.ariaLabel = t('rp.toggleTitle');
  render(
    panel,
    html`
      <header class="panel-head"><h2 id="rpTitle"></h2>
        ${iconButton('x', t('modal.close'), html`id="rpClose"`)}</header>
      <div id="rpWho"></div>
      <div class="tabs" id="rpTabs" role="tablist" aria-label="${t('rp.toggleTitle')}"></div>
      <div id="rpTab" role="tabpanel"></div>
      ${Object.keys(SECTIONS).map(id => html`<section id="${id}" hidden></section>`)}
    `,
  );
  setUpTabs();
  drawWithState(draw);
  panel.addEventListener('keydown', closeByKey);
  const press = (act: (chat: ChatRecord, data: DOMStringMap, button: HTMLElement) => unknown) => {
    return (button: HTMLElement) => void act(activeChat()!, button.dataset, button);
  };
  on(panel, 'click', {
    '#rpClose': () => toggleRightPanel(false),
    '#rpNotifyRow': press(toggleMute),
    '#rpNoteRow': press(chat => openNoteEditor(chat)),
    '#rpClearLocal': press(clearHistory),
    '#rpLeaveGroupBtn': press(leaveGroup),
    '[data-copy]': press((_, { copy }) => copyText(copy!)),
    '[data-person]': press((_, { person }) => openChat(person!)),
    '[data-manage]': press((chat, { manage }, button) => openMemberMenu(button, chat, manage!)),
    '[data-goto]': press((chat, { goto }) => findMessage(chat, goto!)),
  });
}

/** In a small window the panel lies over the messages and the buttons of the chat. */
const isFloating = () =>
  element('rightPanel').getBoundingClientRect().left < element('main').getBoundingClientRect().right - 1;

/** In the panel, or where it was opened. */
export const closeByKey = ({ key }: KeyboardEvent) => {
  if (key === 'Escape' && isPanelOpen()) toggleRightPanel(false);
};

let drawnFor: string | undefined;

export function toggleRightPanel(open = !isPanelOpen()) {
  const hadFocus = element('rightPanel').contains(document.activeElement);
  remember(OPEN, open ? '1' : '0');
  draw();
  stateChanged();
  if (hadFocus) element('panelToggle').focus();
  else if (open && isFloating()) element('rpClose').focus(); // for the Escape key
}

function draw() {
  const chat = activeChat();
  const isShown = isPanelOpen() && isChatSeen();
  const isOther = chat?.id !== drawnFor;
  drawnFor = chat?.id;
  element('rightPanel').hidden = !isShown;
  if (!chat || !isShown) return;
  if (isOther && isFloating()) return toggleRightPanel(false);
  const { text, look } = standingOf(chat);
  render(element('rpTitle'), html`${titleOf(chat)}`);
  render(
    element('rpWho'),
    html`${chat.kind === 'note' ? html`<span class="avatar square" data-color="${chat.color}">${icon('notebook-text')}</span>` : avatar({ ...chat, online: false })}
      <div class="panel-who"><b>${nameApart(chat)}</b><p class="meta ${look}">${text}</p></div>`,
  );
  drawTabs(chat);
  for (const [id, contentOf] of Object.entries(SECTIONS)) drawSection(element(id), contentOf(chat));
}

function drawSection(section: HTMLElement, content: Html | false) {
  section.hidden = !content;
  // Whoever was put out of a group takes the button along that did it.
  if (content)
    passFocusOn(
      '#rightPanel',
      () => render(section, content),
      () => section.querySelector('button'),
    );
}

async function toggleMute(chat: ChatRecord) {
  const muted = !chat.muted;
  await API.setMute(chat.id, muted);
  changeChat(chat.id, { muted });
}
