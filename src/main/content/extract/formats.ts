/** Documents whose text can be read, by extension. */
const TEXTS = ['txt', 'md', 'csv', 'json'] as const;
const SHEETS = ['xlsx', 'xls', 'ods'] as const;
const FORMATS = [...TEXTS, ...SHEETS, 'docx', 'doc', 'odt', 'pptx', 'odp', 'pdf'] as const;
export type IndexedExt = (typeof FORMATS)[number];

export const INDEX_EXTS: ReadonlySet<string> = new Set(FORMATS);
export const SHEET_EXTS: ReadonlySet<string> = new Set(SHEETS);
/** Documents that nobody here can read. */
export const UNSUPPORTED_EXTS: ReadonlySet<string> = new Set(['rtf', 'ppt']);
