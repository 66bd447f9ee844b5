/*
 * Tests what is read from a sheet's drawings: pictures, groups, shapes and charts. Each test
 * builds a workbook in memory around a piece of drawing XML, opens it and compares the drawings of
 * its first sheet. The items of a test lie in one and the same anchor, so the results differ only
 * by what the items themselves say.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { relationships } from '../../../shared/office/package-parts.ts';
import type { Drawing } from '../types.ts';
import { openBook } from './book.ts';

type Part = [string, string | Uint8Array];

/**
 * The targets are the relationships that ids within the drawing refer to, and the parts are the
 * files to which these lead. Either may be left out to see what happens when something is missing.
 */
async function drawingsOf(
  content: string,
  targets: Parameters<typeof relationships>[1] = [],
  parts: Part[] = [],
) {
  const bytes = await workbook({
    sheet: '<sheetData/><drawing r:id="r1"/>',
    rels: [['r1', 'drawing', '../drawings/d.xml']],
    parts: [
      ['xl/drawings/d.xml', `<xdr:wsDr>${content}</xdr:wsDr>`],
      relationships('xl/drawings/_rels/d.xml.rels', targets),
      ...parts,
    ],
  });
  return (await (await openBook(bytes)).loadSheet(0)).drawings;
}
/**
 * Offsets and sizes are in EMU, 9525 to a pixel. The row has no offset, which is to be read as 0.
 */
const at = (items: string) =>
  `<xdr:oneCellAnchor><xdr:from><xdr:col>2</xdr:col><xdr:colOff>95250</xdr:colOff><xdr:row>4</xdr:row></xdr:from><xdr:ext cx="1905000" cy="952500"/>${items}</xdr:oneCellAnchor>`;
/**
 * The place and size in `a:xfrm` matter only within a group; elsewhere the anchor decides.
 */
const picture = (id: string, about = '') =>
  `<xdr:pic><xdr:nvPicPr><xdr:cNvPr name="P" ${about}/></xdr:nvPicPr><xdr:blipFill><a:blip r:embed="${id}"/></xdr:blipFill><xdr:spPr><a:xfrm><a:off x="100" y="100"/><a:ext cx="50" cy="100"/></a:xfrm></xdr:spPr></xdr:pic>`;

// Of five pictures four are found, as the hidden one is left out. An EMF file, an external address
// and a file of 13 MiB each leave a frame without a source.
test('pictures are held in their addresses, and an empty frame shows where one is missing', async () => {
  const found = await drawingsOf(
    at(
      picture('r1', 'descr="Ảnh"') +
        ['r2', 'r3', 'r4'].map(id => picture(id)).join('') +
        picture('r1', 'hidden="1"'),
    ),
    [
      ['r1', 'image', '../media/a.PNG'],
      ['r2', 'image', '../media/b.emf'],
      ['r3', 'image', 'https://example.test/c.png', 'External'],
      ['r4', 'image', '../media/large.png'],
    ],
    [
      ['xl/media/a.PNG', new Uint8Array([1, 2, 3, 4])],
      ['xl/media/b.emf', 'x'],
      ['xl/media/large.png', new Uint8Array(13 * 1024 * 1024)],
    ],
  );
  // The description goes before the name, which the other three fall back on. The ending in
  // capitals still gives `image/png`, and the bytes 1 to 4 are `AQIDBA==` in base64.
  assert.deepEqual(
    found.map(drawing => drawing.kind === 'pic' && [drawing.name, drawing.src]),
    [
      ['Ảnh', 'data:image/png;base64,AQIDBA=='],
      ['P', null],
      ['P', null],
      ['P', null],
    ],
  );
  // 95250 / 9525 = 10 pixels of offset, and 1905000 and 952500 make 200 by 100.
  assert.deepEqual(found[0]!.anchor, { kind: 'one', from: { c: 2, co: 10, r: 4, ro: 0 }, w: 200, h: 100 });
  // The picture has a transform of its own, but outside a group that must not give it a part of
  // the anchor.
  assert.equal('sub' in found[0]!, false);
});

test('what lies in groups is placed inside the outermost one', async () => {
  const group = (transform: string, members: string) =>
    `<xdr:grpSp><xdr:grpSpPr><a:xfrm>${transform}</a:xfrm></xdr:grpSpPr>${members}</xdr:grpSp>`;
  // Offsets use `x` for both directions and extents use `size` for both; the argument that isn't
  // used is passed as 0.
  const box = (name: string, x: number, size: number) =>
    name === 'off' || name === 'chOff'
      ? `<a:${name} x="${x}" y="${x}"/>`
      : `<a:${name} cx="${size}" cy="${size}"/>`;
  // The members of the outer group live in a space of 200 by 200, which is what their fractions
  // are taken of. Its own offset of 1000 must have no effect.
  const outer = box('off', 1000, 0) + box('ext', 0, 400) + box('chOff', 0, 0) + box('chExt', 0, 200);
  // Moves its members by 50 - 100 = -50 and leaves their size as it is.
  const inner = box('off', 50, 0) + box('ext', 0, 100) + box('chOff', 100, 0) + box('chExt', 0, 100);
  const [nested, direct] = await drawingsOf(
    at(group(outer, group(inner, picture('')) + group(box('off', 0, 0), picture('')))),
  );
  // The picture at 100 is moved to 50, and 50 / 200 = 0.25. Its size of 50 by 100 gives 0.25 and
  // 0.5.
  assert.deepEqual(nested!.sub, { fx: 0.25, fy: 0.25, fw: 0.25, fh: 0.5 });
  // This group has only an offset of 0 and no extents, so nothing is scaled: 100 / 200 = 0.5.
  assert.deepEqual(direct!.sub, { fx: 0.5, fy: 0.5, fw: 0.25, fh: 0.5 });
});

test('shapes have the colours that they name, else those of their style', async () => {
  const shape = (look: string, more = '', kind = 'sp') =>
    `<xdr:${kind}><xdr:spPr>${look}</xdr:spPr>${more}</xdr:${kind}>`;
  // Changes of lightness are in thousandths of a percent, so 75000 multiplies by 0.75.
  const accent = (change: string) =>
    `<a:solidFill><a:schemeClr val="accent1">${change}</a:schemeClr></a:solidFill>`;
  const style =
    '<xdr:style><a:lnRef><a:schemeClr val="tx1"/></a:lnRef><a:fillRef><a:schemeClr val="accent2"/></a:fillRef></xdr:style>';
  const text =
    '<xdr:txBody><a:p><a:r><a:t>Hai </a:t></a:r><a:r><a:t>lần</a:t></a:r></a:p><a:p/></xdr:txBody>';
  const found = await drawingsOf(
    at(
      [
        shape(`<a:prstGeom prst="ellipse"/>${accent('<a:lumMod val="75000"/>')}`, text + style),
        shape(accent('<a:lumMod val="60000"/><a:lumOff val="40000"/>')),
        shape('', style),
        shape('', style, 'cxnSp'),
        shape('<a:noFill/><a:ln><a:noFill/></a:ln>', style),
        shape('<a:ln><a:solidFill><a:srgbClr val="112233"/></a:solidFill></a:ln>'),
        shape('<a:ln w="9525"/>', '', 'cxnSp'),
      ].join(''),
    ),
  );
  const seen = found.map(drawing => drawing.kind === 'shape' && [drawing.fill, drawing.line, drawing.text]);
  // The first shape's own fill wins over that of its style, while the third, which names no
  // colours, takes fill and line from there. Connectors get no fill, and a black line even without
  // a style. An explicit `noFill` keeps the style from stepping in.
  assert.deepEqual(seen, [
    ['#305496', null, 'Hai lần'],
    ['#8EA9DB', null, ''],
    ['#ED7D31', '#000000', ''],
    [null, '#000000', ''],
    [null, null, ''],
    [null, '#112233', ''],
    [null, '#000000', ''],
  ]);
  assert.equal((found[0] as Extract<Drawing, { kind: 'shape' }>).geom, 'ellipse');
});

test('charts are the values stored with them', async () => {
  const frame = (id: string) =>
    `<xdr:graphicFrame><xdr:nvGraphicFramePr><xdr:cNvPr name="C"/></xdr:nvGraphicFramePr><a:graphic><c:chart r:id="${id}"/></a:graphic></xdr:graphicFrame>`;
  // The count is 3 however many points are written, so gaps must come out as null.
  const points = (name: string, ...pairs: [number, string][]) =>
    `<c:${name}><c:ptCount val="3"/>${pairs.map(([i, v]) => `<c:pt idx="${i}"><c:v>${v}</c:v></c:pt>`).join('')}</c:${name}>`;
  // Holds several traps: a value that isn't a number, a point with the index 9999, and an element
  // called `constructor`, which must not pass for a kind of chart just because objects have a
  // property of that name.
  const chart = `<c:chartSpace><c:chart><c:title><c:tx><c:rich><a:t>Doanh </a:t><a:t>thu</a:t></c:rich></c:tx></c:title><c:plotArea>
    <c:barChart><c:barDir val="bar"/><c:grouping val="stacked"/><c:ser><c:tx><c:strRef>${points('strCache', [0, 'Năm'])}</c:strRef></c:tx>
      <c:spPr><a:solidFill><a:srgbClr val="ABCDEF"/></a:solidFill></c:spPr><c:dPt><c:idx val="1"/></c:dPt>
      <c:cat>${points('strCache', [0, 'Q1'], [2, 'Q3'])}</c:cat><c:val>${points('numCache', [0, '5'], [2, 'x'], [9999, '1'])}</c:val></c:ser></c:barChart>
    <c:scatterChart><c:ser><c:tx><c:v>Hai</c:v></c:tx><c:xVal>${points('numCache', [0, '39083']).replace('<c:pt ', '<c:formatCode>m/d/yyyy</c:formatCode><c:pt ')}</c:xVal><c:yVal>${points('numCache', [4, '1.5'])}</c:yVal></c:ser></c:scatterChart>
    <c:constructor/><c:valAx/></c:plotArea></c:chart></c:chartSpace>`;
  const [found, missing] = await drawingsOf(
    at(frame('r1') + frame('r2')),
    [['r1', 'chart', '../charts/c.xml']],
    [['xl/charts/c.xml', chart]],
  );
  // Both frames share one anchor, so that of the first serves to check the second.
  const { anchor, ...data } = found!;
  // Two kinds of chart together make a `combo`. The serial 39083 is shown as a date because of its
  // format code. A point at index 4 lengthens its list beyond the count of 3, but the one at 9999
  // is dropped.
  assert.deepEqual(data, {
    kind: 'chart',
    name: 'C',
    chartType: 'combo',
    title: 'Doanh thu',
    series: [
      {
        type: 'bar',
        grouping: 'stacked',
        name: 'Năm',
        color: '#ABCDEF',
        pts: [{ idx: 1, color: null }],
        cat: ['Q1', null, 'Q3'],
        val: [5, null, null],
      },
      {
        type: 'scatter',
        grouping: '',
        name: 'Hai',
        color: null,
        pts: [],
        cat: ['01/01/2007', null, null],
        val: [null, null, null, null, 1.5],
      },
    ],
  });
  // The second frame has no relationship for its id, yet it stays as a chart without series.
  assert.deepEqual(missing, { anchor, kind: 'chart', name: 'C', chartType: '', title: '', series: [] });
});
