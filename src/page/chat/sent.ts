import type { DeliveryState, StoredMessage } from '../../shared/messages/kinds.ts';
import type { TextKey } from '../../shared/texts.ts';
import { codesOfNamesakes, hasColleagues, isEmptyGroup } from '../people.ts';
import { type ChatRecord, findChat, quietly } from '../state.ts';
import { firstNames } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { addMessage } from './add-message.ts';

/** Shows messages that this device has just made. */
export function pushSentMessages(messages: readonly (StoredMessage | null | undefined)[]) {
  for (const message of messages) if (message) addMessage(message);
}

/** Whoever is there has answered by then. */
const ANSWER_MS = 1000;
const LOOK_MS = 50;

/** What was written last: nothing that waits comes before it. */
const isLast = ({ preview }: ChatRecord, ...states: DeliveryState[]) =>
  !!preview?.out && states.includes(preview.state);

/**
 * For chats that the user doesn't see. Files stay here until they are fetched. Whoever has lost the network is taken for
 * online for a while, and only the answer tells.
 */
export async function tellSentTo(chatIds: readonly string[], hasFiles = false) {
  const isUnderWay = () => chatIds.flatMap(id => findChat(id) ?? []).some(chat => isLast(chat, 'sending'));
  for (let ms = 0; ms < ANSWER_MS && isUnderWay(); ms += LOOK_MS)
    await new Promise(resolve => setTimeout(resolve, LOOK_MS));
  const codes = codesOfNamesakes();
  const isFetched = hasFiles && chatIds.some(id => hasColleagues(findChat(id)));
  const toldOf = (chat: ChatRecord) => {
    if (isEmptyGroup(chat)) return 'msg.nobodyElse';
    if (isLast(chat, 'sending', 'queued')) return 'forward.waiting';
    return isFetched ? 'forward.filesSent' : 'forward.sent';
  };
  const tell = (text: TextKey) => {
    const chats = chatIds.flatMap(id => findChat(id) ?? []).filter(chat => toldOf(chat) === text);
    const named = chats.map(({ id, name, kind }) => {
      const about = kind === 'note' ? t('header.savedNote') : codes.get(id);
      return { name: about ? `${name} (${about})` : name };
    });
    return chats.length > 0 && t(text, { names: firstNames(named, ', ') });
  };
  const told = (['forward.filesSent', 'forward.sent', 'forward.waiting', 'msg.nobodyElse'] as const).map(
    tell,
  );
  appToast(told.filter(Boolean).join(' · '));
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
