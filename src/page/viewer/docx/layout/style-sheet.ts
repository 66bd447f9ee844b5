/** Answers what a paragraph, a run or a cell is like that doesn't say so itself. */
import type { Css, DocNode } from './nodes.ts';

export interface Style {
  id: string | null;
  target: string | null;
  isDefault?: boolean;
  basedOn: string | null;
  styles: { target: string; values: Css }[];
  paragraphProps?: Pick<
    DocNode,
    'numbering' | 'tabs' | 'pageBreakBefore' | 'keepNext' | 'textAlignment' | 'outlineLevel'
  >;
}

export class StyleSheet {
  private readonly byId: Map<string | null, Style>;
  private readonly defaults: Map<string | null, Style>;
  /** Keeps the styles as they are now: the library will write into each what the one that it's based on says. */
  constructor(read: Style[]) {
    const styles = structuredClone(read);
    this.byId = new Map(styles.map(style => [style.id, style]));
    this.defaults = new Map(styles.filter(style => style.isDefault).map(style => [style.target, style]));
    // The library would begin a page there.
    for (const { paragraphProps } of read) if (paragraphProps) paragraphProps.pageBreakBefore = false;
  }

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
  ): DocNode[K] | undefined {
    return this.find(id, 'p', style => style.paragraphProps?.[name] ?? undefined);
  }
  /** A style may name only the level, and leave the list to the one that it's based on. */
  numbering(id: string | undefined): DocNode['numbering'] {
    const own = this.paragraph(id, 'numbering');
    if (!own || own.id) return own;
    const list = this.find(id, 'p', style => style.paragraphProps?.numbering?.id || undefined);
    return { level: own.level, id: list };
  }
  /** An indent that stands in the style which names the list, or in one that is based on it, comes before the list's. */
  indentInList(id: string | undefined, name: string): string | undefined {
    const found = this.find(
      id,
      'p',
      ({ styles, paragraphProps }) =>
        styles.find(({ target }) => target === 'p')?.values[name] ?? (paragraphProps?.numbering && null),
    );
    return found ?? undefined;
  }
  beginsPage(id: string | undefined): boolean {
    return !!this.find(id, 'p', style => style.paragraphProps?.pageBreakBefore);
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
