/** Which files the viewer shows and edits, how large they may be, and who builds their views. */
import { extensionOf, formatOf, MAX_BIN } from '../../shared/file-formats.ts';
import type { FormatCtx, ViewerFile } from './contract.ts';

export const isTooBig = (ext: string, size: number | undefined) =>
  (size ?? 0) > (formatOf(ext)?.maxBytes ?? MAX_BIN);

/** The extension in lower case, without its dot. */
export const extOf = ({ name, ext }: Pick<ViewerFile, 'name' | 'ext'>): string =>
  ext?.toLowerCase().replace(/^\./, '') || extensionOf(name);

const formatOfFile = (file: ViewerFile) => formatOf(extOf(file));
export const canView = (file: ViewerFile) => !!formatOfFile(file)?.view;

/** What editing an old format makes of it; null where it's edited in place, or not at all. */
export function editAs(file: ViewerFile): 'docx' | 'xlsx' | null {
  const { becomes } = formatOfFile(file) ?? {};
  return becomes && becomes !== 'pptx' ? becomes : null;
}

export const canEdit = (file: ViewerFile) => !!formatOfFile(file)?.written || editAs(file) !== null;

/** Views with large libraries are loaded when the first such file is opened. */
export const BUILDERS = {
  pdf: async () => (await import('./pdf/pdf.ts')).buildPdf,
  docx: async () => (await import('./docx/view.ts')).buildDocx,
  docText: async () => (await import('./docx/doc-text.ts')).buildDocText,
  pptx: async () => (await import('./slides/slides.ts')).buildPptx,
  xlsx: async () => (await import('../sheets/sheets.ts')).buildSheets,
};

/** Of a file that is read as bytes. */
const viewOf = (ext: string) => formatOf(ext)!.view as 'pdf' | 'docx' | 'pptx' | 'xlsx';

/** The library comes while the file is still being read. */
export const fetchBuilder = (ext: string) => void BUILDERS[viewOf(ext)]().catch(() => {});

/** A document that somebody has just made in a folder has no bytes yet. These stand for them. */
const EMPTY: Record<string, () => Promise<Uint8Array>> = {
  docx: async () => (await import('../../shared/office/write-docx.ts')).buildMinimalDocx(['']),
  xlsx: async () => (await import('../../shared/office/write-xlsx.ts')).buildMinimalXlsx([]),
};

/** The view of a file that isn't plain text. */
export async function buildBinary(ctx: FormatCtx, ext: string, bytes: Uint8Array) {
  const view = viewOf(ext);
  const data = bytes.length ? bytes : ((await EMPTY[ext]?.()) ?? bytes);
  if (view !== 'xlsx') return (await BUILDERS[view]())(ctx, data);
  return (await BUILDERS.xlsx())(ctx, data, ext === 'xls' || ext === 'ods' ? ext : undefined);
}
