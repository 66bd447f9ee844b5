/** Which files the viewer shows and edits, how large they may be, and who builds their views. */
import type { DocText } from '../../shared/bridge/library.ts';
import { type Format, formatOf } from '../../shared/file-formats.ts';
import type { Builder, FormatCtx, FormatHandle, ViewerApi, ViewerFile } from './contract.ts';

export const isTooBig = (ext: string, size: number | undefined) =>
  (size ?? 0) > (formatOf(ext)?.maxBytes ?? Infinity);

/** The extension in lower case, without its dot. */
export function extOf(file: Pick<ViewerFile, 'name' | 'ext'>): string {
  const ext = file.ext || (/\.([^.]*)$/.exec(file.name)?.[1] ?? '');
  return ext.toLowerCase().replace(/^\./, '');
}

const formatOfFile = (file: ViewerFile) => formatOf(extOf(file));
export const canView = (file: ViewerFile) => !!formatOfFile(file)?.view;

/** What editing an old format makes of it; null where it's edited in place, or not at all. */
export function editAs(file: ViewerFile): 'docx' | 'xlsx' | null {
  const { becomes } = formatOfFile(file) ?? {};
  return becomes && becomes !== 'pptx' ? becomes : null;
}

export const canEdit = (file: ViewerFile) => !!formatOfFile(file)?.written || editAs(file) !== null;

export interface SheetOptions {
  /** An old sheet is shown read-only, from what the spreadsheet library makes of it. */
  legacy?: 'xls' | 'ods';
}
type BuildSheet = (
  ctx: FormatCtx,
  data: Uint8Array,
  options: SheetOptions,
) => Promise<FormatHandle | undefined>;
type BuildDocText = (ctx: FormatCtx, text: DocText, api: ViewerApi) => FormatHandle;

type View = Exclude<NonNullable<Format['view']>, 'text'>;
interface Builders extends Record<View, unknown> {
  pdf: Builder<Uint8Array>;
  docx: Builder<Uint8Array>;
  pptx: Builder<Uint8Array>;
  xlsx: BuildSheet;
  docText: BuildDocText;
}

/** Views with large libraries are loaded when the first such file is opened. */
export const BUILDERS: { [V in View]: () => Promise<Builders[V]> } = {
  pdf: async () => (await import('./pdf/pdf.ts')).buildPdf,
  docx: async () => (await import('./docx/view.ts')).buildDocx,
  docText: async () => (await import('./docx/doc-text.ts')).buildDocText,
  pptx: async () => (await import('./docx/slides.ts')).buildPptx,
  xlsx: async () => (await import('../sheets/sheets.ts')).buildSheets,
};

/** A .doc that is read as bytes is one that was converted. */
const viewOf = (ext: string) => formatOf(ext)!.view as Exclude<View, 'docText'>;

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
  return (await BUILDERS.xlsx())(ctx, data, { legacy: ext === 'xls' || ext === 'ods' ? ext : undefined });
}
