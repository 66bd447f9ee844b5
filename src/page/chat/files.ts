/** The buttons of file cards, photos and voice messages. */
import { API, state } from '../state.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { showHeaderError } from './standing.ts';

/** "accept" downloads or tries again, "open" uses the system's program, "folder" shows where the file lies. */
export type FileAction = 'accept' | 'open' | 'folder';

export async function runFileAction(action: FileAction, messageId: string) {
  const chatId = state.activeId;
  try {
    if (action === 'accept') await API.acceptFile(messageId);
    else if (action === 'open') await API.openFile(messageId);
    else await API.showInFolder(messageId);
  } catch (error) {
    showHeaderError(reasonOf(error), chatId);
  }
}

/** For what lies over the chat, whose header can't be read then. */
export const openOutside = (messageId: string) =>
  API.openFile(messageId).catch(error => appToast(reasonOf(error)));

/** What breaks off a transfer comes as a code, or in the words of the system. */
const INTERRUPTED =
  /^(timeout|incomplete|overflow|protocol)$|\bE(CONN|HOST|NET|PIPE|TIMEDOUT)|before secure TLS/;
/** The system's own words name a path, in English; mostly a drive was taken out. */
const UNSAVED = /^E[A-Z]+: /;

/** A sentence for the user. The back end's own stands behind what the transport put in front of it. */
export function reasonOf(error: unknown): string {
  const reason = (error instanceof Error ? error.message : String(error)).replace(/^.*Error: /s, '');
  if (reason.startsWith('ENOSPC')) return t('file.diskFull');
  if (INTERRUPTED.test(reason)) return t('file.interrupted');
  return UNSAVED.test(reason) ? t('file.notSaved') : reason;
}
