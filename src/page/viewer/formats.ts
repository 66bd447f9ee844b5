/** Which files the viewer shows and edits, how large they may be, and who builds their views. */
import type { ConvTarget, DocText } from '../../shared/bridge/library.ts';
import { MIB } from '../../shared/units.ts';
import type { Builder, FormatCtx, FormatHandle, ViewerApi, ViewerFile } from './contract.ts';

export const TEXT_EXT = new Set(['txt', 'md', 'json', 'csv']);
/** What the viewer shows by itself. */
export const VIEW_EXT = new Set([...TEXT_EXT, 'pdf', 'docx', 'xlsx', 'pptx', 'doc', 'xls', 'ods']);
/** Edits of a .doc are saved as a new .docx. */
export const EDIT_EXT = new Set([...TEXT_EXT, 'xlsx', 'docx', 'doc']);
/** Old sheets are shown, but never edited in place. */
export const SHEET_LEGACY = new Set(['xls', 'ods']);

/** The old formats, and the newer one that a conversion makes of each. */
export const CONV_TARGET: { [ext: string]: ConvTarget | undefined } = {
  doc: 'docx',
  rtf: 'docx',
  odt: 'docx',
  xls: 'xlsx',
  ods: 'xlsx',
  ppt: 'pptx',
  odp: 'pptx',
};

const MAX_SIZE: Record<string, number> = {
  txt: 5 * MIB,
  md: 5 * MIB,
  json: 5 * MIB,
  csv: 5 * MIB,
  docx: 25 * MIB,
  xlsx: 30 * MIB,
  doc: 30 * MIB,
  xls: 30 * MIB,
  ods: 30 * MIB,
  pdf: 60 * MIB,
  pptx: 60 * MIB,
};
export const isTooBig = (ext: string, size: number | undefined) => (size ?? 0) > (MAX_SIZE[ext] ?? Infinity);

/** The extension in lower case, without its dot. */
export function extOf(file: Pick<ViewerFile, 'name' | 'ext'>): string {
  const ext = file.ext || (/\.([^.]*)$/.exec(file.name)?.[1] ?? '');
  return ext.toLowerCase().replace(/^\./, '');
}

export const canView = (file: ViewerFile) => VIEW_EXT.has(extOf(file));

/** What editing an old format makes of it; null where it's edited in place, or not at all. */
export function editAs(file: ViewerFile): 'docx' | 'xlsx' | null {
  const target = CONV_TARGET[extOf(file)];
  return target === 'docx' || target === 'xlsx' ? target : null;
}

export const canEdit = (file: ViewerFile) => EDIT_EXT.has(extOf(file)) || editAs(file) !== null;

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

/** Views with large libraries are loaded when the first such file is opened. */
export const BUILDERS: {
  pdf: () => Promise<Builder<Uint8Array>>;
  docx: () => Promise<Builder<Uint8Array>>;
  pptx: () => Promise<Builder<Uint8Array>>;
  xlsx: () => Promise<BuildSheet>;
  docText: () => Promise<BuildDocText>;
} = {
  pdf: async () => (await import('./pdf/pdf.ts')).buildPdf,
  docx: async () => (await import('./docx/view.ts')).buildDocx,
  docText: async () => (await import('./docx/doc-text.ts')).buildDocText,
  pptx: async () => (await import('./docx/slides.ts')).buildPptx,
  xlsx: async () => (await import('../sheets/sheets.ts')).buildSheets,
};

/** The library comes while the file is still being read. */
export const fetchBuilder = (ext: string) =>
  void BUILDERS[isSheet(ext) ? 'xlsx' : (ext as 'pdf')]().catch(() => {});

const isSheet = (ext: string) => ext === 'xlsx' || ext === 'xls' || ext === 'ods';

/** The view of a file that isn't plain text. */
export async function buildBinary(ctx: FormatCtx, ext: string, data: Uint8Array) {
  if (isSheet(ext)) {
    const legacy = ext === 'xls' || ext === 'ods' ? ext : undefined;
    return (await BUILDERS.xlsx())(ctx, data, { legacy });
  }
  return (await BUILDERS[ext as 'pdf']())(ctx, data);
}
