/** How the parts of an Office package refer to each other. */
import { UNPACKED } from './limits.ts';
import { startTags } from './xml-scanner.ts';
import type { ZipPackage } from './zip.ts';

/** The folder of a part, without a slash at its end. */
export const dirOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));

/** Where the relationships of a part stand; those of the package itself belong to the empty path. */
export const relsPathFor = (path: string): string => {
  const dir = dirOf(path);
  return `${dir && `${dir}/`}_rels/${path.slice(path.lastIndexOf('/') + 1)}.rels`;
};

/** The path of a target that a part in this folder names. */
export function resolvePart(dir: string, target: string): string {
  const isFromRoot = /^[\\/]/.test(target);
  const path = isFromRoot ? [] : dir.split('/').filter(Boolean);
  for (const piece of target.split(/[\\/]/))
    if (piece === '..') path.pop();
    else if (piece && piece !== '.') path.push(piece);
  return path.join('/');
}

export interface Relationship {
  id: string;
  /** An address whose end tells the kind, such as ".../officeDocument". */
  type: string;
  /** The path of a part, or what an external one says. */
  target: string;
  external: boolean;
}

/** What a part refers to, in the order of the file. None when the part has no relationships. */
export async function readRelationships(zip: ZipPackage, path: string): Promise<Relationship[]> {
  const entry = zip.entry(relsPathFor(path));
  const found: Relationship[] = [];
  if (!entry) return found;
  for (const { name, attrs } of startTags(await zip.text(entry, UNPACKED.part))) {
    if (name !== 'Relationship') continue;
    const external = attrs.get('TargetMode') === 'External';
    const target = attrs.get('Target') ?? '';
    found.push({
      id: attrs.get('Id') ?? '',
      type: attrs.get('Type') ?? '',
      target: external ? target : resolvePart(dirOf(path), target),
      external,
    });
  }
  return found;
}

/** The path of the part that all others belong to, as the package names it. */
export async function mainPart(zip: ZipPackage): Promise<string | undefined> {
  const relationships = await readRelationships(zip, '');
  return relationships.find(({ type, external }) => type.endsWith('/officeDocument') && !external)?.target;
}
