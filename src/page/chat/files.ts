/** The buttons of file cards, photos and voice messages. */
import { API } from '../state.ts';
import { showHeaderError } from './header.ts';

/** "accept" downloads or tries again, "open" uses the system's program, "folder" shows where the file lies. */
export type FileAction = 'accept' | 'open' | 'folder';

export async function runFileAction(action: FileAction, messageId: string) {
  try {
    if (action === 'accept') await API.acceptFile(messageId);
    else if (action === 'open') await API.openFile(messageId);
    else await API.showInFolder(messageId);
  } catch (error) {
    // The back end's own sentence for the user stands behind what the transport put in front of it.
    const message = error instanceof Error ? error.message : String(error);
    showHeaderError(message.replace(/^.*Error: /s, ''));
  }
}
