/** Hands the paragraphs of a file over to the editor, and those of the editor over to a save. */
import { type EditedText, storedText } from '../../../../shared/office/docx/edited-text.ts';
import type { EditItem } from '../../../../shared/office/docx/splice.ts';
import type { EditedPara, ParaEntry } from './paragraph-row.ts';

export const plain = (texts: readonly EditedText[]): string[] => texts.map(({ text }) => text);

export function loaded(para: EditedPara): ParaEntry {
  const texts: EditedText[] = [];
  let at = 0;
  for (const part of para.parts) {
    if (part.type === 'text') texts.push(storedText(part.text, para, at));
    at += part.type === 'text' ? part.text.length : 1;
  }
  return { src: para.idx, ref: para.idx, para, texts, saved: plain(texts), deleted: false };
}

/** Every paragraph of the document in its order, each new one behind the one it follows. */
export const editItems = (entries: readonly ParaEntry[]): EditItem[] =>
  entries.flatMap(({ src, ref, texts, deleted }): EditItem | [] => {
    if (src === null) return deleted ? [] : { src, ref, text: texts[0]! };
    return deleted ? { src, deleted } : { src, texts: [...texts] };
  });

/** What is left, for files that are written anew: each text with the paragraph that it comes from, or looks like. */
export const remaining = (entries: readonly ParaEntry[]) =>
  entries.filter(entry => !entry.deleted).map(({ ref, texts }) => ({ ref, text: plain(texts).join('') }));

/** Of each part, also what a kept one shows. */
export function partTexts({ para, texts }: ParaEntry): string[] {
  let text = 0;
  return para.parts.map(part => (part.type === 'text' ? texts[text++]!.text : part.text));
}
