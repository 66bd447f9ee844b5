/** Who has a group message or an announcement, and who hasn't yet. */
import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';
import { announceSeenSet } from '../../../shared/messages/tallies.ts';
import { avatar, colorOf, nameNow, othersIn } from '../../people.ts';
import { type ChatRecord, findChat } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { type Html, html } from '../../ui/html.ts';
import { openPopup } from '../../ui/menu.ts';
import { t } from '../../ui/texts.ts';
import { messageById, messagesAbout } from '../log.ts';
import './seen.css';

function personRow(deviceId: string, name: string): Html {
  const shown = nameNow(deviceId, name);
  return html`<li class="person">${avatar({ name, color: colorOf(deviceId) })}<span class="ellipsis" title="${shown}">${shown}</span></li>`;
}

/** Hangs on the delivery mark of an own group message. */
export function showSeenList(chat: ChatRecord, messageId: string, tick: HTMLElement) {
  const delivery = messageById(chat, messageId)?.delivery;
  const others = othersIn(chat);
  if (!delivery || !others.length) return;
  const seen = others.filter(member => delivery[member.deviceId]);
  const notYet = others.filter(member => !delivery[member.deviceId]);
  const section = (title: string, members: typeof others) =>
    members.length > 0 &&
    html`<h3 class="section-label">${title}</h3><ul>${members.map(one => personRow(one.deviceId, one.name))}</ul>`;
  openPopup(
    html`
      ${section(t('seen.seenBy', { count: seen.length }), seen)}
      ${section(t('seen.notYet', { count: notYet.length }), notYet)}
    `,
    tick,
    'seen-list',
  )?.element.focus();
}

/** Everyone an announcement went to who hasn't confirmed reading it. */
export function showUnseenDialog(announceId: string) {
  const bulletin = findChat(ANNOUNCE_CHAT_ID);
  const message = bulletin?.messages?.find(
    m => m.kind === 'announce' && m.announce.announceId === announceId,
  );
  const readers = announceSeenSet(messagesAbout(bulletin, announceId), announceId);
  const unseen = Object.keys(message?.delivery ?? {}).filter(deviceId => !readers.has(deviceId));
  const nameOf = (deviceId: string) => findChat(deviceId)?.name ?? `${deviceId.slice(0, 8)}…`;
  openDialog({
    title: t('announce.unseenModalTitle'),
    body: unseen.length
      ? html`<ul>${unseen.map(deviceId => personRow(deviceId, nameOf(deviceId)))}</ul>`
      : html`<p class="dialog-text">${t('announce.unseenEmpty')}</p>`,
    actions: [{ text: t('announce.close'), look: 'solid' }],
  });
}
