import { type GroupMember, isGroupAdmin } from '../../../shared/people.ts';
import { avatar, codeMark, codesOfNamesakes, colorOf } from '../../people.ts';
import { type ChatRecord, findChat, state } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { MEMBER_MENU, shownEntries } from '../menus/rules.ts';

export function membersSection(chat: ChatRecord): Html | false {
  if (chat.kind !== 'group' || !chat.members?.length) return false;
  const codes = codesOfNamesakes();
  return html`
    <h3 class="section-label">${t('rp.membersSection', { count: chat.members.length })}</h3>
    <ul>${chat.members.map(member => memberRow(chat, member, codes))}</ul>
  `;
}

function memberRow(chat: ChatRecord, { deviceId, name }: GroupMember, codes: Map<string, string>): Html {
  const me = state.me?.deviceId ?? '';
  const isMe = deviceId === me;
  const person = findChat(deviceId);
  const online = isMe || !!person?.online;
  const picture = isMe ? state.me?.avatar : person?.avatar;
  const admin = t('rp.adminTitle');
  const content = html`${avatar({ name, color: colorOf(deviceId), avatar: picture, online })}<span class="member-name"><span class="ellipsis" title="${name}">${name}</span>${codeMark(deviceId, codes)}${
    isMe && html`<span>${t('rp.youSuffix')}</span>`
  }${
    isGroupAdmin(chat, deviceId) &&
    html`<span role="img" title="${admin}" aria-label="${admin}">${icon('shield', 14)}</span>`
  }</span><span class="meta">${t(online ? 'status.online' : 'status.offline')}</span>`;
  const isManaged =
    !isMe && !chat.left && shownEntries(MEMBER_MENU, { chat, memberId: deviceId, me }).length > 0;
  return html`<li class="member" data-key="${deviceId}">${
    person && !isMe
      ? html`<button class="row" data-person="${deviceId}">${content}</button>`
      : html`<div class="row">${content}</div>`
  }${
    isManaged &&
    iconButton('ellipsis', t('chat.moreTitle'), html`data-manage="${deviceId}"`, { look: 'small', size: 18 })
  }</li>`;
}
