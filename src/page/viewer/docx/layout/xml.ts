import { isElement, parseNodes, textOf, type XmlNode } from '../../../../shared/office/xml-nodes.ts';
import { attrMap } from '../../../../shared/office/xml-scanner.ts';
import { bool } from '../../../../shared/office/xml-tree.ts';

/** A name without its prefix, for which each file has its own. */
export const localOf = (name: string) => name.slice(name.indexOf(':') + 1);

/** The attribute of this local name among those of a start tag. */
export function attrOf(attrs: string, wanted: string): string | undefined {
  for (const [name, value] of attrMap(attrs)) if (localOf(name) === wanted) return value;
  return undefined;
}

/** An element by local names. */
export class Xml {
  constructor(
    private readonly node: XmlNode,
    private readonly source: string,
  ) {}
  static parse(source: string): Xml | undefined {
    const root = parseNodes(source).children.find(isElement);
    return root && new Xml(root, source);
  }

  get name(): string {
    return localOf(this.node.name);
  }
  attr(name: string): string | undefined {
    return attrOf(this.node.attrs, name);
  }
  /** Whether an attribute says yes. */
  says(name: string): boolean {
    return bool(this.attr(name), false);
  }
  num(name: string): number | undefined {
    const value = Number.parseFloat(this.attr(name) ?? '');
    return Number.isFinite(value) ? value : undefined;
  }
  kids(): Xml[] {
    return this.node.children.filter(isElement).map(node => new Xml(node, this.source));
  }
  /** The element that a path of names leads to, such as "spPr/xfrm". */
  kid(path: string): Xml | undefined {
    let found: Xml | undefined = this;
    for (const name of path.split('/')) found = found?.kids().find(kid => kid.name === name);
    return found;
  }
  get text(): string {
    return textOf(this.node, this.source);
  }
  /** What stands between its tags. */
  get inner(): string {
    return this.node.self ? '' : this.source.slice(this.node.openEnd, this.node.closeStart);
  }
}
