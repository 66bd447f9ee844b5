import type { DocAiEvent, DocAiKind, DocAiResult } from '../../../shared/bridge/content.ts';
import type { BackEnd } from '../../../shared/bridge/index.ts';
import { fields } from '../../../shared/fields.ts';
import type { Ai } from '../../assistant/client.ts';
import type { DocConsentRule } from '../../assistant/doc-consent.ts';
import type { DocIndex } from '../index/doc-index.ts';
import { runDocAi } from './run.ts';

const LONGEST_STREAM_ID = 64;
const LONGEST_PATH = 1024;
/** More than any model is asked about. */
const MOST_CHARS = 200_000;

const isKind = (value: unknown): value is DocAiKind =>
  value === 'summary' || value === 'translate' || value === 'tasks';

/** Lets the AI sum up one document of the library, translate it, or find the tasks and events in it. */
export function createDocumentAi({
  ai,
  consent: rule,
  extractFile,
  onEvent,
}: {
  ai: Pick<Ai, 'chat' | 'getConfig'>;
  consent: Pick<DocConsentRule, 'given'>;
  extractFile: DocIndex['extractFile'];
  onEvent: (event: DocAiEvent) => void;
}): BackEnd['fm']['ai'] {
  /** By stream id. */
  const running = new Map<string, AbortController>();

  async function run(
    streamId: string,
    kind: DocAiKind,
    path: string,
    options: unknown,
    signal: AbortSignal,
  ): Promise<DocAiResult> {
    const { lang, consent } = fields(options);
    const { mode } = ai.getConfig();
    if (mode === 'off') return { ok: false, error: 'ai.err.off' };

    const mayAsk = rule.given(consent);
    const needConsent = { ok: false as const, error: 'needDocConsent' };
    if (!mayAsk()) return needConsent;

    const document = await extractFile(path, { signal, maxChars: MOST_CHARS });
    if (signal.aborted) return { ok: false, error: 'ai.err.cancelled' };
    if (!document.ok) return { ok: false, error: `fm.ai.err.extract.${document.error}` };

    const answer = await runDocAi(
      // The user may choose another AI while this runs.
      { chat: async question => (mayAsk() ? ai.chat(question) : needConsent) },
      {
        kind,
        text: document.segs.map(({ text }) => text).join('\n\n'),
        mode,
        lang: typeof lang === 'string' ? lang : undefined,
        signal,
        onToken: token => onEvent({ streamId, token }),
        onProgress: (step, total) => onEvent({ streamId, step, total }),
      },
    );
    return answer.ok ? { ...answer, name: document.name, extractTruncated: document.truncated } : answer;
  }

  return {
    async run(streamId, kind, path, options) {
      const isNew =
        typeof streamId === 'string' && streamId.length <= LONGEST_STREAM_ID && !running.has(streamId);
      const isPath = typeof path === 'string' && path !== '' && path.length <= LONGEST_PATH;
      if (!isNew || !isKind(kind) || !isPath) return { ok: false, error: 'invalid' };
      const abort = new AbortController();
      running.set(streamId, abort);
      try {
        return await run(streamId, kind, path, options, abort.signal);
      } finally {
        running.delete(streamId);
      }
    },
    cancel(streamId) {
      running.get(streamId as string)?.abort();
      return true;
    },
  };
}
