/** Who has a group message or an announcement, and who hasn't yet. */
import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';
import { announceSeenSet } from '../../../shared/messages/tallies.ts';
import type { GroupMember } from '../../../shared/people.ts';
import { avatar, colorOf, nameNow, othersIn } from '../../people.ts';
import { type ChatRecord, drawWithState, findChat } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { type Html, html } from '../../ui/html.ts';
import { openPopup } from '../../ui/menu.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { messageById, messagesAbout } from '../log.ts';
import './seen.css';

function personRow(deviceId: string, name: string): Html {
  const shown = nameNow(deviceId, name);
  return html`<li class="person">${avatar({ name, color: colorOf(deviceId) })}<span class="ellipsis" title="${shown}">${shown}</span></li>`;
}

/** The list that was opened last. */
let opened: { list: HTMLElement; people: () => Html } | undefined;

/** Whoever waits for the last one sees them change sides. */
export function setUpSeenLists() {
  drawWithState(() => opened?.list.isConnected && render(opened.list, opened.people()));
}

/** Hangs on the delivery mark of an own group message. */
export function showSeenList(chat: ChatRecord, messageId: string, tick: HTMLElement) {
  const section = (title: string, members: GroupMember[]) =>
    members.length > 0 &&
    html`<h3 class="section-label">${title}</h3><ul>${members.map(one => personRow(one.deviceId, one.name))}</ul>`;
  const people = () => {
    const delivery = messageById(chat, messageId)?.delivery ?? {};
    const others = othersIn(chat);
    const seen = others.filter(member => delivery[member.deviceId]);
    const notYet = others.filter(member => !delivery[member.deviceId]);
    return html`
      ${section(t('seen.seenBy', { count: seen.length }), seen)}
      ${section(t('seen.notYet', { count: notYet.length }), notYet)}
    `;
  };
  if (!messageById(chat, messageId)?.delivery || !othersIn(chat).length) return;
  const list = openPopup(people(), tick, 'seen-list')?.element;
  list?.focus();
  if (list) opened = { list, people };
}

/** Everyone an announcement went to who hasn't confirmed reading it. */
export function showUnseenDialog(announceId: string) {
  const nameOf = (deviceId: string) => findChat(deviceId)?.name ?? `${deviceId.slice(0, 8)}…`;
  const people = () => {
    const bulletin = findChat(ANNOUNCE_CHAT_ID);
    const message = bulletin?.messages?.find(
      m => m.kind === 'announce' && m.announce.announceId === announceId,
    );
    const readers = announceSeenSet(messagesAbout(bulletin, announceId), announceId);
    const unseen = Object.keys(message?.delivery ?? {}).filter(deviceId => !readers.has(deviceId));
    return unseen.length
      ? html`<ul>${unseen.map(deviceId => personRow(deviceId, nameOf(deviceId)))}</ul>`
      : html`<p class="dialog-text">${t('announce.unseenEmpty')}</p>`;
  };
  const { body } = openDialog({
    title: t('announce.unseenModalTitle'),
    body: people(),
    actions: [{ text: t('announce.close'), look: 'solid' }],
  });
  opened = { list: body, people };
}
