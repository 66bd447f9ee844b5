import { API, answerOf } from '../state.ts';
import type { Place } from '../ui/menu.ts';
import { t } from '../ui/texts.ts';
import { openEmojiGrid } from './composer/emoji.ts';
import { pushSentMessages } from './sent.ts';

const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏', '🎉', '👏'];

export function openReactionPicker(chatId: string, messageId: string, at: Place) {
  const picker = openEmojiGrid(QUICK_REACTIONS, at, t('ctx.react'), emoji => {
    picker?.close();
    void sendReaction(chatId, messageId, emoji, true);
  });
}

/** Sets or withdraws the user's reaction and redraws the message. */
export async function sendReaction(chatId: string, refId: string, emoji: string, on: boolean) {
  pushSentMessages([await answerOf(API.react(chatId, refId, emoji, on))]);
}
