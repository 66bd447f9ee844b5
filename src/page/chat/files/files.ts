/** The buttons of file cards, photos and voice messages. */
import { FILE_REFUSALS } from '../../../shared/bridge/messages.ts';
import { API, state } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { showHeaderError } from '../standing.ts';
import { shelf } from './documents.ts';

/** "accept" downloads or tries again, "open" uses the system's program, "folder" shows where the file lies. */
export type FileAction = 'accept' | 'open' | 'folder';

export async function runFileAction(action: FileAction, messageId: string) {
  const chatId = state.activeId;
  try {
    if (action === 'accept') await API.acceptFile(messageId);
    else if (action === 'open') await open(messageId);
    else await API.showInFolder(messageId);
  } catch (error) {
    const reason = reasonOf(error);
    showHeaderError(reason, chatId);
    if (chatId === state.activeId) appToast(reason); // whoever looks at the file overlooks the head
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
