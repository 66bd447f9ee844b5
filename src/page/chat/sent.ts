import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { TextKey } from '../../shared/texts.ts';
import { codesOfNamesakes } from '../people.ts';
import { findChat, quietly } from '../state.ts';
import { firstNames } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { addMessage } from './add-message.ts';

/** Shows messages that this device has just made. */
export function pushSentMessages(messages: readonly (StoredMessage | null | undefined)[]) {
  for (const message of messages) if (message) addMessage(message);
}

/** For chats that the user doesn't see. */
export function tellSentTo(chatIds: readonly string[]) {
  const codes = codesOfNamesakes();
  const named = chatIds
    .flatMap(id => findChat(id) ?? [])
    .map(({ id, name, kind }) => {
      const about = kind === 'note' ? t('header.savedNote') : codes.get(id);
      return { name: about ? `${name} (${about})` : name };
    });
  appToast(t('forward.sent', { names: firstNames(named, ', ') }));
}

/**
 * Shows what is being sent, or says that it wasn't. As the answer of a dialog's button, false keeps the dialog open with
 * everything that was typed.
 */
export async function showSent(
  asked: Promise<StoredMessage | null>,
  failure: TextKey = 'composer.createFailed',
): Promise<boolean> {
  const sent = await quietly(asked);
  pushSentMessages([sent]);
  if (!sent) appToast(t(failure));
  return !!sent;
}
