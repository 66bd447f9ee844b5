import { cut } from '../../shared/cut.ts';
import { SHARE_EXTS } from '../../shared/file-categories.ts';
import { t, textOf } from '../ui/texts.ts';

/** For names inside a sentence. A name in a line of its own ends where the line does. */
export const clip = (text: string, length: number): string =>
  text.length > length ? `${cut(text, length - 1)}…` : text;

/** Pictures, archives and programs lie in the same folders, and don't appear. */
export const onlyDocuments = (): string => t('share.onlyDocuments', { kinds: [...SHARE_EXTS].join(', ') });

/** The text of a code that may be newer than the texts. */
export function textOfCode(
  family: 'share.err' | 'share.log.op' | 'share.log.res' | 'fmr.err',
  code: string,
  otherwise: string,
  values?: Record<string, unknown>,
): string {
  const key = `${family}.${code}`;
  const text = textOf(key, values);
  return text === key ? otherwise : text;
}
