import { type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { previewText } from '../../chat/preview.ts';
import { senderOf } from '../../people.ts';
import { type ChatRecord, state } from '../../state.ts';
import { t } from '../../ui/texts.ts';

const MESSAGES = 80;
const LENGTH = 6_000;

/** What isn't said in words stands in brackets. */
function said(message: StoredMessage): string {
  if (message.kind === 'text') return message.text.trim();
  return traitsOf(message).isSummed ? `[${previewText(message)}]` : '';
}

/** The end of a conversation, as a model reads it: a line for each message with who wrote it. */
export function buildTranscript(chat: ChatRecord): string {
  const me = state.me?.name ?? t('me.selfLabel');
  return (chat.messages ?? [])
    .filter(({ deleted }) => !deleted)
    .slice(-MESSAGES)
    .map(message => ({ text: said(message), by: message.out ? me : (senderOf(message) ?? chat.name) }))
    .filter(({ text }) => text)
    .map(({ by, text }) => `${by}: ${text}`)
    .join('\n')
    .slice(-LENGTH);
}
