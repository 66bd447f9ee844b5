/** What the AI is asked about the open document, and what has come of it. */
import type { DocConsent } from '../../../shared/assistant.ts';
import type { DocAiEvent, DocAiKind, DocAiResult } from '../../../shared/bridge/content.ts';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { isLocale, type Locale } from '../../../shared/texts.ts';
import { withoutMarks } from '../../chat/timeline/format.ts';
import { aiHasAnswered } from '../../shell/ai-readiness.ts';
import { API, quietly } from '../../state.ts';
import { signal } from '../../ui/signal.ts';
import { currentLocale, t } from '../../ui/texts.ts';
import { askConsent } from '../consent.ts';

type Finished = Extract<DocAiResult, { ok: true }>;

interface Asked {
  kind: DocAiKind;
  /** What a translation is in; the user may choose the next one meanwhile. */
  lang: Locale;
}
/** Each run is an object of its own: what belongs to another one than `docAi.run` comes too late. */
export type Run =
  | { is: 'idle' }
  | (Asked & {
      is: 'running';
      streamId: string;
      text: string;
      /** Nothing is being written yet, or a new part has begun. */
      isWaiting: boolean;
      step?: number;
      total?: number;
    })
  /** Without a result it was stopped. */
  | (Asked & { is: 'done'; text: string; result?: Finished })
  | (Asked & { is: 'failed'; error: string });

export const docAi = {
  file: null as FmFile | null,
  /** To translate into. */
  lang: (isLocale(currentLocale) ? currentLocale : 'en') as Locale,
  run: { is: 'idle' } as Run,
};
/** Another run is shown, or the same one has come further. */
export const runChanged = signal();

function show(run: Run) {
  docAi.run = run;
  runChanged();
}
const isShown = (run: Run) => docAi.run === run;

export async function start(kind: DocAiKind, consent?: DocConsent) {
  const { file, lang } = docAi;
  if (!file || docAi.run.is === 'running') return;
  const streamId = Math.random().toString(36).slice(2);
  const asked = { kind, lang };
  const own = { ...asked, is: 'running' as const, streamId, text: '', isWaiting: true };
  show(own);
  const options = { ...(kind === 'translate' && { lang }), consent };
  const answer = await quietly(API.fm.ai.run(streamId, kind, file.path, options));
  if (answer?.ok) aiHasAnswered(answer); // a failure may lie in the document
  if (!isShown(own)) return;
  if (answer?.ok)
    return show({ ...asked, is: 'done', text: withoutMarks(answer.text || own.text), result: answer });
  const error = answer?.error ?? 'ai.err.network';
  if (error === 'needDocConsent') return askFirst(kind, file);
  if (error !== 'ai.err.cancelled') show({ ...asked, is: 'failed', error });
  else show(own.text.trim() ? { ...asked, is: 'done', text: own.text } : { is: 'idle' });
}

async function askFirst(kind: DocAiKind, { name }: FmFile) {
  const asking: Run = { is: 'idle' };
  show(asking);
  const consent = await askConsent({ desc: t('ai.docConsent.descFile', { name }) });
  if (consent && isShown(asking)) await start(kind, consent);
}

/** What has come so far stays. */
export function stop() {
  if (docAi.run.is === 'running') void quietly(API.fm.ai.cancel(docAi.run.streamId));
}

/** Nothing of the last run is wanted any more. */
export function reset(file: FmFile | null) {
  stop();
  docAi.file = file;
  show({ is: 'idle' });
}

export function hear({ streamId, ...event }: DocAiEvent) {
  const { run } = docAi;
  if (run.is !== 'running' || run.streamId !== streamId) return;
  if (event.token === undefined) Object.assign(run, event, { isWaiting: true });
  else {
    run.text += event.token;
    if (event.token.trim()) run.isWaiting = false;
  }
  runChanged();
}
