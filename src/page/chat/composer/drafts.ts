/** Unsent texts by chat. They outlive the page, and the window. */
import { keepWritten, recallValue } from '../../ui/storage.ts';

const STORED = 'talvero-drafts';

export const drafts = new Map<string, string>();

/** Called once, before a chat opens. `takeWritten` puts here what is in the composer. */
export function setUpDrafts(takeWritten: () => void) {
  const stored = recallValue(STORED);
  for (const [chatId, text] of Array.isArray(stored) ? stored : []) drafts.set(chatId, text);
  keepWritten(STORED, () => {
    takeWritten();
    return [...drafts].filter(([, text]) => text);
  });
}
