/** Writes cleaned content down as a document for a frame without permissions. */
import { ZipError } from '../../../../shared/office/zip.ts';

/** Of one document, in all its frames. */
export const MAX_MARKUP = 150 * 1024 * 1024;
const POLICY =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";

export const serialize = (nodes: readonly Node[]) => {
  const serializer = new XMLSerializer();
  return nodes.map(node => serializer.serializeToString(node)).join('');
};

/**
 * Cleaned content as a document for a frame without permissions. As XML it comes out exactly as it was measured, also
 * where HTML would close a paragraph before a table.
 */
export function asDocument(body: string, style = ''): Blob {
  if (body.length > MAX_MARKUP) throw new ZipError('tooBig');
  const head = `<meta charset="utf-8"/><meta http-equiv="Content-Security-Policy" content="${POLICY}"/><style>${style}</style>`;
  return new Blob(
    [`<html xmlns="http://www.w3.org/1999/xhtml"><head>${head}</head><body>${body}</body></html>`],
    { type: 'application/xhtml+xml' },
  );
}
