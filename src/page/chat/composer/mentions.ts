/** Finds the people that a text of a group names with "@". */

import { fold, marksOf, namedFirst, TITLES } from '../../../shared/fold.ts';
import type { GroupMember } from '../../../shared/people.ts';

/** Names have several words, and behind a blank nobody knows yet whether another one follows. */
const UNFINISHED = /@((?:[^@]*[^\s@])?)$/;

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
  const [, typed] = UNFINISHED.exec(text) ?? [];
  if (typed === undefined) return null;
  const query = fold(typed);
  const found = others.filter(member => fold(member.name).includes(query));
  const choices = {
    everyone: others.length > 1 && fold(everyone).includes(query),
    members: namedFirst(found, typed),
  };
  return choices.everyone || choices.members.length ? choices : null;
}

/** The trailing "@" with its words, which give way to the whole name. */
export const unfinishedMention = (text: string): string => UNFINISHED.exec(text)?.[0] ?? '';

/** With the name that stands for nobody else, as the list offers it. */
export type Mentionable = GroupMember & { apart: string };

/** An "@" that isn't one of an address or a link, such as "clip.vn/@lan". */
const CALL = /(?<![\p{Script=Latin}\p{N}]|\.\S{1,99}\/)@/gu;
/** More are pasted, and call nobody. */
const MOST_CALLS = 20;
/** In a folded text. Thai has no blank behind it. Behind who was chosen from the list stands another one. */
const TITLE = new RegExp(`^(?:(?:${fold(TITLES).replaceAll(' ', '|')}) +|(?:คุณ|พี่|น้อง)\\s*)`);

/** A whole name behind an "@" as somebody has typed it, whatever its capitals and marks. */
export function typedTag(text: string, name: string): string | undefined {
  // Who chooses it from the list may have no blank before it.
  if (text.includes(`@${name}`)) return `@${name}`;
  const tags = [...text.matchAll(CALL)].map(({ index }) => text.slice(index, index + 1 + name.length));
  return tags.find(tag => fold(tag) === `@${fold(name)}`);
}

/** "@Minh anh Long đâu?" isn't for Minh Anh, but "@João da Silva" is for João da Silva Costa. */
const GOES_ON_SMALL = /^\p{Lu}.*\s\p{Ll}/u;
/** Behind a name, these belong to a longer one. Thai words follow without a blank. */
const IN_WORD = /^[\p{Script=Latin}\p{N}]/u;
/**
 * Where a part of somebody's name ends that stands there: "thi lan" of Nguyễn Thị Lan; 0 for none. Who writes no marks may
 * mean Hùng and Hưng. Thai has no blanks between words.
 */
function partAt(start: number, text: string, folded: string, name: string): number {
  const [words, plain] = [name.split(/\s+/), fold(name).split(/\s+/)];
  let longest = 0;
  for (let from = 0; from < words.length; from++)
    for (let to = from + 1; to <= words.length; to++) {
      const part = plain.slice(from, to).join(' ');
      if (!folded.startsWith(part, start)) break;
      const end = start + part.length;
      const isWhole = !IN_WORD.test(folded.slice(end));
      const typed = text.slice(start, end);
      const marks = marksOf(typed);
      const written = words.slice(from, to).join(' ');
      const isMeant = !marks || marks === marksOf(written);
      const isOther = GOES_ON_SMALL.test(typed) && !GOES_ON_SMALL.test(written);
      if (isWhole && isMeant && !isOther) longest = Math.max(longest, end);
    }
  return longest;
}

/**
 * Few type a whole name. Who is called by a part of it that nobody else has, and what was typed. Of two who are called alike
 * only the one is meant who was chosen, but both where neither was.
 */
export function calledByPart<T extends { name: string; apart?: string }>(text: string, people: readonly T[]) {
  return [...text.matchAll(CALL)].slice(0, MOST_CALLS).flatMap(({ index }) => {
    const typed = text.slice(index + 1, index + 100);
    const folded = fold(typed);
    const partsAt = (start: number) => people.map(({ name }) => partAt(start, typed, folded, name));
    // "@anh Hùng" isn't for Lan Anh, but "@Anh mai họp" is, and not for Mai.
    const behindTitle = TITLE.exec(folded)?.[0].length ?? 0;
    const [named, titled] = [partsAt(0), partsAt(behindTitle)];
    const isNamed = /^\p{Lu}\S*\s+\p{Ll}/u.test(typed) && named.some(Boolean);
    const parts = isNamed ? named : named.map((end, i) => Math.max(end, titled[i]!));
    const longest = parts.reduce((most, length) => Math.max(most, length), 0);
    const found = longest ? people.filter((_, i) => parts[i] === longest) : [];
    // Whoever has a new computer is there twice.
    const isOne = found.length > 0 && found.every(({ name }) => name === found[0]!.name);
    if (!isOne) return [];
    const chosen = found.filter(({ apart }) => apart && typed.startsWith(apart));
    return [{ tag: text.slice(index, index + 1 + longest), people: chosen.length ? chosen : found }];
  });
}

/** The device ids that a text mentions, `me` being this device; nothing when there are none. */
export function collectMentions(
  text: string,
  members: readonly Mentionable[],
  me: string | undefined,
  everyone: string,
): string[] | undefined {
  const others = members.filter(({ deviceId }) => deviceId !== me);
  const isIn = (name: string, rest = text) =>
    !!name && rest.split(`@${name}`).some((behind, i) => i > 0 && !IN_WORD.test(behind));
  const whole = members.filter(({ name, apart }) => isIn(name) && isIn(apart));
  // "@Minh Anh" isn't for Minh.
  const isAlone = ({ name }: Mentionable) => {
    const longer = whole.filter(other => other.name !== name && other.name.startsWith(name));
    return isIn(
      name,
      longer.reduce((rest, other) => rest.replaceAll(`@${other.name}`, ''), text),
    );
  };
  const called = new Set([
    ...whole.filter(isAlone),
    ...calledByPart(text, others).flatMap(({ people }) => people),
  ]);
  const named = typedTag(text, everyone) ? others : members.filter(member => called.has(member));
  return named.length ? named.map(member => member.deviceId) : undefined;
}

/** Cuts a text so that every second part is a mention. Of two tags that fit the first one counts. */
export function splitMentions(text: string, tags: readonly string[]): string[] {
  const parts: string[] = [];
  let rest = 0;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', Math.max(rest, at + 1))) {
    const tag = tags.find(one => text.startsWith(one, at));
    if (!tag) continue;
    parts.push(text.slice(rest, at), tag);
    rest = at + tag.length;
  }
  return [...parts, text.slice(rest)];
}
