import { shorten } from '../../../../shared/cut.ts';
import type { Para } from '../../../../shared/office/docx/analysis.ts';
import type { EditedText } from '../../../../shared/office/docx/edited-text.ts';
import type { AtomKind, ReadPart } from '../../../../shared/office/docx/paragraph.ts';
import { type Html, html } from '../../../ui/html.ts';
import { type IconName, icon } from '../../../ui/icons.ts';
import { t } from '../../../ui/texts.ts';
import { displayed } from './span-text.ts';

/** What the editor needs of a paragraph, whatever file it is from. */
export interface EditedPara extends Omit<Para, 'parts'> {
  parts: readonly ReadPart[];
}

/** Of a paragraph that holds nothing but text. */
export const onlyText = (text: string) => ({
  parts: [{ type: 'text' as const, text, link: false }],
  locked: null,
  deletable: true,
  canInsertAfter: true,
  canSplit: true,
});

export interface ParaEntry {
  /** The paragraph's number in the document; null for a new one. */
  src: number | null;
  /** The paragraph that a new one follows and looks like. */
  ref: number;
  para: EditedPara;
  texts: EditedText[];
  /** Its texts as the file holds them; null when it isn't there. */
  saved: readonly string[] | null;
  /** It keeps its place, since it may come back. */
  deleted: boolean;
  row?: HTMLElement;
}

const ATOM_ICON: Record<AtomKind, IconName> = {
  image: 'image',
  field: 'braces',
  link: 'link',
  note: 'superscript',
  comment: 'message-square',
  math: 'sigma',
  symbol: 'sigma',
  control: 'text-cursor-input',
  other: 'braces',
};
const LONGEST_CHIP = 60;

const isHeading = (style: string) => /heading|title|^u?\d$/i.test(style);

/** Whatever is written into such a cell, nobody would see it in the document. */
const isHidden = ({ src, para: { cells, parts } }: ParaEntry) =>
  src !== null && cells.at(-1)?.isCovered && parts.every(part => part.type === 'text' && !part.text);

/** A paragraph as the editor shows it: its texts, and a chip for everything else in it. */
export function rowOf(entry: ParaEntry): Html {
  const { para, texts } = entry;
  const { parts, locked, cells, style } = para;
  if (isHidden(entry)) return html`<div class="fv-dx-p" hidden></div>`;
  const reason =
    locked &&
    t(
      locked === 'field'
        ? 'fm.edit.lockedField'
        : locked === 'sdt'
          ? 'fm.edit.lockedSdt'
          : 'fm.edit.lockedOther',
    );
  const marks = [isHeading(style) && 'fv-dx-h', locked && 'fv-dx-locked'];
  let text = 0;
  return html`
    <div class="fv-dx-p ${marks.filter(Boolean).join(' ')}" role="listitem" ${cells.length > 0 && html`title="${t('fm.edit.tableCell')}"`}><div class="fv-dx-c" dir="auto" tabindex="-1">${parts.map(
      part =>
        part.type === 'atom'
          ? chipOf(part.kind, part.text)
          : spanOf(texts[text]!.text, text++, part.link, !locked),
    )}</div>${reason && html`<span class="fv-dx-lock" title="${reason}" aria-label="${reason}" role="img">${icon('lock', 14)}</span>`}</div>`;
}

const spanOf = (text: string, part: number, link: boolean, editable: boolean) =>
  html`<span class="fv-dx-t ${link && 'fv-dx-link'}" data-part="${part}" ${editable && EDITABLE}>${displayed(text)}</span>`;
const EDITABLE = html`contenteditable="plaintext-only" spellcheck="true" role="textbox" aria-multiline="true"`;

function chipOf(kind: AtomKind, text: string): Html {
  const label = t(`fm.edit.atom.${kind}`);
  const shown = text.replace(/\s+/g, ' ').trim();
  return html`<span class="fv-dx-a" title="${label}">${icon(ATOM_ICON[kind], 14)}${shorten(shown, LONGEST_CHIP) || label}</span>`;
}
