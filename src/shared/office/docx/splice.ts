/** Writes changed paragraphs into the source of a DOCX file's main part. All other characters of it stay. */
import { Splicer } from '../splicer.ts';
import type { DocxAnalysis, DocxPara } from './analysis.ts';
import { type EditedText, newText, retyped, storedText } from './edited-text.ts';
import { createLooks } from './looks.ts';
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
  | { src: number; texts?: Typed[]; deleted?: false }
  | { src: number; deleted: true }
  /** Looks like the paragraph `ref`. */
  | { src: null; ref: number; text: Typed };
/** A plain text counts as one change of what stood there. */
type Typed = string | EditedText;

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
  const lettersOf = createLooks();
  const expected: string[] = [];
  const left = new Map(paragraphs.map(para => [para.container, 0]));
  const stays = (text: string, { container }: DocxPara) => {
    expected.push(text);
    left.set(container, left.get(container)! + 1);
  };
  let anchor: DocxPara | undefined;
  for (const item of items) {
    if (item.src === null) {
      if (!anchor) throw new Error('new paragraph without anchor');
      const ref = paragraphs[item.ref];
      if (ref?.container !== anchor.container) throw new Error('bad ref');
      if (!anchor.canInsertAfter) throw new Error(`cannot insert after ${anchor.idx}`);
      const typed = cleaned(typeof item.text === 'string' ? newText(item.text) : item.text);
      const { start, end, pPr, tplPPr } = anchor;
      const before = changed.get(anchor) ?? source.slice(start, end);
      const content = textXml(lettersOf(typed, ref.tplRun).runs, typed.text, prefix);
      // The last one ends the section, if any does: behind its end, a new one would begin the next page.
      const props = pPr === tplPPr ? ref.tplPPr : pPr;
      changed.set(anchor, `${before.replace(pPr, () => tplPPr)}<${prefix}p>${props}${content}</${prefix}p>`);
      stays(typed.text, anchor);
      continue;
    }
    const para: DocxPara | undefined = paragraphs[anchor ? anchor.idx + 1 : 0];
    if (!para || item.src !== para.idx) throw new Error('order');
    anchor = para;
    if (item.deleted) {
      if (!para.deletable) throw new Error(`cannot delete paragraph ${para.idx}`);
      changed.set(para, '');
      continue;
    }
    const parts = item.texts ? withTexts(para, item.texts) : para.parts;
    if (parts !== para.parts) {
      if (para.locked) throw new Error(`locked paragraph ${para.idx}`);
      changed.set(para, rebuildParagraph(source, para, parts, lettersOf, prefix));
    }
    stays(flatText(parts), para);
  }
  if ((anchor ? anchor.idx + 1 : 0) !== paragraphs.length) throw new Error('missing paragraphs');
  if ([...left.values()].includes(0)) throw new Error('container would be empty');
  const written = [...changed.values()].join('');
  const result = new Splicer(source);
  for (const [{ start, end }, xml] of changed) result.put(start, end, xml);
  return { xml: String(result), written, expected };
}

function cleaned(typed: EditedText): EditedText {
  const text = cleanTyped(typed.text);
  return text === typed.text ? typed : retyped(typed, text);
}

/** A changed part began at `at` in the paragraph's flat text. `placed` tells where its letters stood there. */
type EditedPart = ParaPart & { edited?: EditedText; placed?: EditedText; at?: number };

/** The parts with other texts; the same list when none differs. */
function withTexts(para: DocxPara, texts: readonly Typed[]): EditedPart[] {
  let nth = 0;
  let end = 0;
  let isChanged = false;
  const parts = para.parts.map((part): EditedPart => {
    const at = end;
    end += part.type === 'atom' ? 1 : part.text.length;
    if (part.type === 'atom') return part;
    const typed = texts[nth++] ?? '';
    if ((typeof typed === 'string' ? typed : typed.text) === part.text) return part;
    const stored = storedText(part.text, para, at);
    const edited = cleaned(typeof typed === 'string' ? retyped(stored, typed) : typed);
    if (edited.text === part.text) return part;
    isChanged = true;
    // A text that has come from another paragraph knows only its places there.
    const isPlaced = edited.stretches.some(stretch => stretch.para === para);
    const placed = isPlaced ? edited : retyped(stored, edited.text);
    return { ...part, text: edited.text, edited, placed, at };
  });
  if (nth !== texts.length) throw new Error(`parts mismatch ${para.idx}`);
  return isChanged ? parts : para.parts;
}

/** Text whose characters look like these runs. */
function textXml(runs: readonly RunTemplate[], text: string, prefix: string): string {
  let xml = '';
  for (let at = 0; at < text.length; ) {
    const from = at;
    const { open, rPr } = runs[from]!;
    while (at < text.length && runs[at] === runs[from]) at++;
    xml += `${open}${rPr}${runContent(text.slice(from, at), prefix)}</${prefix}r>`;
  }
  return xml;
}

function rebuildParagraph(
  source: string,
  para: DocxPara,
  parts: readonly EditedPart[],
  lettersOf: ReturnType<typeof createLooks>,
  prefix: string,
): string {
  let xml = '';
  let at = para.start;
  for (const part of parts) {
    if (part.type === 'atom' || !part.edited) continue;
    const { runs } = lettersOf(part.edited, para.tplRun);
    const places = lettersOf(part.placed!, para.tplRun).places.map(place => place - part.at!);
    const segment = rebuildSegment(part.seg, part.text, runs, places, prefix);
    if (para.selfClosing) return `${para.openTag}${segment}</${prefix}p>`;
    xml += source.slice(at, part.seg.start) + segment;
    at = part.seg.end;
  }
  return xml + source.slice(at, para.end);
}

/** Markers move with the text; those inside a replaced stretch go to its end. */
function rebuildSegment(
  segment: TextSegment,
  text: string,
  runs: readonly RunTemplate[],
  places: readonly number[],
  prefix: string,
): string {
  const now = new Map(places.map((place, at) => [place, at]));
  const place = (off: number) => {
    if (!off) return 0;
    const before = now.get(off - 1);
    if (before !== undefined) return before + 1;
    let next = off;
    while (next < segment.text.length && !now.has(next)) next++;
    return now.get(next) ?? text.length;
  };

  let xml = '';
  let at = 0;
  const writeUpTo = (end: number) => {
    if (end <= at) return;
    xml += textXml(runs.slice(at, end), text.slice(at, end), prefix);
    at = end;
  };
  for (const marker of segment.markers) {
    writeUpTo(place(marker.off));
    xml += marker.str;
  }
  writeUpTo(text.length);
  return xml;
}
