/**
 * Prepares a document as the layout library has read it. The library only draws what stands in it: the numbers of lists
 * are counted here, and pages are made afterwards, because it knows too little of both.
 */
import { ListCounter, type ListDefinitions } from '../../../shared/office/list-numbers.ts';
import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { inSymbolFont, isSymbolFont } from '../../../shared/office/symbols.ts';
import { readFrame } from './frames.ts';
import { isMark, MARK } from './marks.ts';
import { AUTOMATIC_CSS, OFF_GRID, TOGETHER } from './mend-properties.ts';
import type { PageBorder } from './page-border.ts';
import { placeTable, points } from './tables.ts';

type Css = Record<string, string | undefined>;
/** A node of the library's document; each kind has some of these. */
interface Node {
  type: string;
  children?: Node[];
  cssStyle?: Css;
  className?: string;
  styleName?: string;
  text?: string;
  numbering?: { id?: string; level?: number } | null;
  tabs?: TabStop[];
  sectionProps?: SectionProps;
  pageBreakBefore?: boolean;
  keepNext?: boolean;
  textAlignment?: string;
  outlineLevel?: number;
  /** Of a part of the text: how far apart its section wants the lines, in points; 0 where it doesn't care. */
  pitch?: number;
  isHeader?: boolean;
  /** Of a table. */
  columns?: { width?: string }[];
  cellStyle?: Css;
  charType?: string;
  /** Of a run that the library passes over. */
  fieldRun?: boolean;
  /** Of the paragraph's end. */
  runProps?: { fontSize?: string };
}
export interface TabStop {
  /** As a length of CSS. */
  position: string;
  leader?: string;
  style?: string;
}
export interface SectionProps {
  type?: string;
  pageSize?: { width: string; height: string };
  pageMargins?: Partial<Record<'left' | 'right' | 'top' | 'bottom' | 'header' | 'footer' | 'gutter', string>>;
  columns?: { numberOfColumns?: number; space?: string; separator?: boolean };
  headerRefs?: MarginRef[];
  footerRefs?: MarginRef[];
  titlePage?: boolean;
  pageNumber?: { start?: number; format?: string };
  border?: PageBorder;
  pitch?: number;
}
interface MarginRef {
  id: string;
  type: string;
}

/** What the drawn elements are recognised by; some have a number behind it. */
export const CLASS = {
  section: 'dx-section-',
  tabs: 'dx-tabs-',
  newPage: 'dx-new-page',
  keep: 'dx-keep',
  headRow: 'dx-head-row',
  number: 'dx-number',
  page: 'dx-page',
  pages: 'dx-pages',
  /** To be filled in. */
  form: 'dx-form',
  contents: 'dx-contents',
  /** What refers to a note. */
  note: 'dx-note',
  endnote: 'dx-endnote',
  /** At the beginning of an endnote itself. */
  endnoteText: 'dx-end-text',
};

/** With one size for all pages the library begins none on its own account. */
const pageSize = { width: '600pt', height: '800pt' };

/** What is the same for the whole document, and how far its lists, fields and sections have been read. */
export class DocumentModel {
  readonly sections: SectionProps[];
  /** For each section the first one like it; in a mail merge that is the same for hundreds of letters. */
  readonly alike: number[];
  /** Those that are like none before them. */
  readonly samples: number[];
  readonly defaultTab: string;
  /** Which section the text is in. */
  private section = 0;
  private isNewSection = true;
  private readonly walk: ModelWalk;

  /**
   * Takes a document that holds nothing but the properties of its sections. The library will draw an empty page, and
   * behind it three for each sample: with the margins of its first page, and of an even and an odd one.
   */
  constructor(document: any, hangOver: boolean) {
    const styles = new StyleSheet(document.stylesPart?.styles ?? []);
    this.walk = new ModelWalk(
      styles,
      document.numberingPart,
      document.themePart?.theme?.fontScheme,
      hangOver,
    );
    this.defaultTab = document.settingsPart?.settings?.defaultTabStop ?? '36pt';
    for (const part of document.parts as { rootElement?: Node; notes?: Node[] }[]) {
      if (part.rootElement) this.walk.children(part.rootElement);
      for (const note of part.notes ?? []) this.walk.children(note);
    }
    for (const note of (document.endnotesPart?.notes ?? []) as Node[])
      if (note.children?.[0]) addClass(note.children[0], CLASS.endnoteText);
    const body = document.documentPart.body as Node & { props: SectionProps };
    this.sections = withInherited(body.children!.map(({ sectionProps }) => sectionProps ?? {}));
    const looks = this.sections.map(section => JSON.stringify(section));
    const first = new Map<string, number>();
    for (const [i, look] of looks.entries()) if (!first.has(look)) first.set(look, i);
    this.samples = [...first.values()];
    this.alike = looks.map(look => first.get(look)!);
    const last = (sectionProps: SectionProps): Node => ({ type: 'paragraph', children: [], sectionProps });
    body.children = [last({ pageSize })];
    body.props = { pageSize };
    for (const sample of this.samples) {
      const props = { ...this.sections[sample], pageSize, columns: undefined };
      for (let page = 0; page < 3; page++) body.children.push({ ...last(props), pageBreakBefore: true });
      body.props = props; // those of the last page count for its foot
    }
  }

  /** The stops of the paragraphs with tabs in them, by the number in their class. */
  get tabStops(): TabStop[][] {
    return this.walk.tabStops;
  }

  /** Takes the next piece of the text. */
  add(document: any) {
    const body = document.documentPart.body as Node & { props: SectionProps };
    if (this.isNewSection && !this.section) this.walk.trimEdge(body.children![0], 'margin-top');
    for (const node of body.children!) {
      if (this.isNewSection) addClass(node, CLASS.section + Math.min(this.section, this.sections.length - 1));
      node.pitch = this.sections[Math.min(this.section, this.sections.length - 1)]!.pitch ?? 0;
      this.isNewSection = !!node.sectionProps;
      if (node.sectionProps) this.section++;
      node.sectionProps = undefined;
    }
    body.props = {};
    this.walk.children(body);
  }
}

/** A section without margins of its own goes on with those before. */
function withInherited(sections: SectionProps[]): SectionProps[] {
  const inherit = (own: MarginRef[] = [], before: MarginRef[] = []) => [
    ...own,
    ...before.filter(({ type }) => !own.some(ref => ref.type === type)),
  ];
  for (const [i, section] of sections.entries()) {
    section.headerRefs = inherit(section.headerRefs, sections[i - 1]?.headerRefs);
    section.footerRefs = inherit(section.footerRefs, sections[i - 1]?.footerRefs);
  }
  return sections;
}

function addClass(node: Node, name: string) {
  node.className = node.className ? `${node.className} ${name}` : name;
}

interface Style {
  id: string | null;
  target: string | null;
  isDefault?: boolean;
  basedOn: string | null;
  styles: { target: string; values: Css }[];
  paragraphProps?: Pick<
    Node,
    'numbering' | 'tabs' | 'pageBreakBefore' | 'keepNext' | 'textAlignment' | 'outlineLevel'
  >;
}

class StyleSheet {
  private readonly byId: Map<string | null, Style>;
  private readonly defaults: Map<string | null, Style>;
  constructor(styles: Style[]) {
    this.byId = new Map(styles.map(style => [style.id, style]));
    this.defaults = new Map(styles.filter(style => style.isDefault).map(style => [style.target, style]));
    for (const { paragraphProps } of styles) {
      if (!paragraphProps?.pageBreakBefore) continue;
      // The library would begin a page there.
      this.newPage.add(paragraphProps);
      paragraphProps.pageBreakBefore = false;
    }
  }
  private readonly newPage = new Set<object>();

  /** The first answer that a style or one that it's based on gives. */
  private find<T>(
    id: string | undefined,
    target: string,
    read: (style: Style) => T | undefined,
  ): T | undefined {
    let style = id ? this.byId.get(id) : this.defaults.get(target);
    for (let depth = 0; style && depth < 20; depth++) {
      const found = read(style);
      if (found !== undefined) return found;
      style = style.basedOn ? this.byId.get(style.basedOn) : undefined;
    }
    return undefined;
  }
  paragraph<K extends 'numbering' | 'tabs' | 'keepNext' | 'textAlignment' | 'outlineLevel'>(
    id: string | undefined,
    name: K,
  ): Node[K] | undefined {
    return this.find(id, 'p', style => style.paragraphProps?.[name] ?? undefined);
  }
  /** A style may name only the level, and leave the list to the one that it's based on. */
  numbering(id: string | undefined): Node['numbering'] {
    const own = this.paragraph(id, 'numbering');
    if (!own || own.id) return own;
    const list = this.find(id, 'p', style => style.paragraphProps?.numbering?.id || undefined);
    return { level: own.level, id: list };
  }
  beginsPage(id: string | undefined): boolean {
    return !!this.find(
      id,
      'p',
      style => (style.paragraphProps && this.newPage.has(style.paragraphProps)) || undefined,
    );
  }
  /** Of the cells in a table of this style. */
  cell(id: string | undefined, name: string): string | undefined {
    return this.find(
      id,
      'table',
      style => style.styles.find(({ target, values }) => target === 'td' && values[name])?.values[name],
    );
  }
  /** What a run looks like when it doesn't say so itself. */
  css(name: string, runStyle?: string, paragraphStyle?: string, of = 'span'): string | undefined {
    const read = (style: Style) => style.styles.find(({ target }) => target === of)?.values[name];
    const all = this.byId.get(null);
    return (
      (runStyle ? this.find(runStyle, 'span', read) : undefined) ??
      this.find(paragraphStyle, 'p', read) ??
      (all && read(all))
    );
  }
}

const firstFont = (list: string | undefined) => (list ?? '').split(',', 1)[0]!.replace(/["']/g, '').trim();
/** Fields whose result depends on the page they are on. */
const NUMBERS: [RegExp, string][] = [
  [/^\s*PAGE\b/i, CLASS.page],
  [/^\s*(NUMPAGES|SECTIONPAGES)\b/i, CLASS.pages],
];
/** Those that have a look of their own, too. */
const KNOWN_FIELDS: [RegExp, string][] = [...NUMBERS, [/^\s*FORMTEXT\b/i, CLASS.form]];

/**
 * The style of a table may have looks for its first row, its first column, and every second row. Word says of each row
 * which of them it has; other programs leave that to the reader.
 */
function markRows({ className, children = [] }: Node) {
  const rows = children.filter(({ type }) => type === 'row');
  if (className === undefined) return;
  if (rows.some(row => [row, ...(row.children ?? [])].some(node => node.className !== undefined))) return;
  const has = (look: string) => className.split(' ').includes(look);
  const heads = has('first-row') ? 1 : 0;
  for (const [i, row] of rows.entries()) {
    if (i < heads) addClass(row, 'first-row');
    else if (!has('no-hband')) addClass(row, (i - heads) % 2 ? 'even-row' : 'odd-row');
    const first = row.children?.find(({ type }) => type === 'cell');
    if (first && has('first-col')) addClass(first, 'first-col');
  }
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const;
/** Between a text and the lines beside it, in points. */
const BOX_SPACE = 4;

class ModelWalk {
  readonly tabStops: TabStop[][] = [];
  private readonly knownStops = new Map<string, number>();
  private readonly lists: ListCounter;
  private readonly levels: Map<string, { pStyle?: Css; rStyle: Css; suff: string; bullet?: unknown }>;
  /** Of the lines that are read now. */
  private pitch = 0;
  /** The instructions of the fields that are open; those whose result has begun are `shown`. */
  private fields: { instruction: string; shown: boolean; hasText?: boolean }[] = [];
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

  children(parent: Node, paragraph?: Node) {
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

  private table(node: Node) {
    markRows(node);
    const padding = (side: string) =>
      points(
        node.cellStyle?.[`padding-${side}`] ?? this.styles.cell(node.styleName, `padding-${side}`) ?? '5.4pt',
      );
    placeTable(node, { left: padding('left'), right: padding('right') }, this.hangOver);
  }

  /** The distance that Word finds by itself is none at the edges of a cell or a text box. */
  private trim({ children = [] }: Node) {
    this.trimEdge(children[0], 'margin-top');
    this.trimEdge(children.at(-1), 'margin-bottom');
  }
  /** Nor is there any at the beginning of the document. */
  trimEdge(node: Node | undefined, name: 'margin-top' | 'margin-bottom') {
    if (node && this.isAutomatic(node, name)) node.cssStyle = { ...node.cssStyle, [name]: '0' };
  }
  private isAutomatic = (node: Node, name: string) => this.cssOf(node, name) === AUTOMATIC_CSS;
  /** Of a paragraph. */
  private cssOf = (node: Node, name: string) =>
    node.cssStyle?.[name] ?? this.styles.css(name, undefined, node.styleName, 'p');

  /** Takes the distance from between paragraphs that belong together. */
  private join(nodes: Node[]) {
    const isJoined = (node: Node, name: string) =>
      (node.textAlignment ?? this.styles.paragraph(node.styleName, 'textAlignment')) === TOGETHER ||
      // What Word finds by itself is nothing between the items of a list.
      (node.numbering && this.isAutomatic(node, name));
    for (const [i, node] of nodes.entries()) {
      const next = nodes[i + 1];
      if (next?.type !== 'paragraph' || next.styleName !== node.styleName) continue;
      if (isJoined(node, 'margin-bottom')) node.cssStyle = { ...node.cssStyle, 'margin-bottom': '0' };
      if (isJoined(next, 'margin-top')) next.cssStyle = { ...next.cssStyle, 'margin-top': '0' };
    }
  }

  /** Paragraphs with the same border lie in one box, with the distance between them. */
  private box(nodes: Node[]) {
    const boxes = nodes.map(node =>
      node.type === 'paragraph' && this.hasBox(node)
        ? SIDES.map(side => this.cssOf(node, `border-${side}`)).join()
        : '',
    );
    const open = (node: Node, side: 'top' | 'bottom') => {
      const margin = `margin-${side}`;
      node.cssStyle = {
        ...node.cssStyle,
        [`border-${side}`]: 'none',
        [margin]: '0',
        [`padding-${side}`]: this.cssOf(node, margin),
      };
    };
    for (const [i, box] of boxes.entries()) {
      if (!box || box !== boxes[i + 1]) continue;
      open(nodes[i]!, 'bottom');
      open(nodes[i + 1]!, 'top');
    }
  }

  private paragraph(node: Node) {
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
  private widen(node: Node) {
    const level = this.levels.get(`${node.numbering?.id}-${node.numbering?.level}`)?.pStyle;
    const css = (name: string) => node.cssStyle?.[name] ?? level?.[name] ?? this.cssOf(node, name);
    const hanging = Math.max(0, -points(css('text-indent')));
    const space = this.hasBox(node) ? BOX_SPACE : 0;
    if (!space && !(hanging && css('background-color'))) return;
    node.cssStyle = {
      ...node.cssStyle,
      'margin-inline-start': `${points(css('margin-inline-start')) - hanging - space}pt`,
      'padding-inline-start': `${hanging + space}pt`,
      'margin-inline-end': `${points(css('margin-inline-end')) - space}pt`,
      'padding-inline-end': `${space}pt`,
    };
  }
  private hasBox = (node: Node) => /^\d/.test(this.cssOf(node, 'border-left') ?? '');

  private frame(node: Node) {
    const place = node.children?.findIndex(({ children }) => children?.[0]?.text?.startsWith(MARK.frame));
    if (place === undefined || place < 0) return;
    const [mark] = node.children!.splice(place, 1);
    const frame = readFrame(mark!.children![0]!.text!);
    if (!frame) return;
    node.cssStyle = { ...node.cssStyle, ...frame.style };
    if (frame.className) addClass(node, frame.className);
  }

  /** The height of a line follows the letters in it, which the library knows only of each run. */
  private setLine(node: Node) {
    const css = (run: Node | undefined, name: string) =>
      run?.cssStyle?.[name] ?? this.styles.css(name, run?.styleName, node.styleName);
    const runs = runsOf(node).filter(run => run.children?.some(({ text }) => text && !isMark(text)));
    const sizes = runs.map(run => Number.parseFloat(css(run, 'font-size') ?? '10'));
    const size = runs.length
      ? `${Math.min(...sizes)}pt`
      : (node.runProps?.fontSize ?? css(undefined, 'font-size') ?? '10pt');
    const font = this.fontOf(css(runs[0], 'font-family'));
    const line = LINE[(oldVietnameseFont(font)?.family ?? font).toLowerCase()];
    const level = node.outlineLevel ?? this.styles.paragraph(node.styleName, 'outlineLevel');
    if (this.pitch && level !== OFF_GRID) return this.keepToGrid(node, Number.parseFloat(size), runs, sizes);
    node.cssStyle = { ...node.cssStyle, 'font-size': size, '--line': String(line ?? USUAL_LINE) };
    const isOther = runs.some(run => run.children!.some(({ text }) => text && OTHER_SCRIPT.test(text)));
    node.cssStyle['--known-line'] = line && !isOther ? String(line) : 'normal'; // not that of a text around a box
  }

  /** Each line takes as many steps of the grid as its letters need. */
  private keepToGrid(node: Node, size: number, runs: readonly Node[], sizes: readonly number[]) {
    const highest = Math.max(size, ...sizes) * USUAL_LINE;
    const line = String((Math.ceil(highest / this.pitch - 0.05) * this.pitch) / size);
    node.cssStyle = { ...node.cssStyle, 'font-size': `${size}pt`, '--line': line, '--known-line': line };
    // Each line has the height of the paragraph; larger letters would add to it.
    for (const [i, run] of runs.entries())
      if (sizes[i] !== size) run.cssStyle = { ...run.cssStyle, 'line-height': '0' };
  }

  /** The first font of a list; those of the theme are named by their part in it. */
  private fontOf(list: string | undefined): string {
    const font = firstFont(list);
    const [, part] = /^var\(--docx-(major|minor)/.exec(font) ?? [];
    return part ? (this.theme?.[`${part}Font`]?.latinTypeface ?? '') : font;
  }

  /** Puts the number into the place that was kept for it. */
  private number(node: Node) {
    const place = node.children?.findIndex(({ children }) => children?.[0]?.text === MARK.listNumber) ?? -1;
    const ofStyle = this.styles.numbering(node.styleName);
    const numbering = node.numbering ?? ofStyle;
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
        run.cssStyle = { ...run.cssStyle, ...look.rStyle };
        const font = firstFont(look.rStyle['font-family']);
        text = inSymbolFont(font, text);
        if (isSymbolFont(font)) run.cssStyle['font-family'] = undefined;
        addClass(run, CLASS.number);
        run.children = [{ type: 'text', text: look.suff === 'space' ? `${text} ` : text }];
        if (look.suff === 'tab') run.children.push({ type: 'tab' });
      }
    } else node.numbering = null;
    if (place >= 0 && !text) node.children!.splice(place, 1);
  }

  /** Answers another run to go behind it: online editors leave it to the reader to write down a page's number. */
  private run(node: Node, paragraph: Node | undefined): Node | undefined {
    const unwritten = (node.children ?? []).map(child => this.field(child)).find(Boolean);
    const open = this.fields.at(-1);
    if (this.fields.some(({ instruction, shown }) => shown && /^\s*TOC\b/i.test(instruction)))
      addClass(node, CLASS.contents);
    const isText = node.children?.some(({ type }) => type === 'text');
    if (isText) for (const field of this.fields) field.hasText = true;
    if (open?.shown && isText)
      for (const [instruction, name] of KNOWN_FIELDS)
        if (instruction.test(open.instruction)) addClass(node, name);
    if (node.children?.some(({ type }) => type === 'footnoteReference')) addClass(node, CLASS.note);
    if (node.children?.some(({ type }) => type === 'endnoteReference')) addClass(node, CLASS.endnote);
    // `mendProperties` has put it where the library looks for a language.
    const inStyle = this.styles.css('$lang', node.styleName, paragraph?.styleName);
    const apart = Number(node.cssStyle?.$lang ?? inStyle) / 20;
    if (!Number.isNaN(apart))
      node.cssStyle = { ...node.cssStyle, $lang: undefined, 'letter-spacing': `${apart}pt` };
    const own = node.cssStyle?.['font-family'];
    const font = this.fontOf(own ?? this.styles.css('font-family', node.styleName, paragraph?.styleName));
    const old = oldVietnameseFont(font);
    const hasSigns = !node.className?.includes(CLASS.number); // those of numbers are known by now
    for (const child of node.children ?? []) {
      if (!child.text || isMark(child.text)) continue;
      if (old) child.text = old.decode(child.text);
      else if (hasSigns) child.text = inSymbolFont(font, child.text);
    }
    if (old || (hasSigns && isSymbolFont(font)))
      node.cssStyle = { ...node.cssStyle, 'font-family': old?.family ?? 'sans-serif' };
    this.children(node, paragraph);
    return (
      unwritten && { ...node, className: unwritten, children: [{ type: 'text', text: '1' }], fieldRun: false }
    );
  }

  /** Answers what the number is that a field should show which ends without any text. */
  private field(node: Node): string | undefined {
    if (node.type === 'instruction') {
      const open = this.fields.at(-1);
      if (open && !open.shown) open.instruction += node.text ?? '';
    }
    if (node.type !== 'complexField') return undefined;
    if (node.charType === 'begin') this.fields.push({ instruction: '', shown: false });
    else if (node.charType === 'end') {
      const { hasText, instruction = '' } = this.fields.pop() ?? {};
      return hasText ? undefined : NUMBERS.find(([field]) => field.test(instruction))?.[1];
    } else if (this.fields.length) this.fields.at(-1)!.shown = true;
    return undefined;
  }
}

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

const runsOf = (node: Node): Node[] =>
  (node.children ?? []).flatMap(child =>
    child.type === 'run' ? [child] : child.type === 'paragraph' ? [] : runsOf(child),
  );

const hasTab = (node: Node): boolean =>
  !!node.children?.some(child => child.type === 'tab' || (child.type !== 'paragraph' && hasTab(child)));

function mergeStops(ofStyle: TabStop[] = [], own: TabStop[] = []): TabStop[] {
  const stops = new Map(ofStyle.map(stop => [stop.position, stop]));
  for (const stop of own) stops.set(stop.position, stop);
  return [...stops.values()]
    .filter(({ style }) => style !== 'clear' && style !== 'bar')
    .sort((a, b) => Number.parseFloat(a.position) - Number.parseFloat(b.position));
}
