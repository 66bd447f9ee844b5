import { dayInWords, newestToSumUp, SUMMED_UP } from '../../../shared/assistant.ts';
import { type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { previewText } from '../../chat/preview.ts';
import { senderOf } from '../../people.ts';
import { type ChatRecord, state } from '../../state.ts';
import { t } from '../../ui/texts.ts';

/** What isn't said in words stands in brackets. */
function said(message: StoredMessage): string {
  if (message.kind === 'text') return message.text;
  return traitsOf(message).isSummed ? `[${previewText(message)}]` : '';
}

/**
 * The end of a conversation, as a model reads it: a line for each message with who wrote it. None has more, or what
 * somebody writes could pass for another's words. The first of each day ends with its date, by which "tomorrow" is known.
 */
export function buildTranscript(chat: ChatRecord): string {
  const me = state.me?.name ?? t('me.selfLabel');
  const lines = (chat.messages ?? [])
    .filter(({ deleted }) => !deleted)
    .map(message => ({
      text: said(message),
      by: message.out ? me : (senderOf(message) ?? chat.name),
      day: dayInWords(new Date(placeTs(message))),
    }))
    .filter(({ text }) => text.trim())
    .map(({ by, text, day }) => ({ line: `${by}: ${text.trim()}`.replace(/\s+/g, ' '), day }));
  return newestToSumUp(lines, ({ line }) => line)
    .map(({ line, day }, i, all) => {
      const text = line.slice(0, SUMMED_UP.chars);
      return day === all[i - 1]?.day ? text : `${text} [${day}]`;
    })
    .join('\n');
}
