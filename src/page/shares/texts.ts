import { SHARE_EXTS } from '../../shared/file-formats.ts';
import { t } from '../ui/texts.ts';

/** Pictures, archives and programs lie in the same folders, and don't appear. */
export const onlyDocuments = (): string => t('share.onlyDocuments', { kinds: [...SHARE_EXTS].join(', ') });
