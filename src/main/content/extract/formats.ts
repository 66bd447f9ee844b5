import { extensionsThat, type ReadableExt } from '../../../shared/file-categories.ts';

export type IndexedExt = ReadableExt;
export const INDEX_EXTS = extensionsThat(({ hasText }) => hasText);
export const SHEET_EXTS = extensionsThat(({ view }) => view === 'xlsx');
/** Documents that nobody here can read. */
export const UNSUPPORTED_EXTS = extensionsThat(({ hasText }) => !hasText);
