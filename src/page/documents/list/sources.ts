/** The chats and colleagues that documents have come from or went to, as filters of the list. */
import { nameNow } from '../../people.ts';
import { t } from '../../ui/texts.ts';
import { chatsOf, isFromGroup } from '../facts.ts';
import { filesChanged, library } from '../library.ts';
import { listing, listingChanged } from '../listing.ts';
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
  const all = new Map<string, SourceChoice>();
  const count = (sort: 'c' | 'p', id: string, name: string, isGroup: boolean) => {
    const key = `${sort}:${id}`;
    const known = all.get(key);
    if (known) known.count++;
    else all.set(key, { key, label: nameNow(id, name || '?'), isGroup, count: 1 });
  };
  for (const { source } of library.files.values()) {
    if (!source) continue;
    const isGroup = isFromGroup(source);
    for (const { chatId, chatName } of chatsOf(source)) count('c', chatId, chatName, isGroup);
    if (isGroup && source.direction === 'in') count('p', source.peerId, source.peerName, false);
  }
  choices = [...all.values()].sort((a, b) => b.count - a.count || byText(a.label, b.label)).slice(0, MOST);
  return choices;
}

/** The chosen source in words. */
export function sourceLabel(): string {
  const { source, sourceKey } = listing;
  if (sourceKey) return sourceChoices().find(({ key }) => key === sourceKey)?.label ?? t('fm.src.title');
  return source === 'all' ? t('fm.src.title') : t(`fm.src.${source}`);
}
