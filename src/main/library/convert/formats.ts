import type { ConvTarget } from '../../../shared/bridge/library.ts';

export const TARGETS: ConvTarget[] = ['docx', 'xlsx', 'pptx'];

/** What each old format is converted to, by extension. */
export const SRC_TARGET: ReadonlyMap<string, ConvTarget> = new Map([
  ['doc', 'docx'],
  ['rtf', 'docx'],
  ['odt', 'docx'],
  ['xls', 'xlsx'],
  ['ods', 'xlsx'],
  ['ppt', 'pptx'],
  ['odp', 'pptx'],
]);

/** Job ids also name folders. */
export const JOB_ID_RE = /^[A-Za-z0-9_-]{1,64}$/;
