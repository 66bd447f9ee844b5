/** Unsent texts by chat. They outlive the page, and the window. */
import { recallValue, remember } from '../ui/storage.ts';

const STORED = 'talvero-drafts';

export const drafts = new Map<string, string>();

/** Called once, before a chat opens. `leave` hands over what is in the composer when the page goes. */
export function setUpDrafts(leave: () => void) {
  const stored = recallValue(STORED);
  for (const [chatId, text] of Array.isArray(stored) ? stored : []) drafts.set(chatId, text);
  addEventListener('pagehide', () => {
    leave();
    remember(STORED, JSON.stringify([...drafts].filter(([, text]) => text)));
  });
}
