import {
  buildZip,
  contentTypes,
  type PackagePart,
  RELATIONSHIPS,
  relationships,
} from '../../src/shared/office/package-parts.ts';

interface Content {
  /** What stands in the worksheet; rows need their `<sheetData>`. */
  sheet?: string;
  /** What stands in the style sheet. */
  styles?: string;
  /** What stands in the list of shared texts. */
  shared?: string;
  /** What stands in the workbook before its sheets. */
  workbook?: string;
  /** What the worksheet refers to, from its own folder. */
  rels?: Parameters<typeof relationships>[1];
  /** Further parts, or others in place of those that are made here. */
  parts?: PackagePart[];
}

const root = (name: string, content: string) =>
  `<${name} xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}">${content}</${name}>`;

/** A workbook of one sheet, from pieces of its parts. */
export function workbook(content: Content = {}): Promise<Uint8Array> {
  const parts = new Map<string, PackagePart[1]>([
    contentTypes([
      ['xl/workbook.xml', 'spreadsheetml.sheet.main'],
      ['xl/worksheets/sheet1.xml', 'spreadsheetml.worksheet'],
      ['xl/styles.xml', 'spreadsheetml.styles'],
      ['xl/sharedStrings.xml', 'spreadsheetml.sharedStrings'],
    ]),
    relationships('_rels/.rels', [['r1', 'officeDocument', 'xl/workbook.xml']]),
    relationships('xl/_rels/workbook.xml.rels', [
      ['r1', 'worksheet', 'worksheets/sheet1.xml'],
      ['r2', 'styles', 'styles.xml'],
      ['r3', 'sharedStrings', 'sharedStrings.xml'],
    ]),
    [
      'xl/workbook.xml',
      root('workbook', `${content.workbook ?? ''}<sheets><sheet name="Một" sheetId="1" r:id="r1"/></sheets>`),
    ],
    ['xl/worksheets/sheet1.xml', root('worksheet', content.sheet ?? '<sheetData/>')],
    relationships('xl/worksheets/_rels/sheet1.xml.rels', content.rels ?? []),
    ['xl/styles.xml', root('styleSheet', content.styles ?? '')],
    ['xl/sharedStrings.xml', root('sst', content.shared ?? '')],
    ...(content.parts ?? []),
  ]);
  return buildZip([...parts]);
}
