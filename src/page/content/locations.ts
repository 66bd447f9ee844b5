import type { DocLoc } from '../../shared/assistant.ts';
import { t } from '../ui/texts.ts';

/** Where in its document a passage stands: "Pages 3–5", "Sheet Payroll". Empty for a text without places. */
export function locLabel(loc: DocLoc | null | undefined): string {
  if (!loc) return '';
  const { k, n, n2 = n, name } = loc;
  if (k === 'sheet') return t('fm.idx.loc.sheet', { name: name || n });
  if (k !== 'page' && k !== 'slide') return ''; // stored by a newer version
  if (n2 > n) return t(`fm.idx.loc.${k}s`, { n, m: n2 });
  return t(`fm.idx.loc.${k}`, { n });
}
