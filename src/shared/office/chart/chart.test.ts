import assert from 'node:assert/strict';
import { test } from 'node:test';
import { THEME_DEFAULT } from '../theme.ts';
import { parseTree } from '../xml-tree.ts';
import { chartMarks, isDrawable } from './chart.ts';
import { type ChartData, type ChartSeries, readChart } from './data.ts';
import { readLook } from './look.ts';
import { niceTicks, shortNum } from './ticks.ts';

const series = (
  type: ChartSeries['type'],
  val: (number | null)[],
  more: Partial<ChartSeries> = {},
): ChartSeries => ({ type, val, grouping: '', name: '', cat: [], color: null, pts: [], ...more });
const draw = (...all: ChartSeries[]) => {
  const chart: ChartData = { chartType: all[0]?.type ?? '', title: 'Doanh thu', series: all };
  const marks = chartMarks(chart, 400, 300, THEME_DEFAULT, 1);
  return {
    texts: marks.flatMap(mark => (mark.kind === 'text' ? mark.text : [])),
    paths: marks.flatMap(mark => (mark.kind === 'path' ? mark : [])),
  };
};
/** The heights of the columns in a path. */
const heights = (d: string) => [...d.matchAll(/v([\d.]+)/g)].map(([, height]) => Number(height));

test('axes have round values and short texts', () => {
  for (const [min, max, ...ticks] of [
    [0, 95, 0, 20, 40, 60, 80, 100],
    [-30, 70, -40, -20, 0, 20, 40, 60, 80],
    [0, 0, 0, 0.2, 0.4, 0.6, 0.8, 1],
    [0, 0.00003, 0, 0.000005, 0.00001, 0.000015, 0.00002, 0.000025, 0.00003],
  ])
    assert.deepEqual(niceTicks(min!, max!), ticks);
  assert.deepEqual([12_345, 2_500_000, 950, -7.2e9, 0.1234567].map(shortNum), [
    '12.3K',
    '2.5M',
    '950',
    '-7.2B',
    '0.123457',
  ]);
});

test('lying bars run upwards, unless the file turns them round', () => {
  const points = (kind: string, ...all: unknown[]) =>
    `<${kind}>${all.map((point, i) => `<pt idx="${i}"><v>${point}</v></pt>`).join('')}</${kind}>`;
  const data = `<cat>${points('strCache', 'Một', 'Hai')}</cat><val>${points('numCache', 1, 2)}</val>`;
  for (const orientation of ['minMax', 'maxMin']) {
    const axis = `<catAx><axId val="1"/><scaling><orientation val="${orientation}"/></scaling></catAx>`;
    const bars = `<barChart><barDir val="bar"/><ser>${data}</ser><axId val="1"/><axId val="2"/></barChart>`;
    const part = parseTree(`<chartSpace><chart><plotArea>${bars}${axis}</plotArea></chart></chartSpace>`);
    const marks = chartMarks(readChart(part, THEME_DEFAULT), 400, 300, THEME_DEFAULT, 1);
    const [one, two] = ['Một', 'Hai'].flatMap(name =>
      marks.flatMap(mark => (mark.kind === 'text' && mark.text === name ? mark.y : [])),
    );
    assert.equal(one! > two!, orientation === 'minMax');
    // Each lies beside its label.
    const drawn = marks.flatMap(mark => (mark.kind === 'path' && mark.fill ? mark.d : '')).join('');
    const [first, second] = [...drawn.matchAll(/M[\d.]+ ([\d.]+)h[\d.]+v([\d.]+)/g)].map(
      ([, y, height]) => Number(y) + Number(height) / 2,
    );
    assert.ok(Math.abs(first! - one!) < 5 && Math.abs(second! - two!) < 5);
  }
});

test('columns stand beside each other, on top of each other, or share 100', () => {
  const alone = draw(series('column', [50, null, 100], { pts: [{ idx: 2, color: '#FF0000' }] }));
  assert.deepEqual(alone.texts, ['Doanh thu', '0', '20', '40', '60', '80', '100', '1', '2', '3']);
  const [grid, usual, point, base] = alone.paths;
  assert.equal(grid!.d.split('M').length, 7);
  assert.deepEqual([usual!.fill, point!.fill, base!.stroke], ['#4472C4', '#FF0000', '#BFBFBF']);
  const [half] = heights(usual!.d);
  const [whole] = heights(point!.d);
  assert.ok(Math.abs(whole! - 2 * half!) < 0.2);

  // One that was moved has kept its colour.
  const moved = draw(series('column', [1], { idx: 1 }), series('column', [2], { idx: 0 }));
  assert.deepEqual(
    moved.paths.flatMap(({ fill }) => fill ?? []),
    ['#ED7D31', '#4472C4', '#ED7D31', '#4472C4'],
  );

  const percent = { grouping: 'percentStacked' };
  const shared = draw(series('column', [1, 30], percent), series('column', [3, 10], percent));
  assert.deepEqual(shared.texts.slice(0, 5), ['Doanh thu', 'Series1', 'Series2', '0', '20']);
  const [first, second] = shared.paths
    .filter(({ fill }) => fill)
    .slice(2)
    .map(({ d }) => heights(d));
  assert.ok(Math.abs(first![0]! + second![0]! - (first![1]! + second![1]!)) < 0.2);
  assert.ok(Math.abs(3 * first![0]! - second![0]!) < 0.3);
});

test('a pie shares the circle out from the top', () => {
  const { texts, paths } = draw(series('pie', [1, 1, 2, 0], { cat: ['Một', null, 'Ba'] }));
  assert.deepEqual(texts, ['Doanh thu', 'Một', '', 'Ba']);
  const wedges = paths.filter(({ stroke }) => stroke === '#fff');
  assert.equal(wedges.length, 3);
  assert.match(wedges[0]!.d, /^M200 151L200 32A/);
  assert.match(wedges[1]!.d, /L319 151A/);
  const full = draw(series('doughnut', [0, 5]));
  assert.deepEqual(
    full.paths.slice(2).map(({ fill }) => fill),
    ['#ED7D31', '#fff'],
  );
});

test('lines pass over gaps, and areas end at the base', () => {
  const lines = draw(series('line', [1, null, 3]), series('line', []));
  assert.equal(lines.paths.find(({ fill, stroke }) => !fill && stroke === '#4472C4')!.d.split('L').length, 2);
  const area = draw(series('area', [1, 2, 3])).paths.find(({ opacity }) => opacity)!;
  assert.match(area.d, /z$/);
  const stacked = { grouping: 'stacked' };
  const fills = draw(series('area', [1], stacked), series('area', [1], stacked)).paths.filter(
    ({ opacity }) => opacity,
  );
  assert.deepEqual(
    fills.map(({ fill }) => fill),
    ['#ED7D31', '#4472C4'],
    'the lower area lies in front',
  );
  assert.equal(draw(series('surface', [1, 2])).paths.length, 2);
});

test('charts without values or room draw what there is', () => {
  assert.deepEqual(draw(), { texts: ['Doanh thu'], paths: [] });
  assert.deepEqual(
    chartMarks({ chartType: 'line', title: '', series: [series('line', [1])] }, 20, 20, THEME_DEFAULT, 1),
    [],
  );
  const many = draw(...Array.from({ length: 25 }, (_, i) => series('column', [i], { name: `S${i}` })));
  assert.equal(many.texts.filter(text => text.startsWith('S')).length, 20);
});

test('hundreds of thousands of columns are a few paths', () => {
  const values = Array.from({ length: 5000 }, (_, i) => i % 97);
  const { paths } = draw(...Array.from({ length: 64 }, () => series('column', values)));
  assert.ok(paths.length < 40);
});

test('columns and a line have an axis each, their formats, and the legend where the file has it', () => {
  const values = (name: string, format: string, ...numbers: number[]) =>
    `<c:${name}><c:numCache><c:formatCode>${format}</c:formatCode><c:ptCount val="${numbers.length}"/>${numbers
      .map((number, i) => `<c:pt idx="${i}"><c:v>${number}</c:v></c:pt>`)
      .join('')}</c:numCache></c:${name}>`;
  const group = (kind: string, axes: number[], ...numbers: number[]) =>
    `<c:${kind}><c:ser><c:tx><c:v>${kind}</c:v></c:tx>${values('cat', 'yyyy', 45292, 45658)}${values('val', '0', ...numbers)}
     </c:ser>${axes.map(id => `<c:axId val="${id}"/>`).join('')}</c:${kind}>`;
  const axis = (id: number, format: string, title = '') =>
    `<c:valAx><c:axId val="${id}"/><c:title><c:rich><a:t>${title}</a:t></c:rich></c:title><c:numFmt formatCode="${format}"/></c:valAx>`;
  const part = parseTree(
    `<c:chartSpace><c:chart><c:plotArea>${group('lineChart', [1, 4], 0.2, 0.4)}${group('barChart', [1, 2], 30, 50)}
     ${axis(2, 'kg')}${axis(4, '%', 'lãi')}</c:plotArea><c:legend><c:legendPos val="r"/></c:legend></c:chart></c:chartSpace>`,
  );
  const asText = (value: number, format: string) => `${value} ${format}`;
  const chart = readChart(part, THEME_DEFAULT, asText);
  assert.equal(isDrawable(chart), true);
  const marks = chartMarks(chart, 400, 300, THEME_DEFAULT, 1, readLook(part, asText));
  const texts = marks.flatMap(mark => (mark.kind === 'text' ? mark : []));
  const at = (text: string) => texts.find(mark => mark.text === text)!.x;
  assert.ok(at('0.4 %') < at('45292 yyyy') && at('45292 yyyy') < at('50 kg') && at('50 kg') < at('barChart'));
  assert.ok(at('lãi') < at('0.4 %') + 1);
  const drawn = marks.flatMap(mark => (mark.kind === 'path' && mark.d.includes('h') ? mark.fill : []));
  assert.equal(
    marks.findLastIndex(mark => mark.kind === 'path' && mark.width === 2.25),
    marks.length - 2,
  );
  assert.equal(drawn.length, 3, 'two signs of the legend, and the columns under the line');
  const plain = chartMarks(chart, 400, 300, THEME_DEFAULT, 1);
  assert.ok(plain.some(mark => mark.kind === 'path' && mark.width === 2.25));
});

test('points lie at both of their numbers, and labels in levels are those right at the values', () => {
  const numbers = (name: string, ...values: number[]) =>
    `<c:${name}><c:numCache><c:ptCount val="${values.length}"/>${values.map((value, i) => `<c:pt idx="${i}"><c:v>${value}</c:v></c:pt>`).join('')}</c:numCache></c:${name}>`;
  const read = (kind: string, series: string, more = '') =>
    readChart(
      parseTree(
        `<c:chartSpace><c:chart><c:plotArea><c:${kind}>${more}<c:ser>${series}</c:ser><c:axId val="1"/><c:axId val="2"/></c:${kind}><c:valAx><c:axId val="1"/><c:scaling><c:max val="110"/><c:min val="100"/></c:scaling></c:valAx></c:plotArea></c:chart></c:chartSpace>`,
      ),
      THEME_DEFAULT,
    );
  const places = (chart: ChartData) =>
    chartMarks(chart, 400, 300, THEME_DEFAULT, 1)
      .flatMap(mark => (mark.kind === 'path' && mark.fill ? mark.d.split('z') : []))
      .flatMap(d => {
        const [, x, y, r] = /M([\d.]+) ([\d.]+)a([\d.]+)/.exec(d) ?? [];
        return x ? [{ x: Number(x) + Number(r), y: Number(y), r: Number(r) }] : [];
      });
  const map = read('scatterChart', numbers('xVal', 108, 106, 107) + numbers('yVal', 16, 21, 11));
  const [danang, hanoi, saigon] = places(map);
  assert.ok(danang!.x > saigon!.x && saigon!.x > hanoi!.x && hanoi!.y < danang!.y && danang!.y < saigon!.y);
  assert.ok(!map.series[0]!.isJoined);
  const style = '<c:scatterStyle val="lineMarker"/>';
  assert.ok(read('scatterChart', numbers('yVal', 1, 2), style).series[0]!.isJoined);
  const invisible = '<c:spPr><a:ln><a:noFill/></a:ln></c:spPr>';
  assert.ok(!read('scatterChart', invisible + numbers('yVal', 1, 2), style).series[0]!.isJoined);

  const [small, large] = places(
    read('bubbleChart', numbers('xVal', 102, 107) + numbers('yVal', 1, 2) + numbers('bubbleSize', 1, 4)),
  );
  assert.ok(Math.abs(large!.r - 2 * small!.r) < 0.2);

  const level = (...names: string[]) =>
    `<c:lvl>${names.map((name, i) => `<c:pt idx="${i}"><c:v>${name}</c:v></c:pt>`).join('')}</c:lvl>`;
  const levels = `<c:cat><c:multiLvlStrCache><c:ptCount val="2"/>${level('Quý 1', 'Quý 2')}${level('2008')}</c:multiLvlStrCache></c:cat>`;
  assert.deepEqual(read('barChart', levels + numbers('val', 1, 2)).series[0]!.cat, ['Quý 1', 'Quý 2']);
});
