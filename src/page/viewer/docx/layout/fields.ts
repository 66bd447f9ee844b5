/** The fields of a text, such as the number of a page. What the library draws of them is recognised by a class. */
import { addClass, CLASS, type DocNode } from './nodes.ts';

/** Fields whose result depends on the page they are on. */
const NUMBERS: [RegExp, string][] = [
  [/^\s*PAGE\b/i, CLASS.page],
  [/^\s*(NUMPAGES|SECTIONPAGES)\b/i, CLASS.pages],
];
/** Those that have a look of their own, too. */
const KNOWN: [RegExp, string][] = [...NUMBERS, [/^\s*FORMTEXT\b/i, CLASS.form]];
const CONTENTS = /^\s*TOC\b/i;

export class Fields {
  /** Those that are open, one within the other; `shown` once their result has begun. */
  private readonly open: { instruction: string; shown: boolean; hasText?: boolean }[] = [];

  /**
   * Marks the next run of the text. Answers the class of a number that should follow it: online editors leave it to the
   * reader to write one down.
   */
  read(run: DocNode): string | undefined {
    const children = run.children ?? [];
    const unwritten = children.map(child => this.follow(child)).find(Boolean);
    if (this.open.some(({ instruction, shown }) => shown && CONTENTS.test(instruction)))
      addClass(run, CLASS.contents);
    if (!children.some(({ type }) => type === 'text')) return unwritten;
    for (const field of this.open) field.hasText = true;
    const field = this.open.at(-1);
    if (field?.shown)
      for (const [instruction, name] of KNOWN) if (instruction.test(field.instruction)) addClass(run, name);
    return unwritten;
  }

  private follow({ type, text = '', charType }: DocNode): string | undefined {
    const field = this.open.at(-1);
    if (type === 'instruction' && field && !field.shown) field.instruction += text;
    if (type !== 'complexField') return undefined;
    if (charType === 'begin') this.open.push({ instruction: '', shown: false });
    if (charType === 'separate' && field) field.shown = true;
    if (charType !== 'end' || !this.open.pop() || field!.hasText) return undefined;
    return NUMBERS.find(([instruction]) => instruction.test(field!.instruction))?.[1];
  }
}
