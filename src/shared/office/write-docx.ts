/**
 * Writes new Word documents: text, headings and simple tables. Word takes a file for damaged when the children of an
 * element stand in another order than its schema has them.
 */
import type { DocExtras } from '../bridge/library.ts';
import { runContent } from './docx/paragraph.ts';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  RELATIONSHIPS,
  relationships,
  XML,
} from './package-parts.ts';
import { cleanDocText } from './text.ts';

/** A cell is one text whose line feeds part its paragraphs, or a list of them. */
type Cell = string | string[];
export type Block = { t: 'p'; text?: string; h?: number; tabStop?: number } | { t: 'table'; rows: Cell[][] };

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const W_R = `${W} xmlns:r="${RELATIONSHIPS}"`;

export function paraXml(text: string, styleId?: string, tabStop?: number): string {
  const style = styleId ? `<w:pStyle w:val="${styleId}"/>` : '';
  const tabs = tabStop ? `<w:tabs><w:tab w:val="left" w:pos="${tabStop}"/></w:tabs>` : '';
  const run = runContent(cleanDocText(text), 'w:');
  return `<w:p>${(style || tabs) && `<w:pPr>${style}${tabs}</w:pPr>`}${run && `<w:r>${run}</w:r>`}</w:p>`;
}

/** Twips: all columns of a table share this width. */
const TABLE_WIDTH = 9000;
const BORDERS = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
  .map(side => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="808080"/>`)
  .join('');
const TABLE_PROPERTIES = `<w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${BORDERS}</w:tblBorders></w:tblPr>`;

/** In pieces, since a table may be most of a long document. */
function* tableXml(rows: Cell[][]): Generator<string> {
  const columns = rows.reduce((most, row) => Math.max(most, row.length), 1);
  const width = Math.floor(TABLE_WIDTH / columns);
  const grid = `<w:gridCol w:w="${width}"/>`.repeat(columns);
  const start = `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/></w:tcPr>`;
  yield `<w:tbl>${TABLE_PROPERTIES}<w:tblGrid>${grid}</w:tblGrid>`;
  for (const row of rows) {
    let xml = '<w:tr>';
    for (let column = 0; column < columns; column++) {
      const cell = row[column] ?? '';
      const paragraphs = typeof cell === 'string' ? cell.split('\n') : cell;
      xml += `${start}${paragraphs.map(text => paraXml(text)).join('') || paraXml('')}</w:tc>`;
    }
    yield `${xml}</w:tr>`;
  }
  // Word wants a paragraph after a table, and two tables in a row would become one.
  yield `</w:tbl>${paraXml('')}`;
}

function* documentXml(blocks: Iterable<Block>, namespaces: string, references = ''): Generator<string> {
  yield `${XML}<w:document ${namespaces}><w:body>`;
  let isEmpty = true;
  for (const block of blocks) {
    if (block.t === 'p')
      yield paraXml(block.text ?? '', block.h ? `Heading${Math.min(3, block.h)}` : '', block.tabStop);
    else if (block.t === 'table' && block.rows.length) yield* tableXml(block.rows);
    else continue;
    isEmpty = false;
  }
  if (isEmpty) yield paraXml('');
  yield `<w:sectPr>${references}${PAGE}</w:sectPr></w:body></w:document>`;
}

const STYLE_DEFAULTS =
  '<w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Times New Roman" w:eastAsia="Times New Roman" w:hAnsi="Times New Roman" w:cs="Times New Roman"/><w:sz w:val="26"/><w:szCs w:val="26"/><w:lang w:val="vi-VN"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120" w:line="276" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>';
const heading = (level: number, size: number) =>
  `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/><w:pPr><w:keepNext/><w:spacing w:before="240" w:after="120"/><w:outlineLvl w:val="${level - 1}"/></w:pPr><w:rPr><w:b/><w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr></w:style>`;
const STRUCTURE_STYLES = `${heading(1, 32)}${heading(2, 28)}${heading(3, 26)}<w:style w:type="table" w:styleId="TableGrid"><w:name w:val="Table Grid"/><w:tblPr><w:tblCellMar><w:left w:w="108" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style>`;
const stylesPart = (more = ''): PackagePart => [
  'word/styles.xml',
  `${XML}<w:styles ${W}>${STYLE_DEFAULTS}${more}</w:styles>`,
];

/** Twips: what stands behind a tab begins in the middle of the text. */
export const HALF_WIDTH = 4535;
/** A4, with the margins that Vietnamese offices use. */
const PAGE =
  '<w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1701" w:header="709" w:footer="709" w:gutter="0"/>';

const MAIN_TYPES: [string, string][] = [
  ['word/document.xml', 'wordprocessingml.document.main'],
  ['word/styles.xml', 'wordprocessingml.styles'],
];
const ROOT = relationships('_rels/.rels', [['rId1', 'officeDocument', 'word/document.xml']]);
const DOCUMENT_RELATIONSHIPS = 'word/_rels/document.xml.rels';

/** Plain paragraphs only. With a tab stop, whatever stands behind a tab begins there. */
const minimalDocxParts = (paragraphs: string[], tabStop?: number): PackagePart[] => [
  contentTypes(MAIN_TYPES),
  ROOT,
  relationships(DOCUMENT_RELATIONSHIPS, [['rId1', 'styles', 'styles.xml']]),
  stylesPart(),
  [
    'word/document.xml',
    [
      ...documentXml(
        paragraphs.map(text => ({ t: 'p', text, tabStop: text.includes('\t') ? tabStop : undefined })),
        W,
      ),
    ].join(''),
  ],
];

export const buildMinimalDocx = (paragraphs: string[], tabStop?: number): Promise<Uint8Array> =>
  buildZip(minimalDocxParts(paragraphs, tabStop));

const EDGES = [
  { edge: 'header', element: 'hdr', id: 'rIdH1' },
  { edge: 'footer', element: 'ftr', id: 'rIdF1' },
] as const;

/** Paragraphs, headings and tables, with a header and a footer where they hold text. */
export function buildStructuredDocx(blocks: Iterable<Block>, extras: DocExtras = {}): Promise<Uint8Array> {
  const edges = EDGES.map(edge => ({
    ...edge,
    texts: (extras[edge.edge] ?? []).filter(text => text.trim()),
  })).filter(({ texts }) => texts.length);
  const references = edges.map(({ edge, id }) => `<w:${edge}Reference w:type="default" r:id="${id}"/>`);
  return buildZip([
    contentTypes([
      ...MAIN_TYPES,
      ...edges.map(({ edge }): [string, string] => [`word/${edge}1.xml`, `wordprocessingml.${edge}`]),
    ]),
    ROOT,
    relationships(DOCUMENT_RELATIONSHIPS, [
      ['rId1', 'styles', 'styles.xml'],
      ...edges.map(({ edge, id }): [string, string, string] => [id, edge, `${edge}1.xml`]),
    ]),
    stylesPart(STRUCTURE_STYLES),
    ['word/document.xml', documentXml(blocks, W_R, references.join(''))],
    ...edges.map(
      ({ edge, element, texts }): PackagePart => [
        `word/${edge}1.xml`,
        `${XML}<w:${element} ${W_R}>${texts.map(text => paraXml(text)).join('')}</w:${element}>`,
      ],
    ),
  ]);
}
