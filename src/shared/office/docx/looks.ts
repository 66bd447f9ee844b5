/** How the letters of an edited text look: those of the document as before, and new ones as their neighbours. */
import { keptAt } from '../../maps.ts';
import { commonEnds, type EditedText, type ReadPara } from './edited-text.ts';
import { flatText, type RunTemplate } from './paragraph.ts';

type Runs = (RunTemplate | undefined)[];
export interface Letters {
  /** The run that each letter looks like. */
  runs: RunTemplate[];
  /** Where each letter stood in its paragraph's flat text; -1 for a new one. */
  places: number[];
}

const isBlank = (letter: string | undefined) => !letter?.trim();
/** These mark single letters, or hide them. What is typed beside them is meant to be read. */
const SPECIAL = /vertAlign\s[^>]*"su[bp]|vanish\s*\/>/;

/** The runs of the letters in a paragraph's flat text. Kept elements have none. */
const runsIn = ({ parts }: ReadPara): Runs =>
  parts.flatMap(part =>
    part.type === 'atom'
      ? [undefined]
      : part.seg!.runs.flatMap(run => Array<RunTemplate>(run.text.length).fill(run)),
  );

export function createLooks() {
  const known = new Map<ReadPara, { runs: Runs; flat: string }>();
  const lettersOf = (para: ReadPara) =>
    keptAt(known, para, () => ({ runs: runsIn(para), flat: flatText(para.parts) }));

  /** Where nothing else tells how a text looks, it looks like the template. */
  return ({ text, stretches }: EditedText, template: RunTemplate): Letters => {
    const runs: Runs = [];
    const places: number[] = [];
    const keep = (from: Runs, start: number, end: number) => {
      for (let at = start; at < end; at++) places[runs.push(from[at]) - 1] = at;
    };
    let before: (typeof stretches)[number] | undefined;
    let end = 0;
    for (const stretch of stretches) {
      end += stretch.length;
      if (stretch.para === null) continue;
      const { runs: old, flat } = lettersOf(stretch.para);
      const typed = text.slice(runs.length, end - stretch.length);
      if (typed) {
        const start = before?.para === stretch.para ? before.at + before.length : stretch.at;
        const [same, sameEnd] = sameWords(flat.slice(start, stretch.at), typed);
        keep(old, start, start + same);
        const replaced = start + same < stretch.at - sameEnd ? old[start + same] : undefined;
        for (let left = typed.length - same - sameEnd; left > 0; left--) places[runs.push(replaced) - 1] = -1;
        keep(old, stretch.at - sameEnd, stretch.at);
      }
      keep(old, stretch.at, stretch.at + stretch.length);
      before = stretch;
    }
    while (runs.length < text.length) places[runs.push(undefined) - 1] = -1;
    const edge = stretches.find(({ para }) => para !== null);
    const usual = (edge && nearest(lettersOf(edge.para!).runs, edge.at - 1, -1)) ?? template;
    for (let at = 0, next = 0; at < text.length; at = next) {
      next = at + 1;
      if (runs[at]) continue;
      while (next < text.length && !runs[next]) next++;
      runs.fill(lookOfAdded(text, runs, at, next) ?? usual, at, next);
    }
    return { runs: runs as RunTemplate[], places };
  };
}

/** `commonEnds`, but where several words have changed, no word is made of old and new letters. */
function sameWords(old: string, text: string): [prefix: number, suffix: number] {
  let [same, sameEnd] = commonEnds(old, text);
  const isSplit = (whole: string, at: number) => !isBlank(whole[at - 1]) && !isBlank(whole[at]);
  if (/\s/.test(old.slice(same, old.length - sameEnd) + text.slice(same, text.length - sameEnd))) {
    while (isSplit(old, same) || isSplit(text, same)) same--;
    while (isSplit(old, old.length - sameEnd) || isSplit(text, text.length - sameEnd)) sameEnd--;
  }
  return [same, sameEnd];
}

function nearest(runs: Runs, from: number, step: 1 | -1): RunTemplate | undefined {
  for (let at = from; at >= 0 && at < runs.length; at += step) {
    const run = runs[at];
    if (run && !SPECIAL.test(run.rPr)) return run;
  }
  return undefined;
}

/** What is added goes on with the word before it, or begins the one behind it. */
function lookOfAdded(text: string, runs: Runs, from: number, to: number): RunTemplate | undefined {
  const [left, right] = [runs[from - 1], runs[to]];
  if (left && left.rPr === right?.rPr) return right;
  const before = nearest(runs, from - 1, -1);
  const after = nearest(runs, to, 1);
  if (!before || !after) return before ?? after;
  if (before.rPr === after.rPr) return after;
  if (!isBlank(text[from - 1]) || isBlank(text[to])) return before;
  if (!isBlank(text[to - 1])) return after;
  // Nobody sees whether the blank before it is bold, so a word of its own is as plain as it can be.
  return before.rPr.length < after.rPr.length ? before : after;
}
