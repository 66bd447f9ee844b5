import './doc-text.css';
import {
  type DocBlock,
  type DocItem,
  type DocSections,
  type DocText,
  MAX_EXTRA_LENGTH,
  MAX_EXTRA_LINES,
  MAX_PARAS,
} from '../../../shared/bridge/library.ts';
import { keptAt } from '../../../shared/maps.ts';
import type { Table, TableCell, TableRow } from '../../../shared/office/docx/analysis.ts';
import { firstWhere } from '../../../shared/sorted.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { fromTop } from '../../ui/zoom.ts';
import type { FormatCtx, FormatHandle, ViewerApi } from '../contract.ts';
import { showWithNote } from '../note-line.ts';
import { scrollBack, scrolled } from '../scroll-back.ts';
import { createParaEditor, type ParaEditor } from './editor/editor.ts';
import { onlyText } from './editor/paragraph-row.ts';
import { addRows } from './rows.ts';

/** A paragraph of the editor: one of the body, which may be a heading, or one of a table's cell. */
interface TextItem {
  text: string;
  h?: 1 | 2 | 3;
  cell?: [table: number, row: number, column: number];
}

function itemsOf(blocks: readonly DocBlock[]): TextItem[] {
  let table = 0;
  const items = blocks.flatMap((block): TextItem[] => {
    if (block.t === 'p') return [block.h ? { text: block.text, h: block.h } : { text: block.text }];
    const number = table++;
    return block.rows.flatMap((cells, row) =>
      cells.flatMap((cell, column) => cell.split('\n').map(text => ({ text, cell: [number, row, column] }))),
    );
  });
  return items.length ? items : [{ text: '' }];
}

function blocksOf(items: readonly TextItem[]): DocBlock[] {
  const blocks: DocBlock[] = [];
  let open: { number: number; rows: string[][] } | undefined;
  for (const { text, h, cell } of items) {
    if (!cell) {
      open = undefined;
      blocks.push({ t: 'p', text, h });
      continue;
    }
    const [number, row, column] = cell;
    if (open?.number !== number) {
      open = { number, rows: [] };
      blocks.push({ t: 'table', rows: open.rows });
    }
    open.rows[row] ??= [];
    const cells = open.rows[row];
    cells[column] = cells[column] === undefined ? text : `${cells[column]}\n${text}`;
  }
  return blocks;
}

function parasOf(items: readonly TextItem[]) {
  const tables = new Map<number, Table>();
  const rows = new Map<string, TableRow>();
  const cells = new Map<string, TableCell[]>();
  const cellsAt = ([number, nth, column]: [number, number, number]) =>
    keptAt(cells, `${number}:${nth}:${column}`, () => {
      const table = keptAt(tables, number, () => ({ columns: [], cells: 0, isRightToLeft: false }));
      table.cells = Math.max(table.cells, column + 1);
      const row = keptAt(rows, `${number}:${nth}`, () => ({ table }));
      return [{ row, column, span: 1, isCovered: false }];
    });
  return items.map(({ text, h, cell }, idx) => ({
    ...onlyText(text),
    idx,
    container: String(cell),
    cells: cell ? cellsAt(cell) : [],
    style: h ? `Heading${h}` : '',
    tplPPr: '',
  }));
}

/** The first paragraph in view, as `itemsOf` counts them. */
function readPara(page: HTMLElement): number {
  const texts = [...page.querySelectorAll('.fv-rows > :not(section, table), .fv-rows td')];
  const first = firstWhere(texts.length, i => fromTop(page, texts[i]!, 'bottom') > 0);
  return texts
    .slice(0, first)
    .reduce((sum, text) => sum + (text.matches('td') ? text.textContent.split('\n').length : 1), 0);
}

const MOST_SHOWN_LINES = 2000;

/** The text of an old Word file. Edits become a new file beside it. */
export function buildDocText(ctx: FormatCtx, doc: DocText, api: ViewerApi): FormatHandle {
  const { sections } = doc;
  let blocks: DocBlock[] = doc.blocks?.length
    ? doc.blocks
    : doc.paragraphs.map(text => ({ t: 'p', text }) as const);
  let editor: ParaEditor | null = null;
  let { place } = ctx;
  /** Of the text; it comes back as it was when editing ends. */
  const readPlace = () => {
    const page = ctx.body.querySelector<HTMLElement>('.fv-doc');
    if (page) place = { scrolled: scrolled(page) };
    else if (editor) place = { ...place, edited: editor.place() };
    return place ?? {};
  };

  function showPage() {
    editor?.destroy();
    editor = null;
    const page = document.createElement('div');
    page.className = 'fv-doc';
    page.tabIndex = 0;
    const paper = document.createElement('div');
    paper.className = 'fv-doc-page';
    page.append(paper);
    const note = [t('fm.doc.textOnlyNote'), doc.truncated && t('fm.doc.truncated')];
    showWithNote(ctx.body, note.filter(Boolean).join(' '), page);
    const rows = rowsOf(blocks, sections);
    let at = 0;
    const next = (count: number) => {
      at += count;
      return page.isConnected ? rows.slice(at - count, at) : [];
    };
    void addRows(paper, next, draws => draws.map(draw => draw()));
    scrollBack(page, place?.scrolled);
  }
  /** What the editor began with, and what is left of it. */
  let items: TextItem[] = [];
  let written: TextItem[] = [];
  const edited = () => editor!.remaining().map(({ text, ref }): TextItem => ({ ...items[ref]!, text }));

  function setEditing(on: boolean) {
    if (!on) {
      if (editor) showPage();
      return;
    }
    if (editor) return;
    items = itemsOf(blocks);
    if (items.length > MAX_PARAS) {
      ctx.notice('warn', t('fm.doc.tooLong'));
      return;
    }
    const before = place?.edited ?? { para: readPara(ctx.body.querySelector('.fv-doc')!) };
    readPlace();
    editor = createParaEditor(parasOf(items), ctx.setDirty, before);
    showWithNote(ctx.body, `${t('fm.doc.textOnlyNote')} ${t('fm.doc.saveAsWarn')}`, editor.el);
  }

  render(
    ctx.barLeft,
    html`<button class="button small" data-open-external>${icon('external-link', 16)}${t('fm.action.open')}</button>`,
  );
  showPage();
  if (ctx.isEditing()) setEditing(true);

  const marginLines = (lines: readonly string[] | undefined) =>
    lines?.length ? lines.slice(0, MAX_EXTRA_LINES).map(line => line.slice(0, MAX_EXTRA_LENGTH)) : undefined;

  return {
    readOnly: false,
    get isCaretLost() {
      return !!editor?.isCaretLost;
    },
    warnKey: 'fm.doc.saveAsWarn',
    warnConfirm: 'fm.doc.saveAsConfirm',
    setEditing,
    isDirty: () => !!editor?.isDirty(),
    place: readPlace,
    async createNew() {
      if (!editor || !api.createDocx) return { ok: false, error: 'failed' };
      editor.beginWrite();
      const header = marginLines(sections?.headers);
      const footer = marginLines(sections?.footers);
      written = edited();
      const texts = written.map(item => (item.h || item.cell ? item : item.text) as DocItem);
      return api.createDocx(ctx.file.path, texts, {
        ...(header && { header }),
        ...(footer && { footer }),
      });
    },
    committed() {
      editor?.endWrite();
      blocks = blocksOf(written);
    },
    destroy: () => editor?.destroy(),
  };
}

const SECTIONS = ['footers', 'footnotes', 'endnotes', 'comments', 'textboxes'] as const;

/** What the page shows, each drawn when its turn comes. */
function rowsOf(blocks: readonly DocBlock[], sections: DocSections | undefined): (() => Html)[] {
  const boxes = (names: readonly (keyof DocSections)[]) =>
    names.flatMap(name => (sections?.[name]?.length ? [() => sectionBox(name, sections[name])] : []));
  return [...boxes(['headers']), ...blocks.flatMap(drawsOf), ...boxes(SECTIONS)];
}

/** The browser takes seconds for a table of many thousand cells; such a one comes in parts with equal columns. */
const MOST_CELLS = 3000;
const CELLS_IN_PART = 100;
function drawsOf(block: DocBlock): (() => Html)[] {
  const columns = block.t === 'table' ? block.rows.reduce((most, row) => Math.max(most, row.length), 1) : 0;
  if (block.t !== 'table' || block.rows.length * columns <= MOST_CELLS) return [() => blockOf(block)];
  const most = Math.ceil(CELLS_IN_PART / columns);
  return Array.from({ length: Math.ceil(block.rows.length / most) }, (_, part) => () => {
    const rows = block.rows.slice(part * most, (part + 1) * most);
    return html`<table class="fv-doc-part">${rowsHtml(rows)}</table>`;
  });
}
const rowsHtml = (rows: readonly string[][]) =>
  rows.map(cells => html`<tr>${cells.map(cell => html`<td dir="auto">${cell}</td>`)}</tr>`);

const sectionBox = (name: keyof DocSections, lines: readonly string[]): Html => html`
  <section class="fv-doc-section">
    <h6>${t(`fm.doc.sec.${name}`)}</h6>
    ${lines.slice(0, MOST_SHOWN_LINES).map(line => html`<p dir="auto">${line}</p>`)}
  </section>`;

function blockOf(block: DocBlock): Html {
  if (block.t === 'table') return html`<table>${rowsHtml(block.rows)}</table>`;
  if (!block.h) return html`<p dir="auto">${block.text}</p>`;
  return block.h === 1
    ? html`<h2>${block.text}</h2>`
    : block.h === 2
      ? html`<h3>${block.text}</h3>`
      : html`<h4>${block.text}</h4>`;
}
