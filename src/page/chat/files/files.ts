/** The buttons of file cards, photos and voice messages. */
import { FILE_REFUSALS } from '../../../shared/bridge/messages.ts';
import { shortName } from '../../../shared/file-name.ts';
import { fileOf } from '../../../shared/messages/kinds.ts';
import { API, activeChat, state } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { messageById } from '../log.ts';
import { areMessagesSeen } from '../reading.ts';
import { showHeaderError } from '../standing.ts';
import { shelf } from './documents.ts';

/** "accept" downloads or tries again, "open" uses the system's program, "folder" shows where the file lies. */
export type FileAction = 'accept' | 'open' | 'folder';

export async function runFileAction(action: FileAction, messageId: string) {
  const chatId = state.activeId;
  const name = shortName(fileOf(messageById(activeChat(), messageId))?.name ?? '', 50);
  // Fetching may take minutes.
  const isAway = () => action === 'accept' && !(chatId === state.activeId && areMessagesSeen());
  try {
    if (action === 'open') await open(messageId);
    else if (action === 'folder') await API.showInFolder(messageId);
    else await API.acceptFile(messageId);
    if (isAway()) appToast(t('fmr.dlDone', { name }));
  } catch (error) {
    const reason = reasonOf(error);
    showHeaderError(reason, chatId);
    if (isAway()) appToast(t('fmr.dlFail', { name, msg: reason }));
    else if (chatId === state.activeId) appToast(reason); // whoever looks at the file overlooks the head
  }
}

/** In the other program it may be changed. */
async function open(messageId: string) {
  if (!(await shelf.useOriginal?.(messageId, 'open'))) await API.openFile(messageId);
}

/** For what lies over the chat, whose header can't be read then. */
export const openOutside = (messageId: string) => open(messageId).catch(error => appToast(reasonOf(error)));

/** A sentence for the user. The transport puts something in front of the code. */
export function reasonOf(error: unknown): string {
  const said = error instanceof Error ? error.message : '';
  const code = FILE_REFUSALS.find(refusal => said.endsWith(`Error: ${refusal}`));
  return t(code ? `file.${code}` : 'app.failed');
}
