import type { ConvTarget } from '../../../shared/bridge/library.ts';

export const TARGETS: ConvTarget[] = ['docx', 'xlsx', 'pptx'];

/** What the automation script is told of a target: the program's name, and Office's own number of the format. */
export const OFFICE_APP: Record<ConvTarget, string> = { docx: 'word', xlsx: 'excel', pptx: 'powerpoint' };
export const OFFICE_FMT: Record<ConvTarget, string> = { docx: '16', xlsx: '51', pptx: '24' };

/** Job ids also name folders. */
export const JOB_ID_RE = /^[A-Za-z0-9_-]{1,64}$/;
