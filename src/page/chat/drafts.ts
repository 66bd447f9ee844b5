/** Unsent texts by chat. They outlive a reload of the page, which a change of the language asks for. */
const STORED = 'talvero-drafts';

export const drafts = new Map<string, string>();

/** Called once, before a chat opens. `leave` hands over what is in the composer when the page goes. */
export function setUpDrafts(leave: () => void) {
  try {
    for (const [chatId, text] of JSON.parse(sessionStorage.getItem(STORED) ?? '[]')) drafts.set(chatId, text);
  } catch {
    // Storage is switched off: drafts last as long as the page.
  }
  addEventListener('pagehide', () => {
    leave();
    try {
      sessionStorage.setItem(STORED, JSON.stringify([...drafts]));
    } catch {
      // As above.
    }
  });
}
