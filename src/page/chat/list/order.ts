import { lastActivity } from '../../people.ts';
import { type ChatRecord, isDemo, state } from '../../state.ts';

// Vietnamese names are most, and a list that changes its order with the interface's language confuses.
const byName = new Intl.Collator('vi');

/** Every conversation in the order of the list: pinned first, then the latest activity, of whatever kind. */
export function sortedChats(): ChatRecord[] {
  // The demo's conversations are numbered; they stay where they are while it plays.
  if (isDemo) return state.chats.toSorted((a, b) => (Number(a.id) || 0) - (Number(b.id) || 0));
  const active = new Map(state.chats.map(chat => [chat, lastActivity(chat)]));
  return [...state.chats].sort(
    (a, b) =>
      Number(!!b.pinned) - Number(!!a.pinned) ||
      active.get(b)! - active.get(a)! ||
      Number(b.online) - Number(a.online) ||
      byName.compare(a.name, b.name),
  );
}
