/** A workbook that shows nearly all that a sheet can look like: the payroll of a small company. */
import { keptAt } from '../../shared/maps.ts';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  RELATIONSHIPS,
  relationships,
  XML,
} from '../../shared/office/package-parts.ts';
import { xmlEsc } from '../../shared/office/text.ts';
import { LOGO, STYLES } from './workbook-look.ts';

const HOME_PAGE = 'https://talvero.example/';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';

const PEOPLE = [
  'Nguyễn Thị Phương Thảo',
  'Trần Quốc Đạt',
  'Lê Minh Khôi',
  'Công Tằng Tôn Nữ Quỳnh Trang',
  'Đặng Thuỳ Linh',
  'Phạm Hoàng Gia Bảo',
  'Võ Ngọc Ánh',
];
const DEPARTMENTS = ['Kinh doanh', 'Kế toán', 'Kỹ thuật', 'Nhân sự'];
const HEADERS = ['STT', 'Họ tên', 'Phòng ban', 'Lương', 'Ngày vào', 'Tỉ lệ', 'Chênh lệch', 'Ghi chú'];
const NOTE = 'Ghi chú dài được xuống dòng trong ô (wrap text) để thử chiều cao hàng';
const QUARTERS = [120, 180, 150, 210];

const escaped = (text: string) => xmlEsc(text).replaceAll('"', '&quot;');

export function buildDemo({ rows = 0 } = {}): Promise<Uint8Array> {
  const count = rows || 1000;
  // Texts get their numbers in the order of their first use.
  const texts = new Map<string, number>();
  const cell = (ref: string, value: string | number, style = 0, formula = '') => {
    const look = style ? ` s="${style}"` : '';
    const f = formula && `<f>${escaped(formula)}</f>`;
    if (typeof value === 'number') return `<c r="${ref}"${look}>${f}<v>${value}</v></c>`;
    const index = keptAt(texts, value, () => texts.size);
    return `<c r="${ref}"${look} t="s"><v>${index}</v></c>`;
  };
  const sheets = [
    payroll(count, cell),
    summary(cell),
    `<sheetData><row r="1">${cell('A1', 'Sheet ẩn')}</row></sheetData>`,
  ];
  const names = sheets.map((_, i) => `worksheets/sheet${i + 1}.xml`);
  const shared = [...texts.keys()].map(text => `<si><t xml:space="preserve">${escaped(text)}</t></si>`);
  return buildZip([
    contentTypes(
      [
        ['xl/workbook.xml', 'spreadsheetml.sheet.main'],
        ...names.map(name => [`xl/${name}`, 'spreadsheetml.worksheet'] as [string, string]),
        ['xl/styles.xml', 'spreadsheetml.styles'],
        ['xl/sharedStrings.xml', 'spreadsheetml.sharedStrings'],
        ['xl/drawings/drawing1.xml', 'drawing'],
        ['xl/charts/chart1.xml', 'drawingml.chart'],
        ['xl/comments1.xml', 'spreadsheetml.comments'],
      ],
      [
        ['png', 'image/png'],
        ['vml', 'application/vnd.openxmlformats-officedocument.vmlDrawing'],
      ],
    ),
    relationships('_rels/.rels', [['rId1', 'officeDocument', 'xl/workbook.xml']]),
    ['xl/workbook.xml', WORKBOOK],
    relationships('xl/_rels/workbook.xml.rels', [
      ...names.map((name, i) => [`rId${i + 1}`, 'worksheet', name] as [string, string, string]),
      ['rId4', 'styles', 'styles.xml'],
      ['rId5', 'sharedStrings', 'sharedStrings.xml'],
    ]),
    ...sheets.map(
      (content, i): PackagePart => [
        `xl/${names[i]}`,
        `${XML}<worksheet xmlns="${MAIN}" xmlns:r="${RELATIONSHIPS}">${content}</worksheet>`,
      ],
    ),
    relationships('xl/worksheets/_rels/sheet1.xml.rels', [
      ['rId1', 'drawing', '../drawings/drawing1.xml'],
      ['rId2', 'vmlDrawing', '../drawings/vmlDrawing1.vml'],
      ['rId3', 'hyperlink', HOME_PAGE, 'External'],
      ['rId4', 'comments', '../comments1.xml'],
    ]),
    ['xl/drawings/vmlDrawing1.vml', '<xml xmlns:v="urn:schemas-microsoft-com:vml"></xml>'],
    ['xl/comments1.xml', COMMENTS],
    ['xl/drawings/drawing1.xml', DRAWINGS],
    relationships('xl/drawings/_rels/drawing1.xml.rels', [
      ['rId1', 'image', '../media/image1.png'],
      ['rId2', 'chart', '../charts/chart1.xml'],
    ]),
    ['xl/media/image1.png', Uint8Array.from(atob(LOGO), letter => letter.charCodeAt(0))],
    ['xl/charts/chart1.xml', CHART],
    ['xl/styles.xml', STYLES],
    [
      'xl/sharedStrings.xml',
      `${XML}<sst xmlns="${MAIN}" count="${shared.length}" uniqueCount="${shared.length}">${shared.join('')}</sst>`,
    ],
  ]);
}

type WriteCell = (ref: string, value: string | number, style?: number, formula?: string) => string;

const RICH_TEXT =
  '<c r="A2" t="inlineStr"><is><r><t xml:space="preserve">Chữ </t></r><r><rPr><b/><sz val="11"/><color rgb="FFC00000"/><rFont val="Calibri"/></rPr><t>nhiều</t></r><r><rPr><i/><sz val="11"/><color theme="4"/><rFont val="Calibri"/></rPr><t xml:space="preserve"> định dạng</t></r></is></c>';

function payroll(count: number, cell: WriteCell): string {
  const last = count + 3;
  const title = 'BẢNG LƯƠNG THÁNG 10/2026 — Công ty Mẫu (văn bản dài tràn sang ô bên cạnh)';
  const heads = HEADERS.map((text, i) => cell(`${'ABCDEFGH'[i]}3`, text, 2));
  const rows = [
    `<row r="1" ht="27" customHeight="1">${cell('A1', title, 1)}</row>`,
    `<row r="2">${RICH_TEXT}${cell('E2', 'Xem trang web', 10)}${cell('G2', 'Xoay 45°', 8)}</row>`,
    `<row r="3" ht="30" customHeight="1">${heads.join('')}</row>`,
  ];
  for (let i = 0; i < count; i++) {
    const r = i + 4;
    rows.push(
      `<row r="${r}">`,
      cell(`A${r}`, i + 1, 6),
      cell(`B${r}`, PEOPLE[i % 7]!, 6),
      cell(`C${r}`, DEPARTMENTS[i % 4]!, 6),
      cell(`D${r}`, 8_000_000 + ((i * 7919) % 25) * 750_000, 3),
      cell(`E${r}`, 44_000 + ((i * 37) % 900), 4),
      cell(`F${r}`, ((i * 13) % 100) / 100, 5),
      cell(`G${r}`, (((i * 7) % 21) - 10) * 1234.5, 9, i ? '' : 'D4-D5'),
      i % 9 ? '' : cell(`H${r}`, NOTE, 7),
      '</row>',
    );
  }
  const total = cell(`D${last + 1}`, 0, 12, `SUM(D4:D${last})`);
  rows.push(`<row r="${last + 1}">${cell(`C${last + 1}`, 'Tổng cộng', 11)}${total}</row>`);
  const widths = [
    6.7109375, 22.7109375, 14.7109375, 16.7109375, 12.7109375, 12.7109375, 13.7109375, 30.7109375,
  ];
  const cols = widths.map(
    (width, i) => `<col min="${i + 1}" max="${i + 1}" width="${width}" customWidth="1"/>`,
  );
  return [
    `<sheetPr><tabColor rgb="FF4472C4"/></sheetPr><dimension ref="A1:H${last + 1}"/>`,
    '<sheetViews><sheetView tabSelected="1" workbookViewId="0"><pane xSplit="2" ySplit="3" topLeftCell="C4" activePane="bottomRight" state="frozen"/><selection pane="bottomRight" activeCell="D4" sqref="D4"/></sheetView></sheetViews>',
    `<sheetFormatPr defaultRowHeight="15"/><cols>${cols.join('')}</cols><sheetData>${rows.join('')}</sheetData>`,
    '<mergeCells count="2"><mergeCell ref="A1:H1"/><mergeCell ref="A2:C2"/></mergeCells>',
    conditionalFormats(last),
    `<dataValidations count="1"><dataValidation type="list" allowBlank="1" showInputMessage="1" promptTitle="Phòng ban" prompt="Chọn trong danh sách" sqref="C4:C${last}"><formula1>${escaped(`"${DEPARTMENTS.join()}"`)}</formula1></dataValidation></dataValidations>`,
    '<hyperlinks><hyperlink ref="E2" r:id="rId3" tooltip="Trang chủ Talvero"/></hyperlinks>',
    '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>',
    '<drawing r:id="rId1"/><legacyDrawing r:id="rId2"/>',
  ].join('');
}

const conditionalFormats = (last: number) =>
  [
    [
      'F',
      '<cfRule type="dataBar" priority="3"><dataBar><cfvo type="min"/><cfvo type="max"/><color rgb="FF638EC6"/></dataBar></cfRule>',
    ],
    [
      'D',
      '<cfRule type="colorScale" priority="4"><colorScale><cfvo type="min"/><cfvo type="percentile" val="50"/><cfvo type="max"/><color rgb="FFF8696B"/><color rgb="FFFFEB84"/><color rgb="FF63BE7B"/></colorScale></cfRule>',
    ],
    [
      'G',
      '<cfRule type="cellIs" dxfId="0" priority="1" operator="lessThan"><formula>-5000</formula></cfRule><cfRule type="cellIs" dxfId="1" priority="2" operator="greaterThan"><formula>5000</formula></cfRule>',
    ],
    [
      'A',
      '<cfRule type="iconSet" priority="5"><iconSet iconSet="3Arrows"><cfvo type="percent" val="0"/><cfvo type="percent" val="33"/><cfvo type="percent" val="67"/></iconSet></cfRule>',
    ],
  ]
    .map(
      ([column, rules]) =>
        `<conditionalFormatting sqref="${column}4:${column}${last}">${rules}</conditionalFormatting>`,
    )
    .join('');

function summary(cell: WriteCell): string {
  const rows = QUARTERS.map(
    (millions, i) =>
      `<row r="${i + 5}">${cell(`B${i + 5}`, `Q${i + 1}`, 6)}${cell(`C${i + 5}`, millions * 1_000_000, 3)}</row>`,
  );
  return [
    '<sheetPr><tabColor rgb="FF70AD47"/></sheetPr><sheetViews><sheetView showGridLines="0" zoomScale="120" workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/><sheetData>',
    `<row r="2">${cell('B2', 'Sheet ẩn đường lưới, zoom 120%', 1)}</row>`,
    `<row r="4">${cell('B4', 'Quý', 2)}${cell('C4', 'Doanh thu', 2)}</row>`,
    ...rows,
    '</sheetData>',
  ].join('');
}

const WORKBOOK = `${XML}<workbook xmlns="${MAIN}" xmlns:r="${RELATIONSHIPS}"><workbookPr/><bookViews><workbookView activeTab="0"/></bookViews><sheets><sheet name="Bảng lương" sheetId="1" r:id="rId1"/><sheet name="Tổng hợp" sheetId="2" r:id="rId2"/><sheet name="Ẩn" sheetId="3" state="hidden" r:id="rId3"/></sheets><definedNames><definedName name="PhongBan">'Bảng lương'!$C$4:$C$10</definedName></definedNames></workbook>`;

const COMMENTS = `${XML}<comments xmlns="${MAIN}"><authors><author>Kế toán trưởng</author></authors><commentList><comment ref="D4" authorId="0"><text><r><t>Lương đã gồm phụ cấp.</t></r></text></comment></commentList></comments>`;

const place = (name: string, column: number, offset: number, row: number) =>
  `<xdr:${name}><xdr:col>${column}</xdr:col><xdr:colOff>${offset}</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`;
const DRAWINGS = `${XML}<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${RELATIONSHIPS}"><xdr:oneCellAnchor>${place('from', 9, 95_250, 2)}<xdr:ext cx="457200" cy="457200"/><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="2" name="Logo" descr="Logo mẫu"/><xdr:cNvPicPr/></xdr:nvPicPr><xdr:blipFill><a:blip r:embed="rId1"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill><xdr:spPr><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr></xdr:pic><xdr:clientData/></xdr:oneCellAnchor><xdr:twoCellAnchor>${place('from', 9, 0, 6)}${place('to', 15, 0, 20)}<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="3" name="Biểu đồ 1"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart xmlns:c="${DRAWING}/chart" r:id="rId2"/></a:graphicData></a:graphic></xdr:graphicFrame><xdr:clientData/></xdr:twoCellAnchor></xdr:wsDr>`;

const points = (values: (string | number)[]) =>
  `<c:ptCount val="${values.length}"/>${values.map((value, i) => `<c:pt idx="${i}"><c:v>${value}</c:v></c:pt>`).join('')}`;
const CHART = `${XML}<c:chartSpace xmlns:c="${DRAWING}/chart" xmlns:a="${DRAWING}/main" xmlns:r="${RELATIONSHIPS}"><c:chart><c:title><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:t>Doanh thu theo quý</a:t></a:r></a:p></c:rich></c:tx></c:title><c:plotArea><c:layout/><c:barChart><c:barDir val="col"/><c:grouping val="clustered"/><c:ser><c:idx val="0"/><c:order val="0"/><c:tx><c:strRef><c:f>Sheet2!$C$4</c:f><c:strCache>${points(['Doanh thu'])}</c:strCache></c:strRef></c:tx><c:cat><c:strRef><c:f>Sheet2!$B$5:$B$8</c:f><c:strCache>${points(['Q1', 'Q2', 'Q3', 'Q4'])}</c:strCache></c:strRef></c:cat><c:val><c:numRef><c:f>Sheet2!$C$5:$C$8</c:f><c:numCache>${points(QUARTERS)}</c:numCache></c:numRef></c:val></c:ser></c:barChart></c:plotArea></c:chart></c:chartSpace>`;
