import { chartMarks } from '../../shared/office/chart/chart.ts';
import type { ChartData } from '../../shared/office/chart/data.ts';
import type { ChartLook } from '../../shared/office/chart/look.ts';
import type { Mark } from '../../shared/office/chart/marks.ts';
import { shortNum } from '../../shared/office/chart/ticks.ts';
import { inLanguage } from '../../shared/office/number-signs.ts';
import { type Html, html } from '../ui/html.ts';
import { currentLocale } from '../ui/texts.ts';

/** The same in sheets and in texts. */
export function chartPicture(
  chart: ChartData,
  width: number,
  height: number,
  theme: readonly string[],
  zoom: number,
  look?: ChartLook,
): Html {
  const plain = (value: number) => inLanguage(shortNum(value), { locale: currentLocale });
  const marks = chartMarks(chart, width, height, theme, zoom, look, plain).map(drawMark);
  return html`<svg class="xr-chart" style="fill:#595959;font-family:Calibri,'Segoe UI',Arial,sans-serif" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${marks}</svg>`;
}

function drawMark(mark: Mark): Html {
  if (mark.kind === 'text')
    return html`<text x="${mark.x}" y="${mark.y}" font-size="${mark.size}" text-anchor="${mark.anchor}">${mark.text}</text>`;
  const { d, fill = 'none', stroke = 'none', width = 1, opacity = 1 } = mark;
  return html`<path d="${d}" fill="${fill}" stroke="${stroke}" stroke-width="${width}" opacity="${opacity}" stroke-linejoin="round"/>`;
}
