/** Making a group, and inviting more people into one. */
import { codesOfNamesakes, isPerson } from '../../people.ts';
import { setRail } from '../../shell/modes.ts';
import { clearSearch } from '../../shell/sidebar.ts';
import { API, type ChatRecord, quietly } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { missing } from '../dialogs/fields.ts';
import { chatChoice, choices, chosenIn } from '../list/choose.ts';
import { sortedChats } from '../list/order.ts';
import { openChat } from '../open.ts';
import { groupToChat, takeChat } from '../records.ts';
import { changeGroup } from './change.ts';
import './groups.css';

/** Lets the user choose colleagues for a new group, or for the given one. Who is away gets the invitation later. */
export function openGroupModal(group?: ChatRecord) {
  const members = new Set(group?.members?.map(member => member.deviceId));
  const people = sortedChats().filter(chat => isPerson(chat) && !members.has(chat.id));
  const codes = codesOfNamesakes();
  const personRow = (chat: ChatRecord) =>
    chatChoice(
      { ...chat, online: false },
      codes.get(chat.id),
      html`<span class="meta ${chat.online && 'online'}">${t(chat.online ? 'status.online' : 'status.offline')}</span>`,
    );
  const hint = t('group.namePlaceholder');
  const dialog = openDialog({
    title: t(group ? 'group.addMembersTitle' : 'group.modalTitle'),
    body: html`
      ${group && people.length > 0 && html`<p class="dialog-text">${t('group.newcomersRead', { name: group.name })}</p>`}
      ${!group && html`<input class="input" id="groupName" placeholder="${hint}" aria-label="${hint}">`}
      ${
        people.length
          ? choices(t('group.selectMembers'), people.map(personRow))
          : html`<p class="dialog-text">${t(group ? 'group.noOtherCandidates' : 'group.noCandidates')}</p>`
      }
    `,
    actions: [
      { text: t('group.cancel') },
      { text: t(group ? 'group.addMembers' : 'group.create'), look: 'solid', press: take },
    ],
  });

  function take() {
    const field = dialog.body.querySelector<HTMLInputElement>('#groupName');
    const name = field && typed(field).trim();
    if (field && !name) return missing(field);
    const ids = chosenIn(dialog.body);
    if (!ids) return false;
    return name ? create(name, ids) : changeGroup(API.addGroupMembers(group!.id, ids));
  }

  async function create(name: string, ids: string[]) {
    const made = await quietly(API.createGroup(name, ids));
    if (!made) {
      appToast(t('composer.createFailed'));
      return false;
    }
    takeChat({ ...groupToChat(made), messages: [] });
    dialog.close(); // or the composer couldn't take the focus
    if (!(await setRail('chat'))) return true;
    clearSearch();
    await openChat(made.groupId);
    return true;
  }
}
