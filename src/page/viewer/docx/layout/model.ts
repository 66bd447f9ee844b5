/**
 * Prepares a document as the layout library has read it. The library only draws what stands in it: the numbers of lists
 * are counted here, and pages are made afterwards, because it knows too little of both.
 */
import { ModelWalk } from './model-walk.ts';
import { addClass, CLASS, type DocNode, type MarginRef, type SectionProps, type TabStop } from './nodes.ts';
import { StyleSheet } from './style-sheet.ts';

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
    for (const part of document.parts as { rootElement?: DocNode; notes?: DocNode[] }[]) {
      if (part.rootElement) this.walk.children(part.rootElement);
      for (const note of part.notes ?? []) this.walk.children(note);
    }
    for (const note of (document.endnotesPart?.notes ?? []) as DocNode[])
      if (note.children?.[0]) addClass(note.children[0], CLASS.endnoteText);
    const body = document.documentPart.body as DocNode & { props: SectionProps };
    this.sections = withInherited(body.children!.map(({ sectionProps }) => sectionProps ?? {}));
    const looks = this.sections.map(section => JSON.stringify(section));
    const first = new Map<string, number>();
    for (const [i, look] of looks.entries()) if (!first.has(look)) first.set(look, i);
    this.samples = [...first.values()];
    this.alike = looks.map(look => first.get(look)!);
    const last = (sectionProps: SectionProps): DocNode => ({ type: 'paragraph', children: [], sectionProps });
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
    const body = document.documentPart.body as DocNode & { props: SectionProps };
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
