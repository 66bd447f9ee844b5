/** What every Office package holds beside its content, and how its parts become one file. */
import { buildPackage, dosTime, pack } from './zip.ts';

/** The name inside the package, and its content: text, whole or in pieces, or bytes. */
export type PackagePart = [name: string, content: string | Uint8Array | Iterable<string>];

export const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
export const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const OFFICE_TYPE = 'application/vnd.openxmlformats-officedocument.';

/** Of each part its name and what it is, such as `wordprocessingml.styles`; others are known by their extension. */
export function contentTypes(
  parts: [name: string, type: string][],
  others: [extension: string, type: string][] = [],
): PackagePart {
  const defaults = others.map(
    ([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`,
  );
  const overrides = parts.map(
    ([name, type]) => `<Override PartName="/${name}" ContentType="${OFFICE_TYPE}${type}+xml"/>`,
  );
  return [
    '[Content_Types].xml',
    `${XML}<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${defaults.join('')}${overrides.join('')}</Types>`,
  ];
}

/** Where a part's relationships stand, and what it refers to under which id. */
export function relationships(
  name: string,
  targets: [id: string, type: string, target: string, mode?: 'External'][],
): PackagePart {
  const entries = targets.map(
    ([id, type, target, mode]) =>
      `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${type}" Target="${target}"${mode ? ` TargetMode="${mode}"` : ''}/>`,
  );
  return [name, `${XML}<Relationships xmlns="${PACKAGE}/relationships">${entries.join('')}</Relationships>`];
}

/** Packs the parts in their order. All carry the time of this call. */
export async function buildZip(parts: PackagePart[]): Promise<Uint8Array> {
  const time = dosTime(new Date());
  return buildPackage(await Promise.all(parts.map(([name, content]) => pack({ name, time }, content))));
}
