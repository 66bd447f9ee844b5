/** Goes through the text in its order, and gives each part the look that Word gives it. */
import { ListCounter, type ListDefinitions } from '../../../../shared/office/list-numbers.ts';
import { oldVietnameseFont } from '../../../../shared/office/old-vietnamese.ts';
import { inSymbolFont, isSymbolFont } from '../../../../shared/office/symbols.ts';
import { Fields } from './fields.ts';
import { readFrame } from './frames.ts';
import { points } from './lengths.ts';
import { isMark, MARK } from './marks.ts';
import { AUTOMATIC_CSS, HIDDEN, KEPT_AS, OFF_GRID, RAISED, TOGETHER } from './mend-properties.ts';
import { addClass, addStyle, CLASS, type Css, type DocNode, type TabStop } from './nodes.ts';
import type { StyleSheet } from './style-sheet.ts';
import { markCells, placeTable } from './tables.ts';

const firstFont = (list: string | undefined) => (list ?? '').split(',', 1)[0]!.replace(/["']/g, '').trim();

const SIDES = ['top', 'right', 'bottom', 'left'] as const;
/** Between a text and the lines beside it, in points. */
const BOX_SPACE = 4;

export class ModelWalk {
  readonly tabStops: TabStop[][] = [];
  private readonly knownStops = new Map<string, number>();
  private readonly lists: ListCounter;
  private readonly levels: Map<string, { pStyle?: Css; rStyle: Css; suff: string; bullet?: unknown }>;
  /** Of the lines that are read now. */
  private pitch = 0;
  private readonly fields = new Fields();
  constructor(
    private readonly styles: StyleSheet,
    numbering: any,
    private readonly theme: Record<string, { latinTypeface?: string }> | undefined,
    private readonly hangOver: boolean,
  ) {
    this.lists = new ListCounter(
      numbering as ListDefinitions | undefined,
      style => this.styles.numbering(style)?.id,
    );
    this.levels = new Map(
      (numbering?.domNumberings ?? []).map((level: any) => [`${level.id}-${level.level}`, level]),
    );
  }

  children(parent: DocNode, paragraph?: DocNode) {
    if (parent.type === 'cell') this.trim(parent);
    this.join(parent.children ?? []);
    this.box(parent.children ?? []);
    for (const [i, node] of (parent.children ?? []).entries()) {
      this.pitch = node.type === 'cell' ? 0 : (node.pitch ?? this.pitch); // tables keep to no grid
      if (node.type === 'paragraph') this.paragraph(node);
      else if (node.type === 'run') {
        const result = this.run(node, paragraph);
        if (result) parent.children!.splice(i + 1, 0, result);
      } else {
        if (node.type === 'table') this.table(node);
        if (node.type === 'row' && node.isHeader) addClass(node, CLASS.headRow);
        this.children(node, paragraph);
      }
    }
  }

  private table(node: DocNode) {
    markCells(node);
    placeTable(node, name => this.styles.cell(node.styleName, name), this.hangOver);
  }

  /** The distance that Word finds by itself is none at the edges of a cell or a text box. */
  private trim({ children = [] }: DocNode) {
    this.trimEdge(children[0], 'margin-top');
    this.trimEdge(children.at(-1), 'margin-bottom');
  }
  /** Nor is there any at the beginning of the document. */
  trimEdge(node: DocNode | undefined, name: 'margin-top' | 'margin-bottom') {
    if (node && this.isAutomatic(node, name)) addStyle(node, { [name]: '0' });
  }
  private isAutomatic = (node: DocNode, name: string) => this.cssOf(node, name) === AUTOMATIC_CSS;
  /** Of a paragraph. */
  private cssOf = (node: DocNode, name: string) =>
    node.cssStyle?.[name] ?? this.styles.css(name, undefined, node.styleName, 'p');
  /** Of a run in a paragraph. */
  private cssIn = (paragraph: DocNode | undefined, run: DocNode | undefined, name: string) =>
    run?.cssStyle?.[name] ?? this.styles.css(name, run?.styleName, paragraph?.styleName);

  /** Takes the distance from between paragraphs that belong together. */
  private join(nodes: DocNode[]) {
    const isJoined = (node: DocNode, name: string) =>
      (node.textAlignment ?? this.styles.paragraph(node.styleName, 'textAlignment')) === TOGETHER ||
      // What Word finds by itself is nothing between the items of a list.
      (node.numbering && this.isAutomatic(node, name));
    for (const [i, node] of nodes.entries()) {
      const next = nodes[i + 1];
      if (node.type !== 'paragraph' || next?.type !== 'paragraph' || next.styleName !== node.styleName)
        continue;
      if (isJoined(node, 'margin-bottom')) addStyle(node, { 'margin-bottom': '0' });
      if (isJoined(next, 'margin-top')) addStyle(next, { 'margin-top': '0' });
    }
  }

  /** Paragraphs with the same border lie in one box, with the distance between them. */
  private box(nodes: DocNode[]) {
    const boxes = nodes.map(node =>
      node.type === 'paragraph' && this.hasBox(node)
        ? SIDES.map(side => this.cssOf(node, `border-${side}`)).join()
        : '',
    );
    const open = (node: DocNode, side: 'top' | 'bottom') => {
      const margin = `margin-${side}`;
      addStyle(node, {
        [`border-${side}`]: 'none',
        [margin]: '0',
        [`padding-${side}`]: this.cssOf(node, margin),
      });
    };
    for (const [i, box] of boxes.entries()) {
      if (!box || box !== boxes[i + 1]) continue;
      open(nodes[i]!, 'bottom');
      open(nodes[i + 1]!, 'top');
    }
  }

  private paragraph(node: DocNode) {
    const { styles } = this;
    if (node.pageBreakBefore ?? styles.beginsPage(node.styleName)) addClass(node, CLASS.newPage);
    node.pageBreakBefore = false;
    if (node.keepNext ?? styles.paragraph(node.styleName, 'keepNext')) addClass(node, CLASS.keep);
    this.frame(node);
    this.number(node);
    this.widen(node);
    this.children(node, node);
    this.setLine(node);
    if (!hasTab(node)) return;
    const stops = mergeStops(styles.paragraph(node.styleName, 'tabs'), node.tabs);
    const key = JSON.stringify(stops);
    const known = this.knownStops.get(key) ?? this.tabStops.push(stops) - 1;
    this.knownStops.set(key, known);
    addClass(node, CLASS.tabs + known);
  }

  /** A border or a colour behind the text begins where the first line does, and a border outside the text. */
  private widen(node: DocNode) {
    const level = this.levels.get(`${node.numbering?.id}-${node.numbering?.level}`)?.pStyle;
    const css = (name: string) => node.cssStyle?.[name] ?? level?.[name] ?? this.cssOf(node, name);
    const hanging = Math.max(0, -points(css('text-indent')));
    const space = this.hasBox(node) ? BOX_SPACE : 0;
    if (!space && !(hanging && css('background-color'))) return;
    addStyle(node, {
      'margin-inline-start': `${points(css('margin-inline-start')) - hanging - space}pt`,
      'padding-inline-start': `${hanging + space}pt`,
      'margin-inline-end': `${points(css('margin-inline-end')) - space}pt`,
      'padding-inline-end': `${space}pt`,
    });
  }
  private hasBox = (node: DocNode) => /^\d/.test(this.cssOf(node, 'border-left') ?? '');

  private frame(node: DocNode) {
    const place = node.children?.findIndex(({ children }) => children?.[0]?.text?.startsWith(MARK.frame));
    if (place === undefined || place < 0) return;
    const [mark] = node.children!.splice(place, 1);
    const frame = readFrame(mark!.children![0]!.text!);
    if (!frame) return;
    addStyle(node, frame.style);
    if (frame.className) addClass(node, frame.className);
  }

  /** The height of a line follows the letters in it, which the library knows only of each run. */
  private setLine(node: DocNode) {
    const css = (run: DocNode | undefined, name: string) => this.cssIn(node, run, name);
    const runs = runsOf(node).filter(run => run.children?.some(({ text }) => text && !isMark(text)));
    const sizes = runs.map(run => Number.parseFloat(css(run, 'font-size') ?? '10'));
    const size = runs.length
      ? `${Math.min(...sizes)}pt`
      : (node.runProps?.fontSize ?? css(undefined, 'font-size') ?? '10pt');
    const list = css(runs[0], 'font-family');
    const font = this.fontOf(list);
    const old = oldVietnameseFont(font)?.family;
    const line = LINE[(old ?? font).toLowerCase()];
    // Letters of two fonts in one line make it higher, also those that the paragraph would have without its runs.
    addStyle(node, { 'font-family': old ?? list });
    const level = node.outlineLevel ?? this.styles.paragraph(node.styleName, 'outlineLevel');
    if (this.pitch && level !== OFF_GRID) return this.keepToGrid(node, Number.parseFloat(size), runs, sizes);
    addStyle(node, { 'font-size': size, '--line': String(line ?? USUAL_LINE) });
    const isOther = runs.some(run => run.children!.some(({ text }) => text && OTHER_SCRIPT.test(text)));
    addStyle(node, { '--known-line': line && !isOther ? String(line) : 'normal' }); // not that of a text around a box
  }

  /** Each line takes as many steps of the grid as its letters need. */
  private keepToGrid(node: DocNode, size: number, runs: readonly DocNode[], sizes: readonly number[]) {
    const highest = Math.max(size, ...sizes) * USUAL_LINE;
    const line = String((Math.ceil(highest / this.pitch - 0.05) * this.pitch) / size);
    addStyle(node, { 'font-size': `${size}pt`, '--line': line, '--known-line': line });
    // Each line has the height of the paragraph; larger letters would add to it.
    for (const [i, run] of runs.entries()) if (sizes[i] !== size) addStyle(run, { 'line-height': '0' });
  }

  /** The first font of a list; those of the theme are named by their part in it. */
  private fontOf(list: string | undefined): string {
    const font = firstFont(list);
    const [, part] = /^var\(--docx-(major|minor)/.exec(font) ?? [];
    return part ? (this.theme?.[`${part}Font`]?.latinTypeface ?? '') : font;
  }

  /** Puts the number into the place that was kept for it. */
  private number(node: DocNode) {
    const place = node.children?.findIndex(({ children }) => children?.[0]?.text === MARK.listNumber) ?? -1;
    const ofStyle = this.styles.numbering(node.styleName);
    const numbering = node.numbering ?? ofStyle;
    if (ofStyle && !node.numbering)
      for (const name of ['margin-inline-start', 'text-indent'])
        addStyle(node, { [name]: node.cssStyle?.[name] ?? this.styles.indentInList(node.styleName, name) });
    const id = numbering?.id ?? ofStyle?.id;
    let text: string | null = null;
    if (place >= 0 && id && id !== '0') {
      const level = numbering?.level ?? this.lists.levelOfStyle(id, node.styleName ?? '');
      node.numbering = { id, level };
      text = this.lists.next(id, level);
      const look = this.levels.get(`${id}-${level}`);
      if (text !== null && look?.bullet) text = '•';
      if (text && look) {
        const run = node.children![place]!;
        addStyle(run, look.rStyle);
        const font = firstFont(look.rStyle['font-family']);
        text = inSymbolFont(font, text);
        if (isSymbolFont(font)) addStyle(run, { 'font-family': undefined });
        addClass(run, CLASS.number);
        run.children = [{ type: 'text', text: look.suff === 'space' ? `${text} ` : text }];
        if (look.suff === 'tab') run.children.push({ type: 'tab' });
      }
    } else node.numbering = null;
    if (place >= 0 && !text) node.children!.splice(place, 1);
  }

  /** Gives a run what `mendProperties` has kept for it. */
  private look(node: DocNode, css: (name: string) => string | undefined) {
    const apart = Number(css(KEPT_AS.apart)) / 20;
    if (!Number.isNaN(apart)) addStyle(node, { [KEPT_AS.apart]: undefined, 'letter-spacing': `${apart}pt` });
    if (css(KEPT_AS.struck) === 'none') {
      const below = css('text-decoration')?.startsWith('underline') ? 'underline ' : '';
      addStyle(node, { 'text-decoration-line': `${below}line-through` });
    }
    if (css(KEPT_AS.hidden) === HIDDEN) addStyle(node, { display: 'none' });
    // The library raises the number of a note by itself.
    const isOfNote = node.children?.some(
      ({ type, text }) => type.endsWith('noteReference') || text === MARK.noteNumber,
    );
    node.verticalAlign = isOfNote ? undefined : RAISING[css(KEPT_AS.raised) ?? ''];
  }

  /** Answers another run to go behind it. */
  private run(node: DocNode, paragraph: DocNode | undefined): DocNode | undefined {
    const unwritten = this.fields.read(node);
    if (node.children?.some(({ type }) => type === 'footnoteReference')) addClass(node, CLASS.note);
    if (node.children?.some(({ type }) => type === 'endnoteReference')) addClass(node, CLASS.endnote);
    const css = (name: string) => this.cssIn(paragraph, node, name);
    this.look(node, css);
    const font = this.fontOf(css('font-family'));
    const old = oldVietnameseFont(font);
    const hasSigns = !node.className?.includes(CLASS.number); // those of numbers are known by now
    for (const child of node.children ?? []) {
      if (!child.text || isMark(child.text)) continue;
      if (old) child.text = old.decode(child.text);
      else if (hasSigns) child.text = inSymbolFont(font, child.text);
    }
    if (old || (hasSigns && isSymbolFont(font)))
      addStyle(node, { 'font-family': old?.family ?? 'sans-serif' });
    this.children(node, paragraph);
    if (!unwritten) return undefined;
    return { ...node, className: unwritten, children: [{ type: 'text', text: '1' }], fieldRun: false };
  }
}

const RAISING: Record<string, string> = { [`${RAISED}superscript`]: 'sup', [`${RAISED}subscript`]: 'sub' };

/** How much higher than its letters a line of these fonts is. */
const LINE: Record<string, number> = {
  'times new roman': 1.15,
  arial: 1.15,
  calibri: 1.22,
  'courier new': 1.13,
  'segoe ui': 1.33,
  tahoma: 1.21,
  verdana: 1.22,
};
const USUAL_LINE = 1.15;
/** Right-to-left, Indian and East Asian letters mostly come from fonts with higher lines. */
const OTHER_SCRIPT = /[\u0590-\u1cff\u2e80-\ud7ff]/;

const runsOf = (node: DocNode): DocNode[] =>
  (node.children ?? []).flatMap(child =>
    child.type === 'run' ? [child] : child.type === 'paragraph' ? [] : runsOf(child),
  );

const hasTab = (node: DocNode): boolean =>
  !!node.children?.some(child => child.type === 'tab' || (child.type !== 'paragraph' && hasTab(child)));

function mergeStops(ofStyle: TabStop[] = [], own: TabStop[] = []): TabStop[] {
  const stops = new Map(ofStyle.map(stop => [stop.position, stop]));
  for (const stop of own) stops.set(stop.position, stop);
  return [...stops.values()]
    .filter(({ style }) => style !== 'clear' && style !== 'bar')
    .sort((a, b) => Number.parseFloat(a.position) - Number.parseFloat(b.position));
}
