/** Every kind of office document that the program knows, and what each part of it does with them. */
import { keysOf } from './keys.ts';
import { MIB } from './units.ts';

/** In the order in which they are listed everywhere. */
export const FILE_CATEGORIES = ['doc', 'sheet', 'slide', 'pdf', 'text'] as const;
export type FileCategory = (typeof FILE_CATEGORIES)[number];
/** Something for each of them. */
export const perCategory = <T>(make: () => T) =>
  Object.fromEntries(FILE_CATEGORIES.map(category => [category, make()])) as Record<FileCategory, T>;

/** No more is read of a file: as a text, as the text of an old Word file, and as bytes. */
export const MAX_TEXT = 5 * MIB;
export const MAX_DOC = 30 * MIB;
export const MAX_BIN = 60 * MIB;

export interface Format {
  category: FileCategory;
  /** The viewer's part that shows it; what has none is converted first. */
  view?: 'text' | 'docText' | 'docx' | 'xlsx' | 'pptx' | 'pdf';
  /** What a text can be seen as besides: the table that it holds, or the page that it describes. */
  also?: 'table' | 'preview';
  /** The newer format that a conversion makes of it. */
  becomes?: 'docx' | 'xlsx' | 'pptx';
  /** The viewer writes it back, as a text or as bytes. */
  written?: 'text' | 'bytes';
  /** Its text can be read, to search in it and for the AI. */
  hasText: boolean;
  /** Colleagues may not look at it, whatever is shared: such files are mostly a program's own, and may hold its secrets. */
  isPrivate?: true;
  /** The viewer shows no larger ones; `MAX_BIN` where this says nothing. */
  maxBytes?: number;
}
const plain = (category: FileCategory) =>
  ({ category, view: 'text', written: 'text', hasText: true, maxBytes: MAX_TEXT }) as const;

const FORMATS = {
  doc: { category: 'doc', view: 'docText', becomes: 'docx', hasText: true, maxBytes: MAX_DOC },
  docx: { category: 'doc', view: 'docx', written: 'bytes', hasText: true, maxBytes: 25 * MIB },
  odt: { category: 'doc', becomes: 'docx', hasText: true },
  rtf: { category: 'doc', becomes: 'docx', hasText: false },
  xls: { category: 'sheet', view: 'xlsx', becomes: 'xlsx', hasText: true, maxBytes: 30 * MIB },
  xlsx: { category: 'sheet', view: 'xlsx', written: 'bytes', hasText: true, maxBytes: 30 * MIB },
  ods: { category: 'sheet', view: 'xlsx', becomes: 'xlsx', hasText: true, maxBytes: 30 * MIB },
  csv: { ...plain('sheet'), also: 'table' },
  ppt: { category: 'slide', becomes: 'pptx', hasText: false },
  pptx: { category: 'slide', view: 'pptx', hasText: true, maxBytes: MAX_BIN },
  odp: { category: 'slide', becomes: 'pptx', hasText: true },
  pdf: { category: 'pdf', view: 'pdf', hasText: true, maxBytes: MAX_BIN },
  txt: plain('text'),
  md: { ...plain('text'), also: 'preview' },
  json: { ...plain('text'), isPrivate: true },
} as const satisfies Record<string, Format>;
type Extension = keyof typeof FORMATS;

/** By its extension, in lower case; nothing for what is no office document. */
export const formatOf = (extension: string): Format | undefined =>
  Object.hasOwn(FORMATS, extension) ? FORMATS[extension as Extension] : undefined;

/** The extensions of what colleagues may look at. */
export const SHARE_EXTS: ReadonlySet<string> = new Set(
  keysOf(FORMATS).filter(extension => !formatOf(extension)!.isPrivate),
);

/** In lower case and without its dot. */
export const extensionOf = (name: string): string => /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
/** By the extension of the name; nothing for what is no office document. */
export const categoryOf = (name: string): FileCategory | undefined => formatOf(extensionOf(name))?.category;

export type ReadableExt = {
  [E in Extension]: (typeof FORMATS)[E]['hasText'] extends true ? E : never;
}[Extension];
export const isReadable = (extension: string): extension is ReadableExt => !!formatOf(extension)?.hasText;
