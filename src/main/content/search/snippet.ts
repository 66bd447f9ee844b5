/** What a search shows of a passage. */
import { foldText } from './fold.ts';
import { subjectTokens, withMarksOf } from './question.ts';

const MAX_MARKS = 40;
const SNIPPET_LEN = 240;
/** Words within one have to do with each other. */
const SENTENCE = 150;

/** The part of a passage that says most of what was asked. `hl` tells where such words stand in it. */
export function makeSnippet(
  text: string,
  question: string,
  length = SNIPPET_LEN,
): { snippet: string; hl: [number, number][] } {
  const flat = text.replace(/\s+/g, ' ').trim();
  const tokens = subjectTokens(question);
  const folded = foldText(withMarksOf(question)(flat)).replace(/[-/_.]/g, ' '); // "017/2026" is two words, too
  const place = bestPlace(folded, tokens, Math.min(SENTENCE, length / 2));
  // Somewhat more of what follows the words than of what comes before them.
  let start = Math.max(0, Math.min(place - Math.floor(0.3 * length), flat.length - length));
  if (start > 0) {
    const blank = flat.indexOf(' ', start);
    if (blank >= 0 && blank - start < 20) start = blank + 1;
  }
  let end = Math.min(flat.length, start + length);
  if (end < flat.length) {
    const blank = flat.lastIndexOf(' ', end);
    if (blank > start + length / 2) end = blank;
  }
  const before = start > 0 ? '… ' : '';
  const after = end < flat.length ? ' …' : '';
  return {
    snippet: before + flat.slice(start, end) + after,
    hl: markedIn(folded.slice(start, end), tokens).map(([from, to]) => [
      before.length + from,
      before.length + to,
    ]),
  };
}

/** Where most of the words begin to stand together. One that is everywhere in the text says little. */
function bestPlace(folded: string, tokens: readonly string[], length: number): number {
  // In Vietnamese two of them are mostly one word.
  const pairs = tokens.slice(1).map((token, i) => `${tokens[i]} ${token}`);
  const places = [...tokens, ...pairs].flatMap(token => {
    const found = placesOf(token, folded, token === tokens.at(-1));
    return found.map(at => ({ at, token, weight: 1 / found.length }));
  });
  places.sort((a, b) => a.at - b.at);
  let best = { at: 0, weight: 0 };
  for (const [i, { at }] of places.entries()) {
    const together = new Map<string, number>();
    for (let j = i; places[j] && places[j]!.at < at + length; j++)
      together.set(places[j]!.token, places[j]!.weight);
    const weight = [...together.values()].reduce((sum, each) => sum + each, 0);
    if (weight > best.weight + 1e-9) best = { at, weight };
  }
  return best.at;
}

/** Not within another word or number, though "17" is 017, too. Thai letters may stand beside it: Thai has no blanks. */
const BEGINNING = '(?<![a-z]|[1-9](?=\\d))';
const END = '(?![a-z]|(?<=\\d)\\d)';

/** "Oanh" isn't in "doanh". Only long words go on, as "contracts" does, and the last one while somebody types it. */
function placesOf(token: string, folded: string, isLast: boolean): number[] {
  const find = (end: string) =>
    Array.from(folded.matchAll(new RegExp(BEGINNING + token + end, 'gu')), ({ index }) => index);
  const whole = find(token.length >= 5 ? '' : END);
  return whole.length || !isLast ? whole : find('');
}

/** Where the words stand, in order and never one over another. */
function markedIn(folded: string, tokens: readonly string[]): [number, number][] {
  const found: [number, number][] = [];
  for (const token of tokens)
    for (const at of placesOf(token, folded, token === tokens.at(-1)))
      if (found.push([at, at + token.length]) === MAX_MARKS) return merged(found);
  return merged(found);
}

function merged(marks: [number, number][]): [number, number][] {
  const whole: [number, number][] = [];
  for (const [start, end] of marks.sort(([a], [b]) => a - b)) {
    const last = whole.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else whole.push([start, end]);
  }
  return whole;
}
