const ATTRIBUTE = /\s+([^\s=/>]+)\s*=\s*(?:"[^"]*"|'[^']*')/g;

/** A start tag with some attributes set, or taken away where they are null. */
export function withAttributes(tag: string, changes: Record<string, string | null>): string {
  const left = new Map(Object.entries(changes));
  const changed = tag.replace(ATTRIBUTE, (attribute, name: string) => {
    const value = left.get(name);
    if (value === undefined) return attribute;
    left.delete(name);
    return value === null ? '' : ` ${name}="${value}"`;
  });
  const added = [...left].filter(([, value]) => value !== null).map(([name, value]) => ` ${name}="${value}"`);
  return added.length ? changed.replace(/^<[^\s/>]+/, start => start + added.join('')) : changed;
}

/** The element that a start tag begins, with this content. */
export const filled = (tag: string, content: string): string =>
  `${tag.replace(/\s*\/?>$/, '>')}${content}</${/^<([^\s/>]+)/.exec(tag)![1]}>`;

/** The name of an element without its prefix. */
export const localName = (name: string): string => name.slice(name.indexOf(':') + 1);
