/** Finds the people that a text of a group names with "@". */

import { fold, namedFirst } from '../../../shared/fold.ts';
import type { GroupMember } from '../../../shared/people.ts';

const UNFINISHED = /@([^\s@]*)$/;

/** What was typed after a trailing "@", as names are compared; null when the text doesn't end in a mention. */
function mentionQuery(text: string): string | null {
  const [, word] = UNFINISHED.exec(text) ?? [];
  return word === undefined ? null : fold(word);
}

export interface MentionChoices {
  everyone: boolean;
  members: GroupMember[];
}

/** What the list offers for a text; null when it stays hidden. `others` are the members without this device. */
export function mentionChoices(
  text: string,
  others: readonly GroupMember[],
  everyone: string,
): MentionChoices | null {
  const query = mentionQuery(text);
  if (query === null) return null;
  const found = others.filter(member => fold(member.name).includes(query));
  const choices = {
    everyone: others.length > 1 && fold(everyone).includes(query),
    members: namedFirst(found, query),
  };
  return choices.everyone || choices.members.length ? choices : null;
}

/** The trailing "@" word, which gives way to the whole name. */
export const unfinishedMention = (text: string): string => UNFINISHED.exec(text)?.[0] ?? '';

/** With the name that stands for nobody else, as the list offers it. */
export type Mentionable = GroupMember & { apart: string };

/**
 * The device ids that a text mentions, `me` being this device; nothing when there are none. Of two who are called alike
 * only the one is meant who was chosen, but both where neither was.
 */
export function collectMentions(
  text: string,
  members: readonly Mentionable[],
  me: string | undefined,
  everyone: string,
): string[] | undefined {
  const isIn = (name: string) => !!name && text.includes(`@${name}`);
  const chosen = members.filter(({ name, apart }) => apart !== name && isIn(apart));
  const isChosen = (wanted: string) => chosen.some(({ name }) => name === wanted);
  const named = isIn(everyone)
    ? members.filter(member => member.deviceId !== me)
    : members.filter(({ name, apart }) => isIn(isChosen(name) ? apart : name));
  return named.length ? named.map(member => member.deviceId) : undefined;
}

/** Cuts a text so that every second part is a mention. */
export function splitMentions(text: string, tags: readonly string[]): string[] {
  // The longest first: the tag of one member may begin another's.
  const byLength = tags.toSorted((a, b) => b.length - a.length);
  const parts: string[] = [];
  let rest = 0;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', Math.max(rest, at + 1))) {
    const tag = byLength.find(one => text.startsWith(one, at));
    if (!tag) continue;
    parts.push(text.slice(rest, at), tag);
    rest = at + tag.length;
  }
  return [...parts, text.slice(rest)];
}
