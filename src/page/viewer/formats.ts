/** Which files the viewer shows and edits, how large they may be, and who builds their views. */
import { extensionOf, type Format, formatOf, MAX_BIN } from '../../shared/file-formats.ts';
import type { FormatCtx, FormatHandle, ViewerFile } from './contract.ts';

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

/** Views of what is read as bytes. */
export type BytesView = Exclude<NonNullable<Format['view']>, 'text' | 'docText'>;
type Build = (ctx: FormatCtx, data: Uint8Array, ext: string) => Promise<FormatHandle | undefined>;

/** They have large libraries, and are loaded when the first such file is opened. */
const BUILDERS = {
  pdf: async () => (await import('./pdf/pdf.ts')).buildPdf,
  docx: async () => (await import('./docx/view.ts')).buildDocx,
  pptx: async () => (await import('./slides/slides.ts')).buildPptx,
  xlsx: async () => (await import('../sheets/sheets.ts')).buildSheets,
} satisfies Record<BytesView, () => Promise<Build>>;

/** The library comes while the file is still being read. */
export const fetchBuilder = (view: BytesView) => void BUILDERS[view]().catch(() => {});

/** A document that somebody has just made in a folder has no bytes yet. These stand for them. */
const EMPTY: Record<string, () => Promise<Uint8Array>> = {
  docx: async () => (await import('../../shared/office/write-docx.ts')).buildMinimalDocx(['']),
  xlsx: async () => (await import('../../shared/office/write-xlsx.ts')).buildMinimalXlsx([]),
};

export async function buildBytes(ctx: FormatCtx, view: BytesView, data: Uint8Array, ext: string) {
  const build = await BUILDERS[view]();
  return build(ctx, data.length ? data : ((await EMPTY[ext]?.()) ?? data), ext);
}
