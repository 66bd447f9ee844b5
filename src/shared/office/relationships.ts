/** How the parts of an Office package refer to each other. */
import { UNPACKED } from './limits.ts';
import { findAll, parseTree, type XmlElement } from './xml-tree.ts';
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
  /** What it is for the part that refers to it, such as "worksheet". */
  kind: string;
  /** Of another part. */
  path?: string;
  /** Of what lies outside the package. */
  address?: string;
}

/** What a part refers to, in the order of the file. None when the part has no relationships. */
export async function readRelationships(zip: ZipPackage, path: string): Promise<Relationship[]> {
  const entry = zip.entry(relsPathFor(path));
  return entry ? relationshipsIn(parseTree(await zip.text(entry, UNPACKED.part)), path) : [];
}

/** The same of a tree that was read already. */
export const relationshipsIn = (tree: XmlElement | undefined, path: string): Relationship[] =>
  Array.from(findAll(tree, 'Relationship'), ({ a }) => {
    const target = a.get('Target') ?? '';
    return {
      id: a.get('Id') ?? '',
      kind: (a.get('Type') ?? '').split('/').at(-1)!,
      ...(a.get('TargetMode') === 'External'
        ? { address: target }
        : { path: resolvePart(dirOf(path), target) }),
    };
  });

/** The path of the part that all others belong to, as the package names it. */
export async function mainPart(zip: ZipPackage): Promise<string | undefined> {
  const relationships = await readRelationships(zip, '');
  return relationships.find(({ kind, path }) => kind === 'officeDocument' && path)?.path;
}
