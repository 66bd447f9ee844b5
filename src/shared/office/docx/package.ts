/** Opens a DOCX file for editing, and saves it so that nothing but the edited paragraphs changes. */
import { TextDecoder } from '../../web.ts';
import { UNPACKED } from '../limits.ts';
import { mainPart, readRelationships } from '../relationships.ts';
import { XmlReader } from '../xml-nodes.ts';
import { startTags, XmlError } from '../xml-scanner.ts';
import { openZip, rewrite, type ZipEntry, type ZipPackage } from '../zip.ts';
import { analyzeDocument, type DocxAnalysis, type ReadOnlyReason, unsupported } from './analysis.ts';
import { StyleFonts } from './fonts.ts';
import { flatText } from './paragraph.ts';
import { applyEdits, type EditItem } from './splice.ts';

export interface OpenedDocx {
  zip: ZipPackage;
  /** The name of the main part's entry. */
  docPath: string;
  /** The main part's text; null when it isn't UTF-8. */
  xml: string | null;
  analysis: DocxAnalysis;
}

class EncodingError extends Error {
  readonly code = 'enc';
}

/** With its byte-order mark, since the text is written back. */
async function readUtf8(zip: ZipPackage, entry: ZipEntry): Promise<string> {
  const bytes = await zip.bytes(entry, UNPACKED.main);
  if ((bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff))
    throw new EncodingError('utf16');
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
  // Broken characters would be written back as others. Looking for them always would take longer than reading.
  if (text.includes('\ufffd')) checkUtf8(bytes);
  const declared = /^\ufeff?\s*<\?xml[^>]*?\sencoding\s*=\s*["']([^"']*)/.exec(text.slice(0, 1000))?.[1];
  if (declared !== undefined && !/^utf-?8$/i.test(declared)) throw new EncodingError(`encoding ${declared}`);
  return text;
}

function checkUtf8(bytes: Uint8Array) {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new EncodingError('utf8');
  }
}

/**
 * Rejects when it is no package, or one without a main part. A text that was read before needn't be again: `known` is what
 * the same file gave earlier.
 */
export async function openDocx(bytes: Uint8Array, known?: OpenedDocx | null): Promise<OpenedDocx> {
  const zip = openZip(bytes, UNPACKED.total);
  const entry = zip.entry((await mainPart(zip)) ?? 'word/document.xml');
  if (!entry) throw new Error('document.xml missing');
  const docPath = entry.name;
  const before = known?.zip.entry(docPath);
  if (known && before && isSame(before, entry)) return { ...known, zip };
  const relationships = await readRelationships(zip, docPath);
  const partsOf = (wanted: string) =>
    relationships.flatMap(({ kind, path }) => (kind === wanted && path && zip.entry(path)) || []);
  let xml: string | null = null;
  let analysis = unsupported();
  try {
    xml = await readUtf8(zip, entry);
    const [styles] = partsOf('styles');
    const fonts = styles && new StyleFonts(await zip.text(styles, UNPACKED.part));
    analysis = await analyzeDocument(xml, fonts);
  } catch (error) {
    if (!(error instanceof XmlError || error instanceof EncodingError)) throw error;
  }
  if (!analysis.readOnly)
    for (const settings of partsOf('settings'))
      analysis.readOnly = settingsReason(await zip.text(settings, UNPACKED.part)) ?? analysis.readOnly;
  return { zip, docPath, xml, analysis };
}

/** Whether the settings protect the document or record changes. */
export function settingsReason(xml: string): ReadOnlyReason | null {
  const isOn = (value = 'on') => !/^(0|false|off)$/i.test(value);
  let reason: ReadOnlyReason | null = null;
  for (const { name, attrs } of startTags(xml)) {
    const attr = (wanted: string) =>
      [...attrs].find(([name]) => name.slice(name.indexOf(':') + 1) === wanted)?.[1];
    if (name === 'writeProtection') return 'protected';
    if (name === 'documentProtection') {
      const enforced = attr('enforcement');
      if (enforced !== undefined && isOn(enforced) && attr('edit') !== 'none') return 'protected';
    }
    if (name === 'trackRevisions' && isOn(attr('val'))) reason = 'track';
  }
  return reason;
}

interface SaveOptions {
  /** What opening the file gave when the edits began. */
  known?: OpenedDocx | null;
  /** Throws when the text isn't acceptable. It gets what was written anew, inside the main part's own root. */
  validateXml?(xml: string): void | Promise<void>;
}

/**
 * Answers the new file together with what opening it gives. It is read again before, and any doubt rejects, so that the
 * caller never writes a file that lost something.
 */
export async function saveDocx(
  bytes: Uint8Array,
  items: readonly EditItem[],
  { known, validateXml }: SaveOptions = {},
): Promise<{ bytes: Uint8Array; opened: OpenedDocx }> {
  const { zip, docPath, xml, analysis } = await openDocx(bytes, known);
  if (xml === null || analysis.readOnly) throw new Error(`read-only: ${analysis.readOnly}`);
  const edited = applyEdits(xml, analysis, items);
  await validateXml?.(inRoot(xml, edited.written));
  const saved = await rewrite(zip, new Map([[docPath, edited.xml]]));
  return { bytes: saved, opened: await verifyDocx(zip, saved, docPath, edited.expected) };
}

/** All other characters are those that stood there before, so there is no need to read them another time. */
function inRoot(xml: string, content: string): string {
  const reader = new XmlReader(xml);
  const root = reader.nextChild(reader.root)!;
  const open = xml.slice(root.start, root.openEnd - 1);
  // A table may declare prefixes for its paragraphs. What they stand for doesn't matter here.
  const further = new Set(Array.from(xml.matchAll(/\sxmlns:([\w.-]+)=/g), ([, name]) => name));
  const declared = [...further]
    .filter(name => name !== 'xml' && !open.includes(`xmlns:${name}=`))
    .map(name => ` xmlns:${name}="urn:${name}"`);
  return `${xml.slice(0, root.start)}${open}${declared.join('')}>${content}</${root.name}>`;
}

/** Rejects on the first difference from what must have been written. */
async function verifyDocx(
  before: ZipPackage,
  saved: Uint8Array,
  docPath: string,
  expected: readonly string[],
): Promise<OpenedDocx> {
  const opened = await openDocx(saved);
  const files = (zip: ZipPackage) => zip.entries.filter(entry => !entry.isFolder);
  const [old, now] = [files(before), files(opened.zip)];
  if (old.length !== now.length || old.some((entry, i) => entry.name !== now[i]!.name))
    throw new Error('verify: entry list changed');
  for (const [i, entry] of old.entries())
    if (entry.name !== docPath && !isSame(entry, now[i]!))
      throw new Error(`verify: entry changed ${entry.name}`);
  const { readOnly, paragraphs } = opened.analysis;
  if (readOnly) throw new Error(`verify: ${readOnly}`);
  if (paragraphs.length !== expected.length)
    throw new Error(`verify: paragraph count ${paragraphs.length}≠${expected.length}`);
  for (const { idx, parts } of paragraphs)
    if (flatText(parts) !== expected[idx]) throw new Error(`verify: paragraph ${idx + 1} text mismatch`);
  return opened;
}

/** Untouched entries are copied as they are, so their compressed bytes are equal too. */
const isSame = (a: ZipEntry, b: ZipEntry) =>
  a.method === b.method && a.crc === b.crc && a.size === b.size && bytesEqual(a.packed, b.packed);

function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}
