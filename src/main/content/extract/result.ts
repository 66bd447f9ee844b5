import type { DocLoc } from '../../../shared/assistant.ts';

/** A piece of a document's text, with its page, slide or sheet. Other formats are one piece without a place. */
export interface DocSegment {
  loc: DocLoc | null;
  /** Never blank. */
  text: string;
}

/** The page has a text for each, "fm.ai.err.extract.…" and "fm.idx.reason.…". */
export type ExtractError =
  'unsupported' | 'corrupt' | 'encrypted' | 'tooBig' | 'timeout' | 'empty' | 'denied' | 'read';

/** `truncated`: there was more text, or there were more pages, than was wanted. */
export type ExtractResult =
  { ok: true; segs: DocSegment[]; truncated: boolean } | { ok: false; error: ExtractError };

/** The same with the name of the file that was read. */
export type FileText =
  { ok: true; name: string; segs: DocSegment[]; truncated: boolean } | { ok: false; error: ExtractError };

/** Ends the reading of a document. */
export class Unreadable extends Error {
  constructor(readonly code: ExtractError) {
    super(code);
  }
}
