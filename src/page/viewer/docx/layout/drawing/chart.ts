import { isDrawable } from '../../../../../shared/office/chart/chart.ts';
import { type AsText, readChart } from '../../../../../shared/office/chart/data.ts';
import { readLook } from '../../../../../shared/office/chart/look.ts';
import { inLanguage } from '../../../../../shared/office/number-signs.ts';
import { parseTheme } from '../../../../../shared/office/theme.ts';
import { find, isSet, parseTree } from '../../../../../shared/office/xml-tree.ts';
import type { Html } from '../../../../ui/html.ts';
import { currentLocale } from '../../../../ui/texts.ts';
import { chartPicture } from '../../../chart-picture.ts';
import type { Box } from './shape.ts';

/** Only the categories of the first series are seen; a hostile file has hundreds of thousands. */
const MOST_TEXTS = 5000;

/** Empty for a kind that can't be drawn. */
export async function drawChart(
  xml: string,
  { width, height }: Box,
  themeXml: string,
): Promise<Html | string> {
  const part = parseTree(xml);
  const theme = parseTheme(parseTree(themeXml)).colors;
  const asText = await numberTexts(xml, isSet(find(part, 'date1904')));
  let texts = 0;
  const chart = readChart(part, theme, (value, format) =>
    texts++ < MOST_TEXTS ? asText(value, format) : String(value),
  );
  if (!isDrawable(chart)) return '';
  return chartPicture(chart, width, height, theme, 1, readLook(part, asText));
}

const HAS_FORMAT = /formatCode(?:="|>)(?!General["<])/;

/** The formats of spreadsheets come with a large library, which many charts do without. */
async function numberTexts(xml: string, date1904: boolean): Promise<AsText> {
  const locale = currentLocale;
  if (!HAS_FORMAT.test(xml)) return value => inLanguage(String(value), { locale });
  const [{ formatNumber }, { chartFmt }] = await Promise.all([
    import('../../../../sheets/numbers/format.ts'),
    import('../../../../sheets/numbers/codes.ts'),
  ]);
  return (value, format) => formatNumber(value, chartFmt(format), { date1904, locale });
}
