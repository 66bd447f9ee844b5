import { API, answerOf, findChat } from '../state.ts';
import type { Place } from '../ui/menu.ts';
import { t } from '../ui/texts.ts';
import { openEmojiGrid } from './emoji.ts';
import { refreshBubble } from './timeline.ts';

const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏', '🎉', '👏'];

export function openReactionPicker(chatId: string, messageId: string, at: Place) {
  const picker = openEmojiGrid(QUICK_REACTIONS, at, t('ctx.react'), emoji => {
    picker?.close();
    void sendReaction(chatId, messageId, emoji, true);
  });
}

/** Sets or withdraws the user's reaction and redraws the message. */
export async function sendReaction(chatId: string, refId: string, emoji: string, on: boolean) {
  const chat = findChat(chatId);
  if (!chat) return;
  const reaction = await answerOf(API.react(chatId, refId, emoji, on));
  // It has no row of its own: it only counts on the message that it refers to.
  if (reaction) chat.messages?.push(reaction);
  refreshBubble(chatId, refId);
}
