/** What the back end tells of the index of the documents' text. */
import type { DocIndexStatus, DocSearchResult, IndexChanged } from '../../../shared/bridge/content.ts';
import { listen } from '../../shell/events.ts';
import { modeChanged } from '../../shell/modes.ts';
import { API, answerOf, quietly, state } from '../../state.ts';
import { fmtCount } from '../../ui/format.ts';
import { signal } from '../../ui/signal.ts';
import { t, textOr } from '../../ui/texts.ts';

/** Undefined until it was read, and null where it can't be. */
export const docIndex = { status: undefined as DocIndexStatus | null | undefined };
export const statusChanged = signal();

function takeStatus(status: DocIndexStatus | null | undefined) {
  if (status === undefined) return; // a refusal that tells nothing new
  docIndex.status = status;
  statusChanged();
}
export const loadStatus = async () => takeStatus(await quietly(API.fm.index.status()));

export function followStatus() {
  listen(API.fm.index.onProgress, takeStatus);
  // The notice on privacy tells of the index before anybody searches.
  modeChanged.on(() => state.railMode === 'files' && loadStatus());
}

/** Takes the status that every change answers with; null after a failure, which the user hears of. */
export async function changed(asked: Promise<IndexChanged>): Promise<IndexChanged | null> {
  const answer = await answerOf(asked);
  takeStatus(answer?.status);
  return answer;
}

export const pauseReason = (code: string): string =>
  textOr(`fm.idx.paused.${code}`, t('fm.idx.paused.other', { code }));
export const pauseText = (code: string): string => t('fm.idx.paused', { why: pauseReason(code) });
export const reasonText = (code: string): string =>
  textOr(`fm.idx.reason.${code}`, t('fm.idx.reason.other', { code }));

export const extentText = ({ files, chunks }: DocIndexStatus): string =>
  t('fm.idx.stats', { files: fmtCount(files), chunks: fmtCount(chunks) });

type Found = Pick<Extract<DocSearchResult, { ok: true }>, 'mode'>;

/** Why there may be more than a search finds. */
export function noteOn(status: DocIndexStatus, found?: Found | null): string {
  const { paused, running, done, total, limitHit } = status;
  const notes: string[] = [];
  if (paused) notes.push(pauseText(paused));
  else if (running && total)
    notes.push(t('fm.idx.res.indexing', { done: fmtCount(done), total: fmtCount(total) }));
  else if (found?.mode === 'keyword') notes.push(t('fm.idx.res.keyword'));
  if (limitHit) notes.push(t('fm.idx.res.full'));
  return notes.join(' ');
}

/** For the notice on privacy, in the menu of the documents. */
export function privacyNote(): string {
  const { enabled, roots, embedder } = docIndex.status ?? {};
  if (!enabled) return '';
  return t(embedder === 'local' ? 'fm.idx.privacyOnServer' : 'fm.idx.privacyOn', { n: roots!.length });
}
