import { READABLE } from '../../../shared/file-categories.ts';

export type IndexedExt = (typeof READABLE)[number];
export const INDEX_EXTS: ReadonlySet<string> = new Set(READABLE);
export const SHEET_EXTS: ReadonlySet<string> = new Set(['xlsx', 'xls', 'ods']);
/** Documents that nobody here can read. */
export const UNSUPPORTED_EXTS: ReadonlySet<string> = new Set(['rtf', 'ppt']);
