import { isElement, parseNodes, textOf, type XmlNode } from '../../../shared/office/xml-nodes.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';

/** An element by local names, whatever prefixes a file has for them. */
export class Xml {
  private readonly attrs: Map<string, string>;
  constructor(
    private readonly node: XmlNode,
    private readonly source: string,
  ) {
    this.attrs = attrMap(node.attrs);
  }
  static parse(source: string): Xml | undefined {
    const root = parseNodes(source).children.find(isElement);
    return root && new Xml(root, source);
  }

  get name(): string {
    return this.node.name.slice(this.node.name.indexOf(':') + 1);
  }
  attr(name: string): string | undefined {
    for (const [full, value] of this.attrs) if (full.slice(full.indexOf(':') + 1) === name) return value;
    return undefined;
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
  /** The first element of this name anywhere inside. */
  find(name: string): Xml | undefined {
    for (const kid of this.kids()) {
      const found = kid.name === name ? kid : kid.find(name);
      if (found) return found;
    }
    return undefined;
  }
  get text(): string {
    return textOf(this.node, this.source);
  }
  /** What stands between its tags. */
  get inner(): string {
    return this.node.self ? '' : this.source.slice(this.node.openEnd, this.node.closeStart);
  }
}
