/** What a layout needs of a DOCX file, unpacked within bounds before any library sees it. */
import { UNPACKED } from '../../../../shared/office/limits.ts';
import { mainPart, type Relationship, readRelationships } from '../../../../shared/office/relationships.ts';
import { buildPackage, openZip, ZipError, type ZipPackage } from '../../../../shared/office/zip.ts';
import { esc } from '../../../ui/html.ts';

/** The library goes through every element several times, so a small file could keep the window busy for hours. */
const MOST_TAGS = 3_000_000;

export interface DocxPart {
  path: string;
  /** What it is for the main part: "styles", "header" …; empty for the main part itself. */
  kind: string;
  xml: string;
  rels: Relationship[];
}

const LAID_OUT = /^(styles|numbering|theme|settings|footnotes|endnotes|header|footer)$/;
const BULLET = /\.(png|jpe?g|gif)$/i;

const STRICT = 'http://purl.oclc.org/ooxml/wordprocessingml/main';
const USUAL = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
/** The format's strict form has other names for its namespaces, and says in points how far lines are apart. */
const inUsualForm = (xml: string): string =>
  xml.includes(STRICT)
    ? xml
        .replaceAll(STRICT, USUAL)
        .replace(/(:line=")([\d.]+)pt"/g, (_, name, points) => `${name}${Math.round(points * 20)}"`)
    : xml;

/** The main part comes first. Throws a `ZipError` when the file unpacks to more than is allowed. */
export async function readParts(bytes: Uint8Array): Promise<{ zip: ZipPackage; parts: DocxPart[] }> {
  const zip = openZip(bytes, UNPACKED.total);
  let tags = 0;
  const read = async (path: string, kind: string): Promise<DocxPart | undefined> => {
    const entry = zip.entry(path);
    if (!entry) return undefined;
    const content = await zip.bytes(entry, kind ? UNPACKED.part : UNPACKED.main);
    for (let at = content.indexOf(0x3c); at >= 0; at = content.indexOf(0x3c, at + 1)) tags++;
    if (tags > MOST_TAGS) throw new ZipError('tooBig', path);
    const xml = inUsualForm(new TextDecoder().decode(content));
    return { path, kind, xml, rels: await readRelationships(zip, path) };
  };
  const main = await read((await mainPart(zip)) ?? 'word/document.xml', '');
  if (!main) throw new Error('document.xml missing');
  const parts = new Map([[main.path, main]]);
  for (const { kind, path } of main.rels) {
    if (!path || parts.has(path) || !LAID_OUT.test(kind)) continue;
    const part = await read(path, kind);
    if (part) parts.set(part.path, part);
  }
  checkLists([...parts.values()]);
  return { zip, parts: [...parts.values()] };
}

/** The library looks through one list for each entry of another. */
const MOST_LOOKS = 100_000_000;
function checkLists(parts: readonly DocxPart[]) {
  const count = (xml: string, tag: string) => xml.split(tag).length;
  for (const { path, kind, xml, rels } of parts) {
    const looks = kind === 'numbering' ? count(xml, ':num ') * count(xml, ':lvl ') : rels.length ** 2;
    if (looks > MOST_LOOKS) throw new ZipError('tooBig', path);
  }
}

const RELS = 'http://schemas.openxmlformats.org';
const relsXml = (rels: { id: string; kind: string; target: string; isOutside?: boolean }[]) =>
  `<Relationships>${rels
    .map(
      ({ id, kind, target, isOutside }) =>
        `<Relationship Id="${esc(id)}" Type="${RELS}/officeDocument/2006/relationships/${kind}" Target="${esc(target)}"${isOutside ? ' TargetMode="External"' : ''}/>`,
    )
    .join('')}</Relationships>`;

/**
 * A package of these parts alone, under plain names and uncompressed, since the library unpacks slowly. It holds no
 * pictures but those of list bullets.
 */
export async function packParts(zip: ZipPackage, parts: readonly DocxPart[]): Promise<Uint8Array> {
  const files = new Map<string, string | Uint8Array>([
    [
      '[Content_Types].xml',
      '<Types><Default Extension="png" ContentType="image/png"/><Default Extension="jpg" ContentType="image/jpeg"/><Default Extension="jpeg" ContentType="image/jpeg"/><Default Extension="gif" ContentType="image/gif"/></Types>',
    ],
    ['_rels/.rels', relsXml([{ id: 'main', kind: 'officeDocument', target: '0.xml' }])],
  ]);
  const names = new Map(parts.map(({ path }, i) => [path, `${i}.xml`]));
  for (const part of parts) {
    const rels: Parameters<typeof relsXml>[0] = [];
    for (const { id, kind, path = '', address } of part.rels) {
      let target = kind === 'hyperlink' && address ? address : names.get(path);
      const ending = part.kind === 'numbering' && kind === 'image' && BULLET.exec(path)?.[0];
      const bullet = ending && zip.entry(path);
      if (bullet) {
        target = `${files.size}${ending.toLowerCase()}`;
        files.set(target, await zip.bytes(bullet, UNPACKED.part));
      }
      if (target !== undefined) rels.push({ id, kind, target, isOutside: target === address });
    }
    const name = names.get(part.path)!;
    files.set(name, part.xml);
    files.set(`_rels/${name}.rels`, relsXml(rels));
  }
  const encoder = new TextEncoder();
  return buildPackage(
    [...files].map(([name, content]) => {
      const packed = typeof content === 'string' ? encoder.encode(content) : content;
      return { name, size: packed.length, crc: 0, method: 0, time: 0, packed };
    }),
  );
}
