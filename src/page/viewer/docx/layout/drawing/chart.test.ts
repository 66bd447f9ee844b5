/*
 * Checks that numbers in charts get a comma before decimals and points between thousands when the
 * locale is `vi`. It does so on two ways: `drawChart` with the XML of a document's chart, and
 * `readChart` followed by `chartPicture` as for a sheet. Both use the same small chart XML, and
 * the numbers are picked out of the resulting markup.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readChart } from '../../../../../shared/office/chart/data.ts';
import { THEME_DEFAULT } from '../../../../../shared/office/theme.ts';
import { parseTree } from '../../../../../shared/office/xml-tree.ts';

Object.assign(globalThis, { talvero: { getLocaleData: () => ({ locale: 'vi', dicts: {} }) } });
/**
 * Loaded dynamically because static imports run before the assignment above, which has to be in
 * place first.
 */
const { drawChart } = await import('./chart.ts');
const { chartPicture } = await import('../../../chart-picture.ts');

test("charts write numbers with the signs of the window's language", async () => {
  const chart = (format: string, ...values: number[]) => {
    const numbers = (name: string) =>
      `<${name}><numCache><formatCode>${format}</formatCode>${values.map((value, i) => `<pt idx="${i}"><v>${value}</v></pt>`).join('')}</numCache></${name}>`;
    return `<chartSpace><chart><plotArea><lineChart><ser>${numbers('cat')}${numbers('val')}</ser><axId val="1"/></lineChart>
      <valAx><axId val="1"/><numFmt formatCode="${format}"/></valAx></plotArea></chart></chartSpace>`;
  };
  const textsOf = (picture: { text: string } | string) =>
    [...(typeof picture === 'string' ? picture : picture.text).matchAll(/>([\d.,KM]+)</g)].map(
      ([, text]) => text,
    );
  const inText = async (xml: string) =>
    textsOf(await drawChart(xml, { x: 0, y: 0, width: 400, height: 300 }, '<a/>'));
  // The same numbers serve as categories and values, so 0,5 is expected twice: on the axis and as
  // the category.
  assert.deepEqual(await inText(chart('General', 0.5)), [...['0', '0,1', '0,2', '0,3', '0,4', '0,5', '0,5']]);
  assert.deepEqual(await inText(chart('#,##0.0', 1000)), [
    ...['0,0', '200,0', '400,0', '600,0', '800,0', '1.000,0', '1.000,0'],
  ]);
  // The only value is 2.5 million, so a text of 1,5M has to come from the axis.
  const inSheet = readChart(parseTree(chart('General', 2_500_000)), THEME_DEFAULT);
  assert.ok(textsOf(chartPicture(inSheet, 400, 300, THEME_DEFAULT, 1)).includes('1,5M'));
});
