import { cut } from '../../shared/cut.ts';
import { SHARE_EXTS } from '../../shared/file-categories.ts';
import { t } from '../ui/texts.ts';

/** For names inside a sentence. A name in a line of its own ends where the line does. */
export const clip = (text: string, length: number): string =>
  text.length > length ? `${cut(text, length - 1)}…` : text;

/** Pictures, archives and programs lie in the same folders, and don't appear. */
export const onlyDocuments = (): string => t('share.onlyDocuments', { kinds: [...SHARE_EXTS].join(', ') });
