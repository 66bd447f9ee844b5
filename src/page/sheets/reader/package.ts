import { type Relationship, relationshipsIn, relsPathFor } from '../../../shared/office/relationships.ts';
import { parseLongTree, type XmlElement } from '../../../shared/office/xml-tree.ts';
import { openZip, type ZipPackage } from '../../../shared/office/zip.ts';
import { TextDecoder } from '../../../shared/web.ts';
import { LIM } from './limits.ts';
import { makeCtl } from './pace.ts';
import { asUtf8 } from './utf8.ts';

export type Relationships = ReadonlyMap<string, Relationship>;

/** The parts of a workbook's package. All that is read of one book counts together against its limit. */
export class Pkg {
  /** Bytes of pictures taken so far. */
  mediaUsed = 0;
  readonly zip: ZipPackage;
  constructor(bytes: Uint8Array) {
    this.zip = openZip(bytes, LIM.total);
  }

  /** Undefined when the part is missing or empty. */
  async tree(path: string, cap = LIM.small): Promise<XmlElement | undefined> {
    const entry = this.zip.entry(path);
    const bytes = entry && (await this.zip.bytes(entry, cap));
    return bytes?.length ? parseLongTree(new TextDecoder().decode(asUtf8(bytes)), makeCtl()) : undefined;
  }

  /** What a part refers to, by id, in the order of the file; the package's own relationships have the empty path. */
  async rels(path: string): Promise<Relationships> {
    // A workbook without some of its parts is better than none.
    const tree = await this.tree(relsPathFor(path)).catch(() => undefined);
    return new Map(relationshipsIn(tree, path).map(rel => [rel.id, rel]));
  }
}
