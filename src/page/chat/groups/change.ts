import type { GroupInfo } from '../../../shared/people.ts';
import { syncGroupFields } from '../../people.ts';
import { type ChatRecord, quietly, stateChanged } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';

/** Shows what a change has made of a group. One that was refused leaves the group as it is, and the user is told. */
export async function changeGroup(chat: ChatRecord, asked: Promise<GroupInfo | null>) {
  const changed = await quietly(asked);
  if (!changed) appToast(t('group.changeFailed'));
  syncGroupFields(chat, changed);
  stateChanged();
}
