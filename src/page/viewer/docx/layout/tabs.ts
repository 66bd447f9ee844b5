/** Gives tabs their widths, which depend on where the text before them ends. */
import { boxOf } from './breaks.ts';
import { toPx } from './lengths.ts';
import type { DocumentModel } from './model.ts';
import { CLASS } from './nodes.ts';

/** Each tab of a line moves the next one, so they are placed one after the other; few lines have more. */
const MOST_IN_A_ROW = 16;
/** The browser lays the whole paragraph out again for each of these, and a tiny file can hold a hundred thousand tabs. */
const MOST = 2000;
const RIGHT = /^(right|end)$/;
const LEADERS: Record<string, string> = {
  dot: 'dotted',
  middleDot: 'dotted',
  hyphen: 'dashed',
  underscore: 'solid',
  heavy: 'solid',
};

interface Line {
  tabs: HTMLElement[];
  /** From one line break of its paragraph to the next. */
  content: Range;
  stops: { at: number; style: string; leader?: string }[];
  /** Where the text's own column begins. */
  origin: number;
  isRightToLeft: boolean;
  isAligned: boolean;
}

export function layOutTabs(root: HTMLElement, { tabStops, defaultTab }: DocumentModel) {
  const stops = tabStops.map(list =>
    list.map(({ position, style, leader }) => ({ at: toPx(position), style: style ?? 'left', leader })),
  );
  const step = Math.max(8, toPx(defaultTab, 48));
  const lines: Line[] = [];
  /** The browser puts these at equal distances by itself. */
  const others: HTMLElement[] = [];
  const widened: [HTMLElement, margin: number][] = [];
  for (const paragraph of root.querySelectorAll<HTMLElement>(`[class*="${CLASS.tabs}"]`)) {
    const tabs = [...paragraph.querySelectorAll<HTMLElement>('.dx-tab')];
    if (tabs.length > MOST) {
      others.push(...tabs);
      continue;
    }
    const number = [...paragraph.classList].find(name => name.startsWith(CLASS.tabs))!;
    const look = getComputedStyle(paragraph);
    const isRightToLeft = look.direction === 'rtl';
    const indent = Number.parseFloat(look.marginInlineStart);
    const own = stops[Number(number.slice(CLASS.tabs.length))] ?? [];
    // What hangs over the left edge ends at that edge.
    const text = indent + Number.parseFloat(look.paddingInlineStart);
    const hanging = Number.parseFloat(look.textIndent) < 0 ? [{ at: text, style: 'left' }] : [];
    const box = boxOf(paragraph);
    // A stop may lie beyond the other side: that of the page numbers in most tables of contents beyond the indent, that
    // of a footer's end even beyond the text, in the margin of the page. The dots of a form end exactly there.
    const last = own.at(-1);
    const beyond = last ? last.at - indent - box.width : Number.NEGATIVE_INFINITY;
    const room = Number.parseFloat(look.marginInlineEnd);
    const most = last && RIGHT.test(last.style) ? room + marginOf(paragraph, isRightToLeft) : 1;
    if (beyond > -1 && beyond < most) widened.push([paragraph, room - beyond - 1]);
    const common = {
      stops: [...own, ...hanging].sort((a, b) => a.at - b.at),
      origin: isRightToLeft ? box.right + indent : box.left - indent,
      isRightToLeft,
      isAligned: !isRightToLeft && /center|right|end/.test(look.textAlign),
    };
    for (const line of linesOf(paragraph)) {
      lines.push({ ...line, ...common });
      others.push(...line.tabs.slice(MOST_IN_A_ROW));
    }
  }
  for (const [{ style }, margin] of widened) style.marginInlineEnd = `${margin}px`;
  for (let turn = 0; turn < MOST_IN_A_ROW; turn++) {
    const waiting = lines.filter(({ tabs }) => tabs.length > turn);
    if (!waiting.length) break;
    const styles = waiting.map(line => styleOf(line, turn, step));
    for (const [i, { tabs }] of waiting.entries()) tabs[turn]!.setAttribute('style', styles[i]!);
  }
  root.style.tabSize = `${step}px`;
  for (const tab of others) tab.textContent = '\t';
}

/** How much of the page lies beside its text; a cell ends where its text does. */
function marginOf(paragraph: Element, isRightToLeft: boolean): number {
  const page = paragraph.closest('td, section');
  return page?.matches('section')
    ? Number.parseFloat(getComputedStyle(page)[isRightToLeft ? 'paddingLeft' : 'paddingRight'])
    : 0;
}

/** Those with tabs. */
function linesOf(paragraph: HTMLElement): Pick<Line, 'tabs' | 'content'>[] {
  const begin = (after?: Element) => {
    const content = document.createRange();
    content.selectNodeContents(paragraph);
    if (after) content.setStartAfter(after);
    return { tabs: [] as HTMLElement[], content };
  };
  const lines = [begin()];
  for (const element of paragraph.querySelectorAll<HTMLElement>('.dx-tab, br')) {
    const line = lines.at(-1)!;
    if (element.matches('br')) {
      line.content.setEndBefore(element);
      lines.push(begin(element));
    } else line.tabs.push(element);
  }
  return lines.filter(({ tabs }) => tabs.length);
}

function styleOf(
  { tabs, content, stops, origin, isRightToLeft, isAligned }: Line,
  turn: number,
  step: number,
): string {
  const tab = tabs[turn]!;
  const box = boxOf(tab);
  // In a line at the right or in the middle Word counts from where its text begins.
  const begins = isAligned ? content.getBoundingClientRect().left : origin;
  const from = isRightToLeft ? origin - box.right : box.left - begins;
  const stop = stops.find(({ at }) => at > from + 1) ?? {
    at: (Math.floor((from + 1) / step) + 1) * step,
    style: 'left',
    leader: undefined,
  };
  let width = stop.at - from;
  if (/right|end|center|decimal/.test(stop.style)) {
    const range = content.cloneRange();
    range.setStartAfter(tab);
    const next = tabs[turn + 1];
    if (next) range.setEndBefore(next);
    const follows = range.getBoundingClientRect().width;
    width -= stop.style === 'center' ? follows / 2 : follows;
  }
  const underlined = getComputedStyle(tab.parentElement!).textDecorationLine.includes('underline');
  const line = underlined ? 'solid' : LEADERS[stop.leader ?? ''];
  return `display:inline-block;width:${Math.max(2, width).toFixed(1)}px${line ? `;border-bottom:1px ${line}` : ''}`;
}
