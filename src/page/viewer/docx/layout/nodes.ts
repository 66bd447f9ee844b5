/** The document as the layout library has read it, and what its drawn elements are recognised by. */
import type { PageBorder } from './page-border.ts';

export type Css = Record<string, string | undefined>;
/** A node of the library's document; each kind has some of these. */
export interface DocNode {
  type: string;
  children?: DocNode[];
  cssStyle?: Css;
  className?: string;
  styleName?: string;
  text?: string;
  numbering?: { id?: string; level?: number } | null;
  tabs?: TabStop[];
  sectionProps?: SectionProps;
  pageBreakBefore?: boolean;
  keepNext?: boolean;
  textAlignment?: string;
  outlineLevel?: number;
  /** Of a part of the text: how far apart its section wants the lines, in points; 0 where it doesn't care. */
  pitch?: number;
  isHeader?: boolean;
  /** Of a table. */
  columns?: { width?: string }[];
  cellStyle?: Css;
  charType?: string;
  /** The name of an element around the content of a run. */
  verticalAlign?: string;
  /** Of a run that the library passes over. */
  fieldRun?: boolean;
  /** Of the paragraph's end. */
  runProps?: { fontSize?: string };
}
export interface TabStop {
  /** As a length of CSS. */
  position: string;
  leader?: string;
  style?: string;
}
export interface SectionProps {
  type?: string;
  pageSize?: { width: string; height: string };
  pageMargins?: Partial<Record<'left' | 'right' | 'top' | 'bottom' | 'header' | 'footer' | 'gutter', string>>;
  columns?: { numberOfColumns?: number; space?: string; separator?: boolean };
  headerRefs?: MarginRef[];
  footerRefs?: MarginRef[];
  titlePage?: boolean;
  pageNumber?: { start?: number; format?: string };
  border?: PageBorder;
  pitch?: number;
}
export interface MarginRef {
  id: string;
  type: string;
}

/** What the drawn elements are recognised by; some have a number behind it. */
export const CLASS = {
  section: 'dx-section-',
  tabs: 'dx-tabs-',
  newPage: 'dx-new-page',
  keep: 'dx-keep',
  headRow: 'dx-head-row',
  /** Lines may end anywhere within. */
  partedWords: 'dx-parted-words',
  number: 'dx-number',
  page: 'dx-page',
  pages: 'dx-pages',
  /** To be filled in. */
  form: 'dx-form',
  contents: 'dx-contents',
  /** What refers to a note. */
  note: 'dx-note',
  endnote: 'dx-endnote',
  /** At the beginning of an endnote itself. */
  endnoteText: 'dx-end-text',
};

export function addClass(node: DocNode, name: string) {
  node.className = node.className ? `${node.className} ${name}` : name;
}
/** A node may share the style that it has with others. */
export function addStyle(node: DocNode, css: Css) {
  node.cssStyle = { ...node.cssStyle, ...css };
}
