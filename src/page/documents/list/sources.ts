/** The chats and colleagues that documents have come from or went to, as filters of the list. */
import { nameNow } from '../../people.ts';
import { findChat } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { filesChanged, library } from '../library.ts';
import { listing, listingChanged } from '../listing.ts';
import { chatsOf, isFromGroup } from '../origin.ts';
import { byText } from './arrange.ts';

interface SourceChoice {
  /** The `sourceKey` that it chooses. */
  key: string;
  label: string;
  isGroup: boolean;
  count: number;
}

const MOST = 40;
let choices: SourceChoice[] | null = null;

filesChanged.on(() => {
  choices = null;
  // Nothing would be left of the list, and no button to see why.
  if (!listing.sourceKey || hasSources()) return;
  Object.assign(listing, { source: 'all', sourceKey: '' });
  listingChanged();
});

export const hasSources = (): boolean => sourceChoices().length > 0;

/** Those of most documents first. */
export function sourceChoices(): readonly SourceChoice[] {
  if (choices) return choices;
  const chats = new Map<string, SourceChoice>();
  const senders = new Map<string, SourceChoice>();
  const inGroups = new Set<string>();
  const count = (all: typeof chats, sort: 'c' | 'p', id: string, name: string, isGroup = false) => {
    const known = all.get(id);
    if (known) known.count++;
    else {
      const { kind = isGroup ? 'group' : 'person' } = findChat(id) ?? {};
      const label = nameNow(id, name || '?');
      all.set(id, { key: `${sort}:${id}`, label, isGroup: kind === 'group', count: 1 });
    }
  };
  for (const { source } of library.files.values()) {
    if (!source) continue;
    const { peerId, peerName, direction } = source;
    const isGroup = isFromGroup(source);
    const names = new Map(chatsOf(source).map(({ chatId, chatName }) => [chatId, chatName]));
    for (const [chatId, chatName] of names) count(chats, 'c', chatId, chatName, isGroup);
    if (direction !== 'in') continue;
    count(senders, 'p', peerId, peerName);
    if (isGroup) inGroups.add(peerId);
  }
  for (const [id, sender] of senders) {
    const chat = chats.get(id);
    // What somebody sent only to this user is in their chat.
    if (!inGroups.has(id)) senders.delete(id);
    else if (chat) {
      chat.label = t('fm.src.chatWith', { name: chat.label });
      sender.label = t('fm.src.from', { name: sender.label });
    }
  }
  choices = [...chats.values(), ...senders.values()]
    .sort((a, b) => b.count - a.count || byText(a.label, b.label))
    .slice(0, MOST);
  return choices;
}

/** The chosen source in words. */
export function sourceLabel(): string {
  const { source, sourceKey } = listing;
  if (sourceKey) return sourceChoices().find(({ key }) => key === sourceKey)?.label ?? t('fm.src.title');
  return source === 'all' ? t('fm.src.title') : t(`fm.src.${source}`);
}
