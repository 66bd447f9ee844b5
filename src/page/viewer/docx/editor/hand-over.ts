/** Hands the paragraphs of the editor over to a save, and goes on with what that has written. */
import { type EditedText, storedText } from '../../../../shared/office/docx/edited-text.ts';
import type { EditItem } from '../../../../shared/office/docx/splice.ts';
import type { EditedPara, ParaEntry } from './paragraph-row.ts';

export function loaded(para: EditedPara): ParaEntry {
  const texts: EditedText[] = [];
  let at = 0;
  for (const part of para.parts) {
    if (part.type === 'text') texts.push(storedText(part.text, para, at));
    at += part.type === 'text' ? part.text.length : 1;
  }
  return { src: para.idx, ref: para.idx, para, texts, orig: texts.map(({ text }) => text), deleted: false };
}

/** Every paragraph of the document in its order, each new one behind the one it follows. */
export const editItems = (entries: readonly ParaEntry[]): EditItem[] =>
  entries.map(({ src, ref, texts, deleted }) => {
    if (src === null) return { src, ref, text: texts[0]! };
    return deleted ? { src, deleted } : { src, texts: [...texts] };
  });

/** What is left, for files that are written anew: each text with the paragraph that it comes from, or looks like. */
export const remaining = (entries: readonly ParaEntry[]) =>
  entries
    .filter(entry => !entry.deleted)
    .map(({ ref, texts }) => ({ ref, text: texts.map(({ text }) => text).join('') }));

/** Edits of the entry begin with the paragraph as it was written. Answers whether its row shows that one already. */
export function renew(entry: ParaEntry, saved: EditedPara): boolean {
  const { para, texts } = entry;
  Object.assign(entry, loaded(saved));
  return (
    para.parts.length === saved.parts.length &&
    para.parts.every((part, at) => part.type === saved.parts[at]!.type) &&
    entry.texts.every(({ text }, at) => text === texts[at]!.text)
  );
}

/** Whether a file holds what stands in the editor, since users type on while it's written. */
export function createWrites() {
  /** How many there were, and how many when the last write began. */
  let changes = 0;
  let written = 0;
  let isBetween = false;
  return {
    changed: () => void changes++,
    begin() {
      written = changes;
    },
    /** False when somebody has typed meanwhile. */
    end(): boolean {
      isBetween = changes !== written;
      return !isBetween;
    },
    /** The file holds neither what stands in the editor nor what the edits began with. */
    isBetween: () => isBetween,
  };
}
