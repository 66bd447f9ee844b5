/*
 * Turns the bytes of one document into text segments, or into an error code. The extension picks a
 * reader, which puts its pieces into a `TextCollector` shared for that one call. Readers signal
 * failure by throwing, and `reasonOf` maps what they throw to a code.
 */
import { decodeText, isForeign } from '../../../shared/encoding.ts';
import { isReadable, type ReadableExt } from '../../../shared/file-formats.ts';
import { isZip, ZipError } from '../../../shared/office/zip.ts';
import { blocksToParagraphs } from '../../library/documents/word/body.ts';
import { extractDocStructured } from '../../library/documents/word/legacy-word.ts';
import { readDocx, readOdp, readOdt, readPptx } from './packages.ts';
import { readPdf } from './pdf.ts';
import { type ExtractError, type ExtractResult, Unreadable } from './result.ts';
import { readSheets } from './sheets.ts';
import { TextCollector } from './text-collector.ts';

interface ExtractOptions {
  /** UTF-16 units of all segments together. */
  maxChars?: number;
  maxPdfPages?: number;
  /** The language of the window, in which a sheet's numbers are written. */
  locale?: string | undefined;
}
type Read = (
  bytes: Buffer,
  text: TextCollector,
  options: { ext: string; maxPdfPages: number; locale?: string | undefined },
) => void | Promise<void>;

/**
 * The `Record` type makes the compiler demand a reader for each `ReadableExt`.
 */
const READERS: Record<ReadableExt, Read> = {
  txt: readPlain,
  md: readPlain,
  csv: readPlain,
  json: readPlain,
  docx: readDocx,
  doc: readDoc,
  odt: readOdt,
  xlsx: readSheets,
  xls: readSheets,
  ods: readSheets,
  pptx: readPptx,
  odp: readOdp,
  pdf: (bytes, text, { maxPdfPages }) => readPdf(bytes, text, maxPdfPages),
};

/** Never rejects. A hostile document can take a lot of memory and time: see `worker.ts`. */
export async function extractText(
  bytes: Buffer,
  ext: string,
  { maxChars = 2_000_000, maxPdfPages = 1500, locale }: ExtractOptions = {},
): Promise<ExtractResult> {
  if (!isReadable(ext)) return { ok: false, error: 'unsupported' };
  const text = new TextCollector(maxChars);
  try {
    // Awaited inside the `try`, so that a reader's synchronous throw and its rejected promise both
    // end in the `catch`.
    await READERS[ext](bytes, text, { ext, maxPdfPages, locale });
  } catch (error) {
    // Segments collected before the failure are dropped.
    return { ok: false, error: reasonOf(error) };
  }
  const { segs, truncated } = text;
  // Also reached when a reader finishes normally but leaves no segments, as `readPdf` does with
  // pages that are only stamped.
  return segs.length ? { ok: true, segs, truncated } : { ok: false, error: 'empty' };
}

function reasonOf(error: unknown): ExtractError {
  if (error instanceof Unreadable) return error.code;
  if (error instanceof ZipError) {
    if (error.code === 'encrypted') return 'encrypted';
    return error.code === 'tooBig' || error.code === 'zipLimit' ? 'tooBig' : 'corrupt';
  }
  // Other errors carry no code of ours, so only their wording can tell a password from damage.
  return /password|encrypt/i.test(String(error)) ? 'encrypted' : 'corrupt';
}

const PROBED_BYTES = 8192;
const WIDE_MARKS = ['fffe', 'feff'];

function readPlain(bytes: Buffer, text: TextCollector): void {
  // UTF-16 byte order marks. Such text is full of zero bytes ("A" is 41 00 in little-endian), so
  // the zero check below must not see it.
  const isWide = WIDE_MARKS.includes(bytes.toString('hex', 0, 2));
  // A program or picture under the name of a text.
  if (!isWide && bytes.subarray(0, PROBED_BYTES).includes(0)) throw new Unreadable('corrupt');
  const decoded = isWide ? '\0' : bytes.toString();
  // `toString` keeps a UTF-8 byte order mark as U+FEFF, which would otherwise begin the text.
  text.add(isForeign(decoded) ? decodeText(bytes) : decoded.replace(/^\ufeff/, ''));
}

/** Many documents of the new format bear the old one's name. */
function readDoc(bytes: Buffer, text: TextCollector): void | Promise<void> {
  // The promise is handed back so that `extractText` waits for it and catches its failure.
  if (isZip(bytes)) return readDocx(bytes, text);
  text.add(blocksToParagraphs(extractDocStructured(bytes).blocks).join('\n'));
}
