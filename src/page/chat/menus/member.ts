import { API, type ChatRecord, state } from '../../state.ts';
import { type MenuItem, openMenu, type Place } from '../../ui/menu.ts';
import { t } from '../../ui/texts.ts';
import { changeGroup, removeMember } from '../groups/change.ts';
import { MEMBER_MENU, type MemberEntry, shownEntries } from './rules.ts';

/** What an administrator can do with a member, from the "more" button of the member's row. */
export function openMemberMenu(at: Place, chat: ChatRecord, memberId: string) {
  const items: Record<MemberEntry, MenuItem> = {
    promote: {
      icon: 'shield',
      text: t('member.promote'),
      run: () => changeGroup(API.setGroupAdmin(chat.id, memberId, true)),
    },
    demote: {
      icon: 'shield-minus',
      text: t('member.demote'),
      run: () => changeGroup(API.setGroupAdmin(chat.id, memberId, false)),
    },
    remove: {
      icon: 'user-minus',
      text: t('member.remove'),
      danger: true,
      run: () => removeMember(chat, memberId),
    },
  };
  openMenu(
    shownEntries(MEMBER_MENU, { chat, memberId, me: state.me?.deviceId ?? '' }).map(entry => items[entry]),
    at,
  );
}
