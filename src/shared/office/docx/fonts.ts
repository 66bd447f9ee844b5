import { startTags } from '../xml-scanner.ts';
import { bool } from '../xml-tree.ts';

/** Signs beyond ASCII have the second font, where there are two. */
export const fontIn = (attrs: ReadonlyMap<string, string>): string | undefined =>
  attrs.get('w:hAnsi') ?? attrs.get('w:ascii');

/** So many styles may build on each other; a damaged file can have them go round. */
const MAX_DEPTH = 20;

interface Style {
  font?: string;
  basedOn?: string;
}

/** The fonts that the styles of a Word file give to text which names none of its own. */
export class StyleFonts {
  readonly #styles = new Map<string, Style>();
  /** That of paragraphs without a style. */
  readonly usual: string;

  constructor(xml: string) {
    const defaults: Style = {};
    let usual: Style = defaults;
    let style = defaults;
    for (const { name, attrs } of startTags(xml)) {
      if (name === 'style') {
        style = {};
        this.#styles.set(attrs.get('w:styleId') ?? '', style);
        if (attrs.get('w:type') === 'paragraph' && bool(attrs.get('w:default'), false)) usual = style;
      } else if (name === 'basedOn') style.basedOn = attrs.get('w:val');
      else if (name === 'rFonts') style.font ??= fontIn(attrs);
    }
    this.usual = this.#fontOf(usual) ?? defaults.font ?? '';
  }

  #fontOf(style: Style | undefined): string | undefined {
    for (let depth = 0; style && depth < MAX_DEPTH; depth++) {
      if (style.font !== undefined) return style.font;
      style = this.#styles.get(style.basedOn ?? '');
    }
    return undefined;
  }
  /** Undefined for a style that leaves the font as it is. */
  of = (styleId: string): string | undefined => this.#fontOf(this.#styles.get(styleId));
}
