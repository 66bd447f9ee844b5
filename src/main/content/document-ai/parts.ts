import type { AiMode } from '../../../shared/bridge/assistant.ts';
import type { DocAiKind } from '../../../shared/bridge/content.ts';
import { chunkText, TRANSLATED_AT_ONCE } from '../../../shared/chunk-text.ts';

/** How much text one question to the model holds, and how many of them one document may take. */
interface Limits {
  chunkChars: number;
  maxChunks: number;
}

/** The built-in model is small: text and answer share its memory. */
const BUILTIN: Record<DocAiKind, Limits> = {
  summary: { chunkChars: 2200, maxChunks: 8 },
  translate: { chunkChars: TRANSLATED_AT_ONCE.builtin, maxChunks: 6 },
  tasks: { chunkChars: 2200, maxChunks: 3 },
};
const translate = { chunkChars: TRANSLATED_AT_ONCE.server, maxChunks: 12 };
/** Most are set to a context of 4,096 tokens, and silently forget what is beyond it. */
const OFFICE: Record<DocAiKind, Limits> = {
  summary: { chunkChars: 6_000, maxChunks: 16 },
  translate,
  tasks: { chunkChars: 6_000, maxChunks: 8 },
};
const CLOUD: Record<DocAiKind, Limits> = {
  summary: { chunkChars: 12_000, maxChunks: 8 },
  translate,
  tasks: { chunkChars: 12_000, maxChunks: 4 },
};
const LIMITS = { builtin: BUILTIN, local: OFFICE, cloud: CLOUD, off: CLOUD };

export const limitsFor = (kind: DocAiKind, mode: AiMode): Limits => LIMITS[mode][kind];

/** What of a text is sent. Both counts are of what the chunks hold. */
export function planDocAi(text: string, kind: DocAiKind, mode: AiMode) {
  const { chunkChars, maxChunks } = limitsFor(kind, mode);
  const all = chunkText(text, chunkChars);
  const chunks = all.slice(0, maxChunks);
  return {
    chunks,
    truncated: all.length > maxChunks,
    totalChars: charsOf(all),
    usedChars: charsOf(chunks),
  };
}
const charsOf = (chunks: string[]) => chunks.reduce((sum, chunk) => sum + chunk.length, 0);
