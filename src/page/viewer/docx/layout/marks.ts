import { PLAIN_FIGURES } from '../../../../shared/office/list-numbers.ts';

/** Signs that stand in the text of an adapted document for what the layout library knows nothing of. */
export const MARK = {
  /** Around the number of a drawing. */
  drawing: '\ue000',
  drawingEnd: '\ue001',
  pageBreak: '\ue002',
  /** Where Word itself last began a page. */
  usualBreak: '\ue003',
  /** The number of a list item, in the look of the paragraph's end. */
  listNumber: '\ue005',
  /** The number of a note, at its beginning. */
  noteNumber: '\ue006',
  /** Before a list number that has plain figures for the levels above, too. */
  plainFigures: PLAIN_FIGURES,
  /** Before what is said of a paragraph's frame. */
  frame: '\ue00a',
  /** Before each part of a text with small letters above it: their size, these letters, the text. */
  ruby: '\ue009',
  /** The number of all pages, which is known last. */
  total: '\ue008',
};

/** Signs of fonts such as Wingdings stand further up in the same area. */
export const isMark = (text: string) => text >= '\ue000' && text < '\uf000';
