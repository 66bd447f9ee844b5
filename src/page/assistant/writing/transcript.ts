import { dayInWords, newestToSumUp, SUMMED_UP, type SummedUpPart } from '../../../shared/assistant.ts';
import { cut } from '../../../shared/cut.ts';
import { type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { previewText } from '../../chat/preview.ts';
import { nameApart, senderOf } from '../../people.ts';
import { type ChatRecord, state } from '../../state.ts';
import { t } from '../../ui/texts.ts';

/** What isn't said in words stands in brackets. */
function said(message: StoredMessage): string {
  if (message.kind === 'text') return message.text;
  return traitsOf(message).isSummed ? `[${previewText(message)}]` : '';
}

interface Transcript {
  text: string;
  /** What it holds of the conversation, if not all. */
  part?: SummedUpPart;
}

/**
 * The end of a conversation, as a model reads it: a line for each message with who wrote it. None has more, or what
 * somebody writes could pass for another's words. The first of each day ends with its date, by which "tomorrow" is known.
 */
export function buildTranscript(chat: ChatRecord): Transcript {
  const me = state.me?.name ?? t('me.selfLabel');
  const lines = (chat.messages ?? [])
    .filter(({ deleted }) => !deleted)
    .map(message => ({
      text: said(message),
      by: message.out ? me : (senderOf(message) ?? nameApart(chat)),
      at: placeTs(message),
    }))
    .filter(({ text }) => text.trim())
    .map(({ by, text, at }) => ({
      line: `${by}: ${text.trim()}`.replace(/\s+/g, ' '),
      at,
      day: dayInWords(new Date(at)),
    }));
  const newest = newestToSumUp(lines, ({ line }) => line);
  const text = newest.map(({ line, day }, i) => {
    const said = cut(line, SUMMED_UP.chars);
    return day === newest[i - 1]?.day ? said : `${said} [${day}]`;
  });
  const [used, total] = [newest.length, lines.length];
  const isAll = used === total && !chat.hasMoreOlder;
  return { text: text.join('\n'), ...(!isAll && used && { part: { used, total, from: newest[0]!.at } }) };
}
