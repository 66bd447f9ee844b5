import { extensionsThat } from '../../../shared/file-formats.ts';

export const INDEX_EXTS = extensionsThat(({ hasText }) => hasText);
export const SHEET_EXTS = extensionsThat(({ view }) => view === 'xlsx');
/** Documents that nobody here can read. */
export const UNSUPPORTED_EXTS = extensionsThat(({ hasText }) => !hasText);
