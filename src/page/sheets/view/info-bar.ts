import { shorten } from '../../../shared/cut.ts';
import { html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { whenQuiet } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { LINE_END_SHOWN } from '../../viewer/grid/edit-box.ts';
import { CIRCULAR } from '../formula/values.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { editText } from '../reader/cell-info.ts';
import { cellKey, refOf } from '../reader/references.ts';
import type { CellRef, Validation } from '../types.ts';
import { cellText } from './cell-text.ts';
import { cssFont, measure, pointsToPx } from './fonts.ts';
import type { Frame } from './frame.ts';
import { listOf } from './places.ts';
import { unclearDay } from './readings.ts';
import type { Selection } from './selection.ts';
import { hasNoResult, type Shown, validationAt, wholeCell } from './shown.ts';

const FLASH_MS = 4000;
const MOST_SHOWN = 8000;
const TITLE_FROM = 80;
const MOST_IN_TITLE = 2000;
const MOST_OF_COMMENT = 500;
const MOST_ITEMS = 12;

type Info = { sign: IconName; text: string; title: string };

/** Says what the active cell holds, and what is special about it. */
export class InfoBar {
  private flashed = '';
  private readonly endSoon = whenQuiet(() => this.flash(''), FLASH_MS);
  constructor(
    private readonly frame: Frame,
    private readonly redraw: () => void,
  ) {}

  /** While cells are being chosen, their number stands in place of a name. */
  draw(shown: Shown, { active, range }: Selection, isDragging: boolean, edit: string | null) {
    const { name, value, info, box } = this.frame;
    const cell = wholeCell(shown, active);
    const [rows, columns] = [range.r1 - range.r0 + 1, range.c1 - range.c0 + 1];
    const isLarger = rows > cell.r1 - cell.r0 + 1 || columns > cell.c1 - cell.c0 + 1;
    name.textContent =
      isDragging && isLarger ? t('fm.xr.cells', { r: rows, c: columns }) : refOf(active.r, active.c);
    const text =
      edit ?? shown.typed(active.r, active.c) ?? editText(shown.book, shown.sheet, active.r, active.c);
    this.showValue(text);
    box.ariaLabel = `${refOf(active.r, active.c)} ${value.textContent.slice(0, 200)}`;
    const found = this.infoOf(shown, active.r, active.c);
    render(info, html`${found && html`${icon(found.sign, 14)}<span>${found.text}</span>`}`);
    info.title = found?.title ?? '';
    info.classList.toggle('flashed', !!this.flashed);
  }

  showValue(text: string) {
    const { value } = this.frame;
    value.textContent = shorten(text, MOST_SHOWN).replace(/\r?\n/g, LINE_END_SHOWN);
    value.title = text.length > TITLE_FROM ? text.slice(0, MOST_IN_TITLE) : '';
  }

  clear() {
    const { name, value, info, figures } = this.frame;
    name.textContent = value.textContent = value.title = info.title = '';
    for (const part of [info, figures]) render(part, html``);
  }

  private infoOf(shown: Shown, r: number, c: number): Info | null {
    const { sheet } = shown;
    const key = cellKey(r, c);
    if (this.flashed) return { sign: 'info', text: this.flashed, title: this.flashed };
    const edit = shown.edits.at(r, c);
    const fault = edit?.t === 's' && edit.fault;
    if (fault || hasNoResult(shown, r, c)) {
      const isCircular = shown.changed().get(key) === CIRCULAR;
      const text = t(fault ? `fm.xr.fault.${fault}` : isCircular ? 'fm.xr.circular' : 'fm.xr.noResult');
      return { sign: 'info', text, title: text };
    }
    const link = sheet.links.get(key);
    if (link) {
      const { target, location } = link;
      const text =
        location && !target
          ? t('fm.xr.linkInternal', { x: location })
          : t('fm.xr.linkExternal', { x: target });
      return { sign: 'link', text, title: target || location };
    }
    const validation = validationAt(shown, { r, c });
    if (validation) {
      const text = this.describe(validation, shown);
      return { sign: 'list-todo', text, title: text };
    }
    const comment = sheet.comments.get(key);
    if (comment)
      return {
        sign: 'message-square',
        text: t('fm.xr.comment'),
        title: comment.text.slice(0, MOST_OF_COMMENT),
      };
    const text = longNumber(shown, { r, c }) ?? unclearDay(shown, { r, c });
    return text ? { sign: 'info', text, title: text } : null;
  }

  private describe(validation: Validation, { book, sheet }: Shown): string {
    const { type, f1, showInput, promptTitle, prompt } = validation;
    const items = type === 'list' ? listOf(book, validation, sheet) : null;
    const listed = items
      ? items.slice(0, MOST_ITEMS).join(', ') + (items.length > MOST_ITEMS ? ', …' : '')
      : f1;
    const rule = type === 'list' ? t('fm.xr.dvList', { x: listed }) : t('fm.xr.dvRule');
    const hint = showInput && [promptTitle, prompt].filter(Boolean).join(': ');
    return hint ? `${rule} — ${hint}` : rule;
  }

  /** Says something for a moment. */
  flash(text: string) {
    this.flashed = text;
    this.redraw();
    if (text) this.endSoon();
  }
  /** Ends it, unless something else was said since. */
  endFlash(text: string) {
    if (this.flashed === text) this.flash('');
  }
  stop() {
    this.endSoon.stop();
  }
}

/** A number for which its column is too narrow. A formula doesn't tell it either, and an amount as 2.73E+09 tells little. */
function longNumber(shown: Shown, { r, c }: CellRef): string | null {
  const { book, sheet, looks, plan } = shown;
  const [style, condition] = [looks.style(r, c), looks.condition(r, c)];
  const { text, value } = cellText(shown, { r, c, at: sheet.cells.find(r, c) }, style, condition);
  if (value === null || isDateFmt(style.fmt)) return null;
  const room = plan.box(wholeCell(shown, { r, c })).width - 4 * plan.zoom; // for the edges
  if (measure(cssFont(style.font, pointsToPx(style.font.sz) * plan.zoom), text) <= room) return null;
  return style.fmt === 'General' ? formatNumber(value, '#,##0.##########', book.env) : text;
}
