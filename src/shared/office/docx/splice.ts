/** Writes changed paragraphs into the source of a DOCX file's main part. All other characters of it stay. */
import { Splicer } from '../splicer.ts';
import type { DocxAnalysis, DocxPara } from './analysis.ts';
import {
  cleanTyped,
  flatText,
  type ParaPart,
  type RunTemplate,
  runContent,
  type TextSegment,
} from './paragraph.ts';

/**
 * The edited document in display order: every paragraph of the analysis once, in its order, and new ones after the one
 * they follow. `texts` are those of a paragraph's text parts; without them it is unchanged.
 */
export type EditItem =
  | { src: number; texts?: string[]; deleted?: false }
  | { src: number; deleted: true }
  /** Looks like the paragraph `ref`. */
  | { src: null; ref: number; text: string };

/**
 * Answers the new source, the paragraphs that were written anew, and for each paragraph the flat text that must be found
 * there.
 */
export function applyEdits(
  source: string,
  { readOnly, prefix, paragraphs }: DocxAnalysis,
  items: readonly EditItem[],
): { xml: string; written: string; expected: string[] } {
  if (readOnly) throw new Error(`read-only: ${readOnly}`);
  /** What comes in place of a paragraph, in the order of the source. */
  const changed = new Map<DocxPara, string>();
  const expected: string[] = [];
  const left = new Map(paragraphs.map(para => [para.container, 0]));
  const stays = (text: string, { container }: DocxPara) => {
    expected.push(text);
    left.set(container, left.get(container)! + 1);
  };
  let anchor: DocxPara | undefined;
  /** Of the anchor's text, when an Enter may have moved its end into the paragraphs that follow; it keeps its look there. */
  let moved: { runs: readonly RunTemplate[]; owners: number[] } | null = null;
  for (const [i, item] of items.entries()) {
    if (item.src === null) {
      if (!anchor) throw new Error('new paragraph without anchor');
      const ref = paragraphs[item.ref];
      if (ref?.container !== anchor.container) throw new Error('bad ref');
      if (!anchor.canInsertAfter) throw new Error(`cannot insert after ${anchor.idx}`);
      const text = cleanTyped(item.text);
      const before = changed.get(anchor) ?? source.slice(anchor.start, anchor.end);
      const runs = moved && textXml(moved.runs, moved.owners.splice(0, text.length), text, prefix);
      const content = runs ?? (text && runXml(ref.tplRun, text, prefix));
      changed.set(anchor, `${before}<${prefix}p>${ref.tplPPr}${content}</${prefix}p>`);
      stays(text, anchor);
      continue;
    }
    const para: DocxPara | undefined = paragraphs[anchor ? anchor.idx + 1 : 0];
    if (!para || item.src !== para.idx) throw new Error('order');
    anchor = para;
    moved = null;
    if (item.deleted) {
      if (!para.deletable) throw new Error(`cannot delete paragraph ${para.idx}`);
      changed.set(para, '');
      continue;
    }
    const parts = item.texts ? withTexts(para, item.texts) : para.parts;
    if (parts !== para.parts) {
      if (para.locked) throw new Error(`locked paragraph ${para.idx}`);
      changed.set(para, rebuildParagraph(source, para, parts, prefix));
    }
    stays(flatText(parts), para);
    const [part] = parts;
    if (!para.canSplit || part?.type !== 'text' || items[i + 1]?.src !== null) continue;
    let text = part.text;
    for (let at = i + 1, next = items[at]; next?.src === null; next = items[++at])
      text += cleanTyped(next.text);
    moved = { runs: runsOf(part.seg, para.tplRun), owners: ownersOf(part.seg, text).slice(part.text.length) };
  }
  if ((anchor ? anchor.idx + 1 : 0) !== paragraphs.length) throw new Error('missing paragraphs');
  if ([...left.values()].includes(0)) throw new Error('container would be empty');
  const written = [...changed.values()].join('');
  const result = new Splicer(source);
  for (const [{ start, end }, xml] of changed) result.put(start, end, xml);
  return { xml: String(result), written, expected };
}

/** The parts with other texts; the same list when none differs. */
function withTexts(para: DocxPara, texts: readonly string[]): ParaPart[] {
  let at = 0;
  let isChanged = false;
  const parts = para.parts.map(part => {
    if (part.type === 'atom') return part;
    const typed = texts[at++];
    const text = typed === part.text ? typed : cleanTyped(typed);
    if (text === part.text) return part;
    isChanged = true;
    return { ...part, text };
  });
  if (at !== texts.length) throw new Error(`parts mismatch ${para.idx}`);
  return isChanged ? parts : para.parts;
}

const runXml = ({ open, rPr }: RunTemplate, text: string, prefix: string) =>
  `${open}${rPr}${runContent(text, prefix)}</${prefix}r>`;

/** Text whose characters belong to these runs. */
function textXml(
  runs: readonly RunTemplate[],
  owners: readonly number[],
  text: string,
  prefix: string,
): string {
  let xml = '';
  for (let at = 0; at < text.length; ) {
    const from = at;
    while (at < text.length && owners[at] === owners[from]) at++;
    xml += runXml(runs[owners[from]!]!, text.slice(from, at), prefix);
  }
  return xml;
}

function rebuildParagraph(
  source: string,
  para: DocxPara,
  parts: readonly ParaPart[],
  prefix: string,
): string {
  let xml = '';
  let at = para.start;
  for (const [i, part] of parts.entries()) {
    if (part.type === 'atom' || part === para.parts[i]) continue;
    const segment = rebuildSegment(part.seg, part.text, para.tplRun, prefix);
    if (para.selfClosing) return `${para.openTag}${segment}</${prefix}p>`;
    xml += source.slice(at, part.seg.start) + segment;
    at = part.seg.end;
  }
  return xml + source.slice(at, para.end);
}

const isHigh = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xd800;
const isLow = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xdc00;

/** How many characters at the beginning and at the end are the same in both. No character is cut in two. */
export function commonEnds(old: string, text: string): [prefix: number, suffix: number] {
  const shorter = Math.min(old.length, text.length);
  let prefix = 0;
  while (prefix < shorter && old[prefix] === text[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && old.at(-1 - suffix) === text.at(-1 - suffix)) suffix++;
  if (prefix && isHigh(text, prefix - 1)) prefix--;
  if (suffix && isLow(text, text.length - suffix)) suffix--;
  return [prefix, suffix];
}

const runsOf = ({ runs }: TextSegment, template: RunTemplate): readonly RunTemplate[] =>
  runs.length ? runs : [template];

/** Characters that stay keep their run, and what is new between them looks like the character that stood there. */
function ownersOf({ text: old, runs }: TextSegment, text: string): number[] {
  const oldOwners = runs.flatMap((run, i) => Array<number>(run.text.length).fill(i));
  const [same, sameEnd] = commonEnds(old, text);
  return [
    ...oldOwners.slice(0, same),
    ...Array<number>(text.length - sameEnd - same).fill(oldOwners[same] ?? oldOwners.at(-1) ?? 0),
    ...oldOwners.slice(old.length - sameEnd),
  ];
}

/** Markers move with the text; those inside a replaced stretch go to its end. */
function rebuildSegment(segment: TextSegment, text: string, template: RunTemplate, prefix: string): string {
  const old = segment.text;
  const runs = runsOf(segment, template);
  const owners = ownersOf(segment, text);
  const [same, sameEnd] = commonEnds(old, text);
  const place = (off: number) => {
    if (off <= same) return off;
    return off >= old.length - sameEnd ? off + text.length - old.length : text.length - sameEnd;
  };

  let xml = '';
  let at = 0;
  const writeUpTo = (end: number) => {
    if (end <= at) return;
    xml += textXml(runs, owners.slice(at, end), text.slice(at, end), prefix);
    at = end;
  };
  for (const marker of segment.markers) {
    writeUpTo(place(marker.off));
    xml += marker.str;
  }
  writeUpTo(text.length);
  return xml;
}
