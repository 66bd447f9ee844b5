/** How somebody or a group is, in words, and what is said in passing in place of it. */
import { hasNamesakeOnline, onlineMembersCount } from '../people.ts';
import { type ChatRecord, state, stateChanged } from '../state.ts';
import { fmtSince } from '../ui/format.ts';
import { t } from '../ui/texts.ts';

interface Status {
  text: string;
  look?: 'online' | 'warning';
}

/** What the line under the name says; a changed key comes before everything else. */
export function statusOf(chat: ChatRecord): Status {
  if (chat.keyChanged) return { text: t('header.keyChanged'), look: 'warning' };
  if (Date.now() < (chat.typingUntil ?? 0))
    return { text: [chat.typingName, t('header.typing')].filter(Boolean).join(' '), look: 'online' };
  if (chat.kind === 'note') return { text: t('header.savedNote') };
  const { text, look } = standingOf(chat);
  const online = chat.kind === 'group' && !chat.left && onlineMembersCount(chat);
  if (online) return { text: text + t('header.membersOnline', { count: online }) };
  const about = hasNamesakeOnline(chat)
    ? t('header.onlineElsewhere')
    : (chat.online || chat.lastSeen) && chat.ip;
  return { text: about ? `${text} · ${about}` : text, look };
}

/** How somebody or a group is, without what changes from moment to moment. */
export function standingOf(chat: ChatRecord): Status {
  if (chat.kind === 'note') return { text: t('notes.defaultSub') };
  if (chat.kind === 'announce') return { text: t('announce.headerDesc') };
  if (chat.kind === 'assistant') return { text: t('ai.assistantSub') };
  if (chat.kicked) return { text: t('group.kickedStatus') };
  if (chat.left) return { text: t('header.leftGroup') };
  if (chat.members?.length) return { text: t('header.members', { count: chat.members.length }) };
  if (chat.kind === 'group') return { text: t('header.group') };
  if (chat.online) return { text: t('header.online'), look: 'online' };
  if (chat.lastSeen) return { text: fmtSince(chat.lastSeen, 'header.lastSeen', 'header.seenNow') };
  return { text: t('header.offline') };
}

/** What was said just now about a chat, in place of its status line. */
let passing: (Status & { chatId: string | null }) | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

export const statusNow = (chat: ChatRecord): Status =>
  passing?.chatId === chat.id ? passing : statusOf(chat);

/** Says something under the name of a chat for a while. */
function sayInPassing(status: Status, ms: number, chatId: string | null) {
  const show = (now: typeof passing) => {
    passing = now;
    stateChanged();
  };
  clearTimeout(timer);
  timer = setTimeout(() => show(null), ms);
  show({ ...status, chatId });
}
/** What it is about may have been pressed before another chat was opened. */
export const showHeaderError = (text: string, chatId: string | null) =>
  sayInPassing({ text, look: 'warning' }, 4000, chatId);
export const showHeaderNotice = (text: string) => sayInPassing({ text }, 3000, state.activeId);
